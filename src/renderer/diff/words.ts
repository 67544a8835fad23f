/**
 * The words of a row: the pieces of a line that have changed, and the find's marks in them. Marks stand inside the pieces,
 * and whatever is drawn of a line, dropping the other side's pieces leaves exactly its text.
 */

import type { DiffSide } from '../../bridge/families/diff.ts';
import { type HitRange, mergeHitRanges, sliceHitRanges } from '../../core/diff/find.ts';
import {
  INLINE_KIND,
  type InlineDiff,
  type InlineSegment,
  inlineDiff,
  inlineEqualRate,
  mergeInlineSegments,
} from '../../core/diff/inline.ts';
import { cutText, type Stretch } from '../../core/diff/long-lines.ts';
import { element } from '../dom/element.ts';
import type { ReadRow } from './row-cache.ts';

/** The share of common text from which both sides are shown as one line. */
const INLINE_INTERLEAVE_MIN_RATE = 0.34;

/** What a find has found, as far as drawing needs it. */
export interface FindMarks {
  /** In a whole line, or in the cell of a column of that side's table. */
  of(aligned: number, side: DiffSide, col?: number | null): readonly HitRange[];
  /** The number of the hit that the person has come to; −1 for none. */
  readonly current: number;
  /** Both sides were searched. An equal row's hits are then counted once, on the new side. */
  readonly ofBothSides: boolean;
}

/** A text with the hits in it. */
export function appendMarked(
  parent: HTMLElement,
  text: string,
  hits: readonly HitRange[],
  current = -1,
): void {
  let end = 0;
  for (const { start, len, indices } of mergeHitRanges(hits)) {
    const mark = element('mark', { className: 'diff-hit' }, text.slice(start, start + len));
    if (indices.includes(current)) {
      mark.classList.add('diff-hit-cur');
      mark.dataset.diffHitCur = '1';
    }
    parent.append(text.slice(end, start), mark);
    end = start + len;
  }
  if (end < text.length) parent.append(text.slice(end));
}

/** What is drawn of a line that nothing is compared with, or that is the same on both sides. */
export function appendLine(
  body: HTMLElement,
  { text, from, more }: Stretch,
  hits: readonly HitRange[],
  current: number,
): void {
  if (from > 0) body.append(cutMark());
  appendMarked(body, text, sliceHitRanges(hits, from, text.length), current);
  if (more) body.append(cutMark());
}

/** What stands behind the compared text of a line: in JSON a comma belongs to the next value, and is no change. */
const behind = (line: Stretch | null, isJson: boolean) =>
  isJson && line?.more === false && line.text.endsWith(',') ? ',' : '';

function appendBehind(
  body: HTMLElement,
  line: Stretch,
  hits: readonly HitRange[],
  current: number,
  isJson: boolean,
): void {
  const text = behind(line, isJson);
  const at = line.from + line.text.length - text.length;
  appendMarked(body, text, sliceHitRanges(hits, at, text.length), current);
}

const inlines = new WeakMap<ReadRow, InlineDiff>();

/** The words that differ, found when a row is first drawn. */
function inlineOf(read: ReadRow, isJson: boolean): InlineDiff {
  const textOf = (line: Stretch | null) =>
    line?.text.slice(0, line.text.length - behind(line, isJson).length) ?? '';
  const known = inlines.get(read) ?? inlineDiff(textOf(read.a), textOf(read.b));
  inlines.set(read, known);
  return known;
}

/** One side of a changed row. */
export function appendOwnSide(
  body: HTMLElement,
  read: ReadRow,
  side: DiffSide,
  hits: readonly HitRange[],
  current: number,
  isJson: boolean,
): void {
  const { from, more } = read[side]!;
  if (from > 0) body.append(cutMark());
  let at = from;
  for (const segment of inlineOf(read, isJson)[side]) {
    appendPiece(body, segment, sliceHitRanges(hits, at, segment.text.length), current);
    at += segment.text.length;
  }
  appendBehind(body, read[side]!, hits, current, isJson);
  if (more) body.append(cutMark());
}

/**
 * Both sides of a changed row in one line. Where they have enough in common, that stands there once and the pieces of each
 * side at their places; else the old text, an arrow and the new text, each as far as `sideCharacters` reach.
 */
export function appendBothSides(
  body: HTMLElement,
  read: ReadRow,
  hits: Readonly<Record<DiffSide, readonly HitRange[]>>,
  current: number,
  sideCharacters: number,
  isJson: boolean,
): void {
  const inline = inlineOf(read, isJson);
  const [a, b] = [read.a!, read.b!];
  const isShared = inline.a.some(({ kind }) => kind === INLINE_KIND.EQUAL);
  if (isShared && inlineEqualRate(inline) >= INLINE_INTERLEAVE_MIN_RATE) {
    if (a.from > 0) body.append(cutMark());
    let [inA, inB] = [a.from, b.from];
    for (const segment of mergeInlineSegments(inline)) {
      const { kind, text } = segment;
      const ofA = kind === INLINE_KIND.INSERT ? [] : sliceHitRanges(hits.a, inA, text.length);
      const ofB = kind === INLINE_KIND.DELETE ? [] : sliceHitRanges(hits.b, inB, text.length);
      appendPiece(body, segment, [...ofA, ...ofB], current);
      if (kind !== INLINE_KIND.INSERT) inA += text.length;
      if (kind !== INLINE_KIND.DELETE) inB += text.length;
    }
    appendBehind(body, b, hits.b, current, isJson);
    if (a.more || b.more) body.append(cutMark());
    return;
  }
  const sides = (['a', 'b'] as const).filter((side) => inline[side].length > 0);
  const cuts = sides.map((side) => {
    if (side === 'b' && sides.length > 1) {
      const title = '左侧被替换为右侧（两侧没有可对齐的相同片段）';
      body.append(element('span', { className: 'diff-inline-arrow', title }, ' → '));
    }
    return appendAsFar(body, inline[side], read[side]!, hits[side], current, sideCharacters);
  });
  if (!cuts.at(-1)) appendBehind(body, b, hits.b, current, isJson);
  if (cuts.includes(true)) body.title = sides.map((side) => read[side]!.text).join(' → ');
}

/** Answers whether there was more than fits. */
function appendAsFar(
  body: HTMLElement,
  segments: readonly InlineSegment[],
  { from, more }: Stretch,
  hits: readonly HitRange[],
  current: number,
  most: number,
): boolean {
  if (from > 0) body.append(cutMark());
  let used = 0;
  let isCut = more;
  for (const { kind, text } of segments) {
    const fitting = cutText(text, most - used);
    appendPiece(body, { kind, text: fitting }, sliceHitRanges(hits, from + used, fitting.length), current);
    used += fitting.length;
    if (fitting === text) continue;
    isCut = true;
    break;
  }
  if (isCut) body.append(cutMark());
  return isCut;
}

function appendPiece(
  parent: HTMLElement,
  { kind, text }: InlineSegment,
  hits: readonly HitRange[],
  current: number,
): void {
  if (text === '') return;
  if (kind === INLINE_KIND.EQUAL) {
    appendMarked(parent, text, hits, current);
    return;
  }
  // Old and new words run together for whoever hears them.
  const role = kind === INLINE_KIND.DELETE ? 'deletion' : 'insertion';
  const piece = element('span', { className: `diff-inline-${kind}`, role });
  appendMarked(piece, text, hits, current);
  parent.append(piece);
}

function cutMark(): HTMLElement {
  return element(
    'span',
    { className: 'diff-inline-more', title: '这一侧还有更多内容被截断（完整文本见悬浮提示）' },
    '…',
  );
}
