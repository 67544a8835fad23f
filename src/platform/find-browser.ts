/**
 * Finds the installed Chromium-family browser that shows our windows: the one named by the setting KOVI_BROWSER, else
 * the first on PATH, else one in the usual places of the system. One that can't reach every file comes last. Starts
 * nothing.
 */
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import path from 'node:path';
import { snapOf } from './browser/snap.ts';

/** What the search sees of the machine; a test brings its own. */
export interface BrowserSearch {
  readonly platform: NodeJS.Platform;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly isProgram: (file: string) => boolean;
  /** The program is closed to most of the disk. */
  readonly isClosedIn: (file: string) => boolean;
}

interface KnownBrowsers {
  /** Program names looked up in each folder of PATH, the preferred first. */
  readonly onPath: readonly string[];
  /** Variables that name the folders holding `below`; one that is not set is passed over. */
  readonly roots: readonly string[];
  /** Places below each of the roots. */
  readonly below: readonly string[];
  readonly fixed: readonly string[];
}

const MAC_BUNDLES = [
  'Applications/Chromium.app/Contents/MacOS/Chromium',
  'Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];

const WINDOWS: KnownBrowsers = {
  onPath: ['chromium.exe', 'chrome.exe', 'msedge.exe'],
  roots: ['LOCALAPPDATA', 'ProgramFiles', 'ProgramFiles(x86)'],
  below: [
    'Chromium\\Application\\chrome.exe',
    'Google\\Chrome\\Application\\chrome.exe',
    'Microsoft\\Edge\\Application\\msedge.exe',
  ],
  fixed: [],
};

const MACOS: KnownBrowsers = {
  onPath: ['chromium'],
  roots: ['HOME'],
  below: MAC_BUNDLES,
  fixed: MAC_BUNDLES.map((bundle) => `/${bundle}`),
};

const LINUX: KnownBrowsers = {
  onPath: [
    'chromium',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge-stable',
    'microsoft-edge',
    'chromium-browser',
  ],
  roots: [],
  below: [],
  // Places that a session started from the desktop may miss on its PATH.
  fixed: [
    '/usr/bin/chromium',
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
    '/snap/bin/chromium',
  ],
};

const thisMachine: BrowserSearch = {
  platform: process.platform,
  env: process.env,
  isProgram,
  isClosedIn: (file) => snapOf(file) !== null,
};

/** The browser's program file, or null when the machine has none (or KOVI_BROWSER names none). */
export function findBrowser(search: BrowserSearch = thisMachine): string | null {
  const named = search.env.KOVI_BROWSER;
  const candidates = named ? placesOf(named, search) : usualPlaces(search);
  let closedIn: string | null = null;
  for (const file of candidates) {
    if (!search.isProgram(file)) continue;
    if (!search.isClosedIn(file)) return file;
    closedIn ??= file;
  }
  return closedIn;
}

const FLATPAKS = ['org.chromium.Chromium', 'com.google.Chrome', 'com.microsoft.Edge'];

/** For the person, when no browser was found. */
export function whyNoBrowser(env: BrowserSearch['env'] = process.env, exists = existsSync): string {
  const roots = ['/var/lib/flatpak', path.posix.join(env.HOME ?? '/', '.local/share/flatpak')];
  const isFlatpak = roots.some((root) => FLATPAKS.some((id) => exists(`${root}/exports/bin/${id}`)));
  return isFlatpak
    ? '只有 Flatpak 版的浏览器，它不能用来显示这里的窗口'
    : '没有找到 Chromium、Chrome 或 Edge 浏览器';
}

/** KOVI_BROWSER holds a path, or the bare name of a program on PATH. */
function placesOf(named: string, search: BrowserSearch): string[] {
  const paths = pathsOf(search);
  return paths.basename(named) === named ? onPath([named], search) : [paths.resolve(named)];
}

function usualPlaces(search: BrowserSearch): string[] {
  const known = search.platform === 'win32' ? WINDOWS : search.platform === 'darwin' ? MACOS : LINUX;
  const roots = known.roots.map((name) => search.env[name]).filter((root) => root !== undefined);
  return [
    ...onPath(known.onPath, search),
    ...known.below.flatMap((place) => roots.map((root) => pathsOf(search).join(root, place))),
    ...known.fixed,
  ];
}

function onPath(names: readonly string[], search: BrowserSearch): string[] {
  const paths = pathsOf(search);
  const folders = (search.env.PATH ?? '').split(paths.delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => paths.join(folder, name)));
}

const pathsOf = (search: BrowserSearch) => (search.platform === 'win32' ? path.win32 : path.posix);

function isProgram(file: string): boolean {
  try {
    // Most places hold nothing, and an exception for each would take its time.
    if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return false;
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
