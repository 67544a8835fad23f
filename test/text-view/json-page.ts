// The text view with its modes, over generated files.
import { getTheme } from '../../src/core/paper/theme.ts';
import { applyPreset } from '../../src/core/view/presets.ts';
import { TextModes } from '../../src/renderer/text-view/modes.ts';
import { TextView } from '../../src/renderer/text-view/text-view.ts';
import { type Delays, lineApi, openRecord } from './api.ts';
import type { GeneratedFile } from './files.ts';
import { type JsonFileName, jsonFiles } from './json-files.ts';

/**
 * Read through closures by the api and the harness, so assigning it is enough to change what both
 * give out.
 */
let file: GeneratedFile = jsonFiles.pretty;
const delays: Delays = { next: () => 0.5 };
const host = document.querySelector<HTMLElement>('#text-view')!;
const api = lineApi(() => file, delays);
const view = new TextView(host, api);
/**
 * The generated files are not on the disk, so a caller that wants one from there gets a rejection.
 */
const modes = new TextModes(view, () => Promise.reject(new Error('No file on the disk')), {
  tryDrawing: async () => null,
});

function open(name: JsonFileName): void {
  // Set before the view opens, because reads started by the opening already go through `file`.
  file = jsonFiles[name];
  view.open(openRecord(file), applyPreset('plain'));
}

function setTheme(id: string): void {
  document.documentElement.style.colorScheme = getTheme(id).dark ? 'dark' : 'light';
  view.applyTheme(id);
}

/** The rows whose text is in the viewport: their numbers and texts. */
function rows(): { number: string; text: string }[] {
  // Only rows wholly inside count, with one pixel allowed for rounding; a row cut by an edge is
  // left out. `number` is the label on the row, which starts at 1.
  const { top, bottom } = host.getBoundingClientRect();
  return [...host.querySelectorAll<HTMLElement>('.line')].flatMap((row) => {
    const box = row.getBoundingClientRect();
    const text = row.querySelector('.line-body')!.textContent;
    return box.top >= top - 1 && box.bottom <= bottom + 1 ? [{ number: row.dataset.line!, text }] : [];
  });
}

/** The longest time for which the page could not have answered input while work was done. */
async function deafWhile<Result>(work: () => Promise<Result>): Promise<{ deafMs: number; result: Result }> {
  // A timer is due every 4 ms and can't run while a task holds the thread. The widest gap between
  // two beats is therefore the longest block, and a free page still shows a few milliseconds.
  let deafMs = 0;
  let last = performance.now();
  const beat = setInterval(() => {
    const now = performance.now();
    deafMs = Math.max(deafMs, now - last);
    last = now;
  }, 4);
  const result = await work();
  clearInterval(beat);
  return { deafMs, result };
}

/**
 * Waits until a whole pause passes without a new read. Starting at -1 makes it wait at least once,
 * even when nothing was read before.
 */
const rest = async (ms = 60) => {
  for (let reads = -1; reads !== api.reads.length; ) {
    reads = api.reads.length;
    await new Promise((resolve) => setTimeout(resolve, ms));
  }
};

const query = new URLSearchParams(location.search);
// The theme comes before the file, so that the first rows are already laid out under it.
setTheme(query.get('theme') ?? 'sepia');
open((query.get('file') as JsonFileName) ?? 'pretty');

/**
 * `file` is a function here because the variable is assigned anew by `open`; a plain property
 * would stay at the first file.
 */
const jsonHarness = { view, modes, api, delays, open, setTheme, rows, rest, deafWhile, file: () => file };
export type JsonHarness = typeof jsonHarness;
// Comes last: whoever finds the harness on the window can rely on the first file having been
// opened.
Object.assign(window, { jsonHarness });
