/**
 * The keys of the whole window. It hears a press after every element and every other part of the page, and leaves alone
 * what one of them has answered: one press does one thing. What a key does depends on where it counts, and Escape closes
 * one layer a press, the innermost first.
 */

import { leaveToBrowser } from '../bridge/left-keys.ts';
import type { FileTree } from '../file-tree/file-tree.ts';
import type { Settings } from '../settings/settings.ts';
import type { FileChanges } from './file-changes.ts';
import type { FilePage } from './file-page.ts';
import { focusReading, focusReadingIfFree, leaveField } from './keys/focus.ts';
import { alt, ctrl, type KeyRow, key, withoutAlt } from './keys/press.ts';
import { letterKeys } from './keys/text-size.ts';
import type { Preferences } from './preferences.ts';

type KeysPage = FilePage & {
  readonly fileTree: FileTree;
  readonly fileChanges: FileChanges;
  readonly settings: Settings;
  readonly preferences: Preferences;
};

const inControls = (target: EventTarget | null) =>
  target instanceof Element && target.closest('.ui') !== null;

const pressKeys = key(' ', 'Enter');
const moveKeys = key(
  ...['PageUp', 'PageDown', 'Home', 'End'],
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
);

/** Where a person types what to look for in the file. */
const inSearch = (target: EventTarget | null) =>
  target instanceof Element && target.matches('[data-side-tab="search"] input, #pdf-search');

/** Whether the control that has the keyboard, or the browser in its place, does something with the key. */
function isForControl(press: KeyboardEvent): boolean {
  const { target } = press;
  if (!(target instanceof Element) || !inControls(target)) return false;
  if (pressKeys(press)) return true;
  const isButton = target.closest('button') !== null && target.closest('dialog, [role="dialog"]') === null;
  return moveKeys(press) && (!isButton || scrolls(target));
}

/** Whether it stands in a panel that is longer than its room. */
function scrolls(element: Element): boolean {
  for (let each: Element | null = element; each; each = each.parentElement) {
    const isLonger = each.scrollHeight > each.clientHeight + 1;
    if (isLonger && ['auto', 'scroll'].includes(getComputedStyle(each).overflowY)) return true;
  }
  return false;
}

export function wireKeys(page: KeysPage): void {
  const { state, elements, commands, settings } = page;
  const run = (action: string) => () => commands.run(action);
  const isText = () => state.file?.kind === 'text' && !state.over;

  const anywhere: readonly KeyRow[] = [{ meant: ctrl('b'), act: () => page.fileTree.toggleByKey() }];

  /** Nothing else counts while a person types or chooses. */
  const inFields: readonly KeyRow[] = [
    { meant: key('Escape'), act: ({ target }) => leaveField(target as Element, elements.stage) },
    { meant: (press) => ctrl('f')(press) && inSearch(press.target), act: run('read.find') },
    { meant: ctrl('h'), possible: isText, act: run('search.toggle-replace') },
    { meant: ctrl('E'), possible: isText, act: run('search.extract') },
    { meant: alt('r', 'R'), possible: isText, act: run('search.toggle-regex') },
    { meant: alt('c', 'C'), possible: isText, act: run('search.toggle-case') },
  ];

  const global: readonly KeyRow[] = [
    {
      meant: ctrl(','),
      possible: () => state.file !== null && !settings.isOpen(),
      act: run('view.file-style'),
    },
    { meant: ctrl(','), act: () => settings.openSettings('general') },
    { meant: ctrl('N'), act: run('file.new-window') },
    { meant: ctrl('o'), act: run('file.open') },
    { meant: ctrl('d'), act: run('file.diff') },
    { meant: ctrl('r'), act: run('file.refresh') },
    { meant: key('F5'), act: run('file.refresh') },
    { meant: key('F11'), act: run('view.fullscreen') },
    {
      meant: key('Escape'),
      possible: () => elements['file-changed-bar'].classList.contains('on'),
      act: page.fileChanges.dismiss,
    },
    { meant: key('Escape'), possible: settings.isOpen, act: settings.closeSettings },
    {
      meant: ctrl('a', 'A'),
      possible: settings.isOpen,
      act: () => document.getSelection()?.selectAllChildren(elements['settings-content']),
    },
  ];

  /** For every file, unless it has a use of its own for the key. What a file can't do, the command says. */
  const besideFile: readonly KeyRow[] = [
    { meant: ctrl('f'), act: run('read.find') },
    { meant: ctrl('T'), act: run('read.toc') },
    { meant: withoutAlt(ctrl('e')), act: run('file.edit') },
    { meant: key('F2'), act: run('file.edit') },
  ];

  const withoutFile: readonly KeyRow[] = [
    { meant: ctrl('f', 'h', 'e'), act: () => page.showStatus('请先打开一个文件') },
    // The welcome page's main button.
    { meant: key('Enter'), act: run('file.open') },
  ];

  const closeSidePanel: KeyRow = {
    meant: key('Escape'),
    possible: () => state.side.open,
    act: run('view.close-side'),
  };

  const leaveOver: KeyRow = {
    meant: key('Escape'),
    possible: () => state.over?.leave !== undefined,
    act: () => state.over?.leave?.(),
  };

  const letters = letterKeys(page.preferences, page.koviReader);

  function rowsFor(target: EventTarget | null): readonly KeyRow[] {
    const element = target instanceof Element ? target : null;
    // An open list has keys of its own.
    if (element?.matches('option')) return [];
    // What lies behind an open menu or dialog stays where it is.
    const isBehind = settings.isOpen() || Boolean(element?.closest('[role="menu"]'));
    // What a file shows at a size of its own takes these keys for that.
    const sizes = state.file?.zoom && !state.over ? [] : letters;
    const first = [...anywhere, ...sizes, ...((!isBehind && state.over?.keys) || [])];
    // The text itself is a field while it is edited: what counts beside it counts there, or is refused aloud.
    if (element?.closest('#edit-view')) return [...first, ...global, ...besideFile];
    if (element?.matches('input, select, textarea')) return [...first, ...inFields];
    if (isBehind) return [...first, ...global];
    if (state.over) return [...first, ...global, leaveOver];
    const ofFile = state.file ? [...state.file.keys, ...besideFile] : withoutFile;
    return [...first, ...global, ...ofFile, closeSidePanel];
  }

  addEventListener('keydown', (press) => {
    // The keys of an input method choose words and command nothing.
    if (press.defaultPrevented || press.isComposing || press.key === 'Process') return;
    if (isForControl(press)) return;
    const row = rowsFor(press.target).find(({ meant, possible }) => meant(press) && (possible?.() ?? true));
    if (!row) {
      // A click beside the text has taken the keyboard from it, or a button has it that does nothing with the key.
      const isFree = document.activeElement?.matches('body, button');
      if (isFree && (pressKeys(press) || moveKeys(press))) focusReading(elements.stage);
      return;
    }
    if (row.isBrowsers) leaveToBrowser(press);
    else press.preventDefault();
    row.act(press);
  });

  page.onChange(['file'], () => focusReadingIfFree(elements.stage));
  // What had the keyboard may be gone with what a key has done.
  addEventListener('focusout', ({ relatedTarget }) => {
    if (!relatedTarget) focusReadingIfFree(elements.stage);
  });

  // Who sets something with the mouse reads on with the space bar: a click takes the keyboard from the text only for a field.
  addEventListener('mousedown', (press) => {
    const isButton = press.target instanceof Element && press.target.closest('.ui button') !== null;
    if (isButton && !inControls(document.activeElement)) press.preventDefault();
  });
}
