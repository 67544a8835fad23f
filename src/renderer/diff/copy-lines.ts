/**
 * Copies from one pane of the split layout: the lines of that pane's file, without those of the other one between them. What
 * is selected as a whole comes from the file, since a row may show less of it.
 */

import type { DiffSide } from '../../bridge/families/diff.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { copyLater } from '../dom/clipboard.ts';
import type { ReadRow } from './row-cache.ts';

export interface CopyContext {
  readonly host: HTMLElement;
  isSplit(): boolean;
  /** The row that an element shows; null when it isn't at hand. */
  rowOf(line: HTMLElement): { readonly aligned: number; readonly read: ReadRow } | null;
  /** A line by its row, longer than it comes with the others. */
  readLine(aligned: number, side: DiffSide): Promise<{ readonly text: string; readonly cut: boolean }>;
  say(text: string): void;
}

type Piece = string | { readonly aligned: number };

export function wireCopy(ctx: CopyContext, closed: AbortSignal): void {
  const { host } = ctx;
  // The style sheet shows no selection in the other pane: a person sees what he gets.
  host.addEventListener('pointerdown', ({ target }) => {
    const side = sideOf(target as Node) ?? '';
    // A press on selected text drags it, and the rows between hold that of both panes.
    if (side !== host.dataset.selecting) document.getSelection()?.removeAllRanges();
    host.dataset.selecting = side;
  });
  document.addEventListener(
    'copy',
    (event) => {
      const selection = document.getSelection();
      if (!selection?.anchorNode || selection.isCollapsed || !ctx.isSplit()) return;
      const side = host.contains(selection.anchorNode) ? sideOf(selection.anchorNode) : null;
      if (!side || event.defaultPrevented) return;
      event.preventDefault();
      const pieces = piecesOf(ctx, selection.getRangeAt(0), side);
      const isAtHand = (piece: Piece) => typeof piece === 'string';
      if (pieces.every(isAtHand)) event.clipboardData?.setData('text/plain', pieces.join('\n'));
      else void copyWhole(ctx, pieces, side);
    },
    { signal: closed },
  );
}

function sideOf(node: Node): DiffSide | null {
  const element = node instanceof Element ? node : node.parentElement;
  const pane = element?.closest('.diff-side');
  return pane ? (pane.classList.contains('diff-side-a') ? 'a' : 'b') : null;
}

function piecesOf({ host, rowOf }: CopyContext, selected: Range, side: DiffSide): readonly Piece[] {
  const bodies = host.querySelectorAll(`.diff-side-${side}:not(.diff-side-empty) > .diff-line-body`);
  return [...bodies].flatMap((body): readonly Piece[] => {
    if (!selected.intersectsNode(body)) return [];
    const part = document.createRange();
    part.selectNodeContents(body);
    const isFromStart = selected.compareBoundaryPoints(Range.START_TO_START, part) <= 0;
    const isToEnd = selected.compareBoundaryPoints(Range.END_TO_END, part) >= 0;
    const row = isFromStart && isToEnd ? rowOf(body.closest<HTMLElement>('.diff-line')!) : null;
    const text = side === 'a' ? row?.read.row.aText : row?.read.row.bText;
    if (row && text != null) {
      const isCut = side === 'a' ? row.read.row.aCut : row.read.row.bCut;
      return [isCut ? { aligned: row.aligned } : withoutReturns(text)];
    }
    if (!isFromStart) part.setStart(selected.startContainer, selected.startOffset);
    if (!isToEnd) part.setEnd(selected.endContainer, selected.endOffset);
    const drawn = part.cloneContents();
    for (const mark of drawn.querySelectorAll('.diff-inline-more')) mark.remove();
    return [drawn.textContent ?? ''];
  });
}

/** Reads the lines that are longer than they came with the others. */
async function copyWhole(ctx: CopyContext, pieces: readonly Piece[], side: DiffSide): Promise<void> {
  let isCut = false;
  async function read(): Promise<string> {
    const lines: string[] = [];
    for (const piece of pieces) {
      const line =
        typeof piece === 'string' ? { text: piece, cut: false } : await ctx.readLine(piece.aligned, side);
      lines.push(withoutReturns(line.text));
      isCut ||= line.cut;
    }
    return lines.join('\n');
  }
  try {
    await copyLater(read());
    if (isCut) ctx.say('行太长，只复制了开头');
  } catch {
    ctx.say('复制失败，请再试一次');
  }
}
