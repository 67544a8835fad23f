// Hosts the book reader for the browser tests and for reading by hand.

import type { AssetReply, DrawingFacts } from '../../src/bridge/families/files.ts';
import { type Annotation, type AnnotationType, createAnnotation } from '../../src/core/book/annotation.ts';
import { changedFog, type FogChange } from '../../src/core/fog/change.ts';
import { getTheme, hexToRgb } from '../../src/core/paper/theme.ts';
import type { OptionSet } from '../../src/core/view/display-options.ts';
import { wireCloserLook } from '../../src/renderer/book/closer-look.ts';
import { wireFootnotes } from '../../src/renderer/book/footnotes.ts';
import { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { wirePageTurns } from '../../src/renderer/book/tap-zones.ts';
import { manual, novel } from './novel.ts';

const viewport = document.querySelector<HTMLElement>('#viewport')!;
const content = document.querySelector<HTMLElement>('#content')!;

/** Pictures are named by their size. */
async function asset(_: string, name: string): Promise<AssetReply> {
  // A name such as "600x800" gives 600 and 800, so a test sets the room a picture takes by its
  // name alone.
  const [width, height] = name.split('x').map(Number) as [number, number];
  const canvas = Object.assign(new OffscreenCanvas(width, height));
  const context = canvas.getContext('2d')!;
  const sky = context.createLinearGradient(0, 0, 0, height);
  sky.addColorStop(0, '#c9c2b0');
  sky.addColorStop(1, '#5d6a66');
  context.fillStyle = sky;
  context.fillRect(0, 0, width, height);
  context.fillStyle = '#3a423f';
  // Strips 7 pixels wide draw a ridge whose top swings between 0.5 and 0.7 of the height. The
  // canvas clips what sticks out below and on the right.
  for (let x = 0; x < width; x += 7) context.fillRect(x, height * (0.6 + 0.1 * Math.sin(x / 60)), 7, height);
  const blob = await canvas.convertToBlob({ type: 'image/png' });
  return { bytes: new Uint8Array(await blob.arrayBuffer()), type: 'image/png' };
}

const stored = new Map<string, unknown>();
const project = {
  // Keeps fog in memory by path, so it lasts as long as the page does. A path without fog loads as
  // null.
  loadFog: async (path: string) => stored.get(path) ?? null,
  async changeFog(path: string, change: FogChange) {
    stored.set(path, changedFog(stored.get(path), change));
    return true;
  },
};

/** Each drawing waits until the test answers for it. */
const trials: ((facts: DrawingFacts | null) => void)[] = [];
/**
 * Each call queues its own resolver, so a drawing stays pending until a test calls the matching
 * entry of `trials`.
 */
const tryDrawing = () => new Promise<DrawingFacts | null>((answer) => trials.push(answer));

/**
 * The cast hides that the view gets just these three members; one that needs another must have it
 * added here.
 */
const view = new ReaderView(viewport, content, { asset, project, tryDrawing } as never);

function setTheme(id: string): void {
  const theme = getTheme(id);
  const { style } = document.documentElement;
  style.colorScheme = theme.dark ? 'dark' : 'light';
  style.setProperty('--paper', theme.bg);
  style.setProperty('--ink', theme.fg);
  style.setProperty('--ink-rgb', hexToRgb(theme.fg));
}

function open(doc: Parameters<ReaderView['load']>[0], options?: OptionSet): void {
  // The title serves as the path, so books opened under the same title share one source.
  view.setSource(`/${doc.title}`);
  view.load(doc, [], options);
}

wireFootnotes(view);
wireCloserLook(view);
wirePageTurns(document.querySelector<HTMLElement>('#reader')!, view);
setTheme('sepia');
new ResizeObserver(() => view.relayout()).observe(viewport);

/** Marks what is selected; null when that can't be marked. */
function mark(type: AnnotationType, note = ''): Annotation | null {
  // Without a selection the list is empty, the annotations stay as they were and the result is
  // null.
  const annotations = (view.selection()?.ranges ?? []).map((range) =>
    createAnnotation({ ...range, type, note }),
  );
  view.setAnnotations([...view.annotations, ...annotations]);
  return annotations[0] ?? null;
}

/**
 * Resize observers are told after the animation callbacks of a frame, so the timeout resolves once
 * their relayout has run.
 */
const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 2)));
/**
 * `isLaidOut` is wrapped in a function so that each call reads the present state.
 */
const book = { view, open, mark, setTheme, novel, manual, frame, trials, isLaidOut: () => view.isLaidOut };
export type BookHarness = typeof book;
Object.assign(window, { book });
