import { describe, expect, it } from 'vitest';
import { isBrowserCommand, type Key } from './browser-keys.ts';

/** "Ctrl+Shift+c", "AltGr+q"; a Cyrillic or Greek letter gets the given place on the keyboard. */
function press(combination: string, place = ''): Key {
  const parts = combination.split('+');
  const key = parts.pop()!;
  const held = (name: string) => parts.includes(name);
  return {
    key: key === 'Space' ? ' ' : key,
    code: place || (/^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key),
    ctrlKey: held('Ctrl'),
    altKey: held('Alt'),
    metaKey: held('Meta'),
    shiftKey: held('Shift'),
    isComposing: held('Composing'),
    getModifierState: (name) => name === 'AltGraph' && held('AltGr'),
  };
}

const words = (text: string) => text.split(' ');

describe('keys of the browser', () => {
  it.each([
    [
      'linux',
      words('Ctrl+t Ctrl+w Ctrl+Shift+w Ctrl+n Ctrl+p Ctrl+r Ctrl+= Ctrl+0 Ctrl+Tab Alt+ArrowLeft Alt+Home'),
    ],
    ['linux', words('F5 F11 Shift+Escape Ctrl+Shift+C Ctrl+Shift+Delete BrowserBack Alt+d Ctrl+F4 Meta+x')],
    ['win32', words('Ctrl+j Alt+e Ctrl+Shift+I Alt+Alt')],
    ['darwin', words('Meta+t Meta+w Meta+q Ctrl+Tab Meta+Alt+i Meta+Ctrl+f F12')],
  ])('%s: takes %s away', (platform, keys) => {
    expect(keys.filter((key) => !isBrowserCommand(press(key), platform))).toEqual([]);
  });

  it.each([
    [
      'linux',
      words('a Shift+A Enter Escape Tab Shift+Tab ArrowLeft Shift+Insert Alt+F4 AltGr+q Composing+Ctrl+t'),
    ],
    [
      'linux',
      words(
        'Ctrl+c Ctrl+C Ctrl+v Ctrl+Shift+V Ctrl+z Ctrl+Shift+Z Ctrl+a Ctrl+Backspace Ctrl+Shift+ArrowLeft',
      ),
    ],
    ['win32', words('Ctrl+Alt+q Ctrl+Alt+€ Alt+Space Ctrl+Insert Ctrl+End')],
    ['darwin', words('Meta+c Meta+Shift+z Meta+ArrowLeft Alt+ArrowLeft Alt+l Ctrl+a Ctrl+k Meta+h Meta+m')],
  ])('%s: leaves %s', (platform, keys) => {
    expect(keys.filter((key) => isBrowserCommand(press(key), platform))).toEqual([]);
  });

  it('knows a letter by its place where the layout has no Latin ones', () => {
    expect(isBrowserCommand(press('Ctrl+с', 'KeyC'), 'linux')).toBe(false);
    expect(isBrowserCommand(press('Ctrl+е', 'KeyT'), 'linux')).toBe(true);
  });
});
