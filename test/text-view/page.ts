// Hosts the text view for the browser tests and for reading by hand.
import { getTheme } from '../../src/core/paper/theme.ts';
import type { OptionSet } from '../../src/core/view/display-options.ts';
import { applyPreset } from '../../src/core/view/presets.ts';
import { TextView } from '../../src/renderer/text-view/text-view.ts';
import { type Delays, lineApi, openRecord } from './api.ts';
import { files, type GeneratedFile } from './files.ts';
import { withFog } from './fog-store.ts';
import { ReadingCheck, seenRuns } from './seen.ts';

/**
 * Replaced by open and grow. The line API and the check read it through functions at the time of
 * each call, so they follow without being made anew.
 */
let file: GeneratedFile = files.novel!;
/**
 * Tests replace "next" on this very object, so it is shared with them through the harness.
 */
const delays: Delays = { next: () => 0.5 + Math.random() * 0.5 };
const host = document.querySelector<HTMLElement>('#text-view')!;
const api = lineApi(() => file, delays);
const view = new TextView(host, api);

function open(name: string, preset = 'plain', options: OptionSet = {}, estimate?: number): void {
  // Set before the view opens, because the API answers from this variable. Options are spread
  // after the preset and win over it.
  file = files[name]!;
  view.open(openRecord(file, estimate), { ...applyPreset(preset), ...options });
}

/** The open file has another length from now on, and perhaps an unfinished last line. */
function grow(lines: number, lastLine?: string): void {
  const { path, lineAt } = files.log!;
  file = { path, lines, lineAt: (line) => (line === lines - 1 ? (lastLine ?? lineAt(line)) : lineAt(line)) };
}

/** Makes a file of these lines, to be opened as "written". */
function write(lines: readonly string[]): void {
  files.written = { path: '/written.txt', lines: lines.length, lineAt: (line) => lines[line] ?? '' };
}

function setTheme(id: string): void {
  // The colour scheme lets the browser's own parts, such as scroll bars, follow the theme.
  document.documentElement.style.colorScheme = getTheme(id).dark ? 'dark' : 'light';
  view.applyTheme(id);
}

// As the page's key dispatcher does.
window.addEventListener('keydown', (event) => {
  // Other keys give undefined, and none of the values is 0, so plain truth tests suffice below.
  const pages = { ' ': event.shiftKey ? -1 : 1, PageDown: 1, PageUp: -1 }[event.key];
  const lines = { ArrowDown: 3, ArrowUp: -3 }[event.key];
  if (pages) void (pages > 0 ? view.nextPage() : view.prevPage());
  else if (lines) view.scrollBy(lines * view.lineHeight);
  else if (event.key === 'Home') view.gotoLine(0);
  else if (event.key === 'End') view.gotoEnd();
  else if (event.key === 'a' && event.ctrlKey) view.selectAll();
  else return;
  // Reached only by handled keys; without it the browser would scroll by itself as well.
  event.preventDefault();
});

const query = new URLSearchParams(location.search);
setTheme(query.get('theme') ?? 'sepia');
open(query.get('file') ?? 'novel', query.get('preset') ?? 'plain');

/**
 * The timer starts inside the animation frame, so it fires after that frame's callbacks.
 */
const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 2)));

const harness = {
  ...withFog(view),
  view,
  api,
  delays,
  open,
  grow,
  write,
  setTheme,
  frame,
  // A function, since a plain value would stay the first file after open or grow.
  file: () => file,
  seen: () => seenRuns(host),
  check: () => new ReadingCheck((line) => file.lineAt(line)),
};
export type Harness = typeof harness;
Object.assign(window, { harness });
