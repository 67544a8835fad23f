/**
 * Keeps the browser's keyboard commands away: some thirty of them open its windows, close, reload or zoom ours. What
 * edits or types text stays, and so do the system's own keys for a window. Those by which macOS closes a window and
 * quits lead to our own ways of doing so, which ask about unsaved work.
 */
import { haveLastWord } from './last-word.ts';
import { isLeftToBrowser } from './left-keys.ts';

export type Key = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'altKey' | 'metaKey' | 'shiftKey' | 'isComposing' | 'getModifierState'
>;

export function keepBrowserKeysAway(platform: string, onMac: Readonly<Record<'w' | 'q', () => void>>): void {
  haveLastWord('keydown', (event) => {
    if (event.defaultPrevented || isLeftToBrowser(event) || !isBrowserCommand(event, platform)) return;
    event.preventDefault();
    const { ctrlKey, altKey, metaKey, shiftKey, repeat } = event;
    const name = nameOf(event);
    const isCommand = platform === 'darwin' && metaKey && !ctrlKey && !altKey && !shiftKey && !repeat;
    if (isCommand && (name === 'w' || name === 'q')) onMac[name]();
  });
  haveLastWord('wheel', (event) => {
    if (event.ctrlKey) event.preventDefault();
  });
}

/** Keys that edit with Ctrl (Command on macOS): copy, cut, paste, undo, redo, select all; move and delete by word. */
const EDITING = new Set(
  'c x v z y a insert backspace delete arrowleft arrowright arrowup arrowdown home end'.split(' '),
);
const EDITING_WITH_SHIFT = new Set('v z arrowleft arrowright arrowup arrowdown home end'.split(' '));
/** Hide and minimise, with Command. */
const MAC_WINDOW_KEYS = new Set(['h', 'm']);

export function isBrowserCommand(event: Key, platform: string): boolean {
  const { key, ctrlKey, altKey, metaKey, shiftKey } = event;
  if (event.isComposing || key === 'Process' || typesCharacter(event, platform)) return false;
  if (altKey && !ctrlKey && (key === 'F4' || key === ' ')) return false;
  // Asks for the context menu, which is the page's own.
  if (key === 'F10' && shiftKey && !ctrlKey && !altKey && !metaKey) return false;
  if (/^F\d+$/.test(key) || key.startsWith('Browser') || (shiftKey && key === 'Escape')) return true;

  const mac = platform === 'darwin';
  const name = nameOf(event);
  if (mac && !metaKey) return ctrlKey && key === 'Tab';
  if (mac && MAC_WINDOW_KEYS.has(name)) return false;
  const command = mac ? metaKey && !ctrlKey : ctrlKey && !metaKey;
  if (command && !altKey) return !(shiftKey ? EDITING_WITH_SHIFT : EDITING).has(name);
  return ctrlKey || altKey || metaKey;
}

/** AltGr arrives as Ctrl+Alt on Windows; Option is a second shift key on macOS. */
function typesCharacter(event: Key, platform: string): boolean {
  if (event.getModifierState('AltGraph')) return true;
  const printable = [...event.key].length === 1;
  if (platform === 'win32') return printable && event.ctrlKey && event.altKey;
  return platform === 'darwin' && event.altKey && !event.ctrlKey && !event.metaKey;
}

/** A letter by its place on the keyboard when the layout has no Latin letters. */
function nameOf({ key, code }: Key): string {
  const letter = /^Key([A-Z])$/.exec(code)?.[1];
  return (letter && !/^[a-z]$/i.test(key) ? letter : key).toLowerCase();
}
