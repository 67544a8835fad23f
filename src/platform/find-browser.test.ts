import { describe, expect, it } from 'vitest';
import { findBrowser } from './find-browser.ts';

const MAC_CHROME = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';

describe('findBrowser', () => {
  it.each([
    ['the first on PATH', 'linux', { PATH: '/a:/b' }, ['/b/chromium', '/a/google-chrome'], '/b/chromium'],
    ['a usual place without PATH', 'linux', {}, ['/opt/google/chrome/chrome'], '/opt/google/chrome/chrome'],
    [
      'the one named by path',
      'linux',
      { PATH: '/a', KOVI_BROWSER: '/x/my' },
      ['/a/chromium', '/x/my'],
      '/x/my',
    ],
    [
      'the one named by program',
      'linux',
      { PATH: '/a:/b', KOVI_BROWSER: 'my' },
      ['/a/chromium', '/b/my'],
      '/b/my',
    ],
    ['no other than the named one', 'linux', { PATH: '/a', KOVI_BROWSER: '/x/my' }, ['/a/chromium'], null],
    [
      'a browser that reaches every file before one that does not',
      'linux',
      { PATH: '/snap/bin:/b' },
      ['/snap/bin/chromium', '/b/google-chrome'],
      '/b/google-chrome',
    ],
    ['the closed one where there is no other', 'linux', {}, ['/snap/bin/chromium'], '/snap/bin/chromium'],
    ['the bundle of macOS', 'darwin', { PATH: '/usr/bin', HOME: '/Users/k' }, [MAC_CHROME], MAC_CHROME],
    [
      'the installation of this user',
      'win32',
      {
        PATH: 'C:\\Windows',
        LOCALAPPDATA: 'C:\\Users\\k\\AppData\\Local',
        ProgramFiles: 'C:\\Program Files',
      },
      ['C:\\Users\\k\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe'],
      'C:\\Users\\k\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe',
    ],
    ['nothing', 'win32', { PATH: 'C:\\Windows' }, [], null],
  ] as const)('finds %s', (_, platform, env, installed: readonly string[], found) => {
    const isProgram = (file: string) => installed.includes(file);
    const isClosedIn = (file: string) => file.startsWith('/snap/');
    expect(findBrowser({ platform, env, isProgram, isClosedIn })).toBe(found);
  });
});
