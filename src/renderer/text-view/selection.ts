/**
 * Selecting and copying text whose rows come and go. The selection is kept as places in the text: each paint puts what
 * is visible of it back on the screen, and a copy takes the lines themselves, not what happens to be in the page.
 */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { fmtNum } from '../../core/text/numbers.ts';
import { fetchLines } from './lines.ts';
import { shownTable } from './rows.ts';
import type { TextSurface } from './seams.ts';
import { domPointOf, type TextPoint, textPointOf } from './text-points.ts';

/** What one copy may take; more is a matter for extracting into a file. */
const MAX_COPIED_LINES = 100_000;

const LINES_PER_READ = 2000;

export interface TextSelection {
  /** Before rows are replaced. */
  remember(): void;
  /** After they were. */
  restore(): void;
  /** The whole text, of which the engine would take what is in the page. */
  selectAll(): void;
  dispose(): void;
}

type Ends = readonly [anchor: TextPoint, focus: TextPoint];
type DomEnds = readonly [Node | null, number, Node | null, number];

const endsOf = (selection: Selection): DomEnds => [
  selection.anchorNode,
  selection.anchorOffset,
  selection.focusNode,
  selection.focusOffset,
];

/** `refuse` gets a sentence for the reader when nothing could be copied. */
export function bindSelection(view: TextSurface, refuse: (message: string) => void): TextSelection {
  const { host, list } = view;
  let selected: Ends | null = null;
  /** The page's selection as `restore` has set it: only what is visible of `selected`, which it must not replace. */
  let restored: DomEnds | null = null;
  /** The list's paint when the page's selection was last right. Another one means that rows were replaced since. */
  let { painted } = list;
  let { numbering } = list;
  /** Another view may stand before the text, or a dialog: what is selected and copied then is not ours. */
  const isOnScreen = () => host.checkVisibility({ visibilityProperty: true }) && !host.closest('[inert]');

  function remember(): void {
    const selection = document.getSelection();
    if (numbering !== list.numbering) {
      // The rows still in the page carry their old numbers, which mean other lines by now.
      numbering = list.numbering;
      selected = restored = null;
      if (selection?.containsNode(list.win, true)) selection.removeAllRanges();
      return;
    }
    // Rows were replaced and nothing is restored yet: the engine has cut the page's selection short.
    if (painted !== list.painted) return;
    const ends = selection && endsOf(selection);
    if (!selection || !ends?.[0] || !ends[2] || !isOnScreen()) return;
    const [keptAnchor, keptFocus] = [0, 2].map(
      (end) => restored?.[end] === ends[end] && restored?.[end + 1] === ends[end + 1],
    );
    if (keptAnchor && keptFocus) return;
    if (!selection.getRangeAt(0).intersectsNode(list.win)) {
      selected = null;
      return;
    }
    const last = list.totalLines - 1;
    const focus = textPointOf(list.win, { node: ends[2], offset: ends[3] }, last);
    // A click with Shift moves only the focus; the row of the anchor may have left the page long ago.
    const anchor = keptAnchor && selected?.[0];
    selected = [anchor || textPointOf(list.win, { node: ends[0], offset: ends[1] }, last), focus];
  }

  function selectAll(): void {
    const last = list.totalLines - 1;
    selected = [
      { row: 0, offset: 0 },
      { row: last, offset: Number.POSITIVE_INFINITY },
    ];
    painted = -1;
    restore();
  }

  function restore(): void {
    const selection = document.getSelection();
    if (painted === list.painted) return;
    ({ painted } = list);
    if (!selected || !selection || !isOnScreen()) return;
    const [anchor, focus] = selected.map((point) => domPointOf(list.win, point));
    selection.setBaseAndExtent(anchor!.node, anchor!.offset, focus!.node, focus!.offset);
    restored = endsOf(selection);
  }

  function onCopy(event: ClipboardEvent): void {
    remember();
    if (event.defaultPrevented || isFromField(event) || !selected || !isOnScreen()) return;
    if (shownTable(view)) return;
    const [from, to] = inOrder(selected);
    if (from.row === to.row && from.offset === to.offset) return;
    event.preventDefault();
    if (to.row - from.row >= MAX_COPIED_LINES) {
      const most = fmtNum(MAX_COPIED_LINES);
      refuse(`一次最多复制 ${most} 行；更多内容请用「提取」另存为文件`);
      return;
    }
    const lines = fetchLines(view, from.row, Math.min(LINES_PER_READ, to.row - from.row + 1));
    if (!(lines instanceof Promise) && lines.length > to.row - from.row) {
      event.clipboardData?.setData('text/plain', cut(lines, from, to));
      return;
    }
    void readAll(view, from, to)
      .then((text) => navigator.clipboard.writeText(text))
      .catch((error: Error) => refuse(`复制失败：${error.message}`));
  }

  const listening = new AbortController();
  const { signal } = listening;
  document.addEventListener('selectionchange', remember, { signal });
  document.addEventListener('copy', onCopy, { signal });
  return {
    remember,
    restore,
    selectAll,
    dispose: () => listening.abort(),
  };
}

const isFromField = ({ target }: Event): boolean =>
  target instanceof Element && target.matches('input, textarea, select');

function inOrder([anchor, focus]: Ends): Ends {
  const isForward = anchor.row < focus.row || (anchor.row === focus.row && anchor.offset <= focus.offset);
  return isForward ? [anchor, focus] : [focus, anchor];
}

async function readAll(view: TextSurface, from: TextPoint, to: TextPoint): Promise<string> {
  const lines: string[] = [];
  const count = to.row - from.row + 1;
  while (lines.length < count) {
    const wanted = Math.min(LINES_PER_READ, count - lines.length);
    const part = await fetchLines(view, from.row + lines.length, wanted);
    if (!part) throw new Error('文件内容已变化，请重新选择');
    if (part.length === 0) break;
    lines.push(...part);
  }
  return cut(lines, from, to);
}

/** A carriage return at a line's end is not shown, so it isn't copied either. */
function cut(lines: readonly string[], from: TextPoint, to: TextPoint): string {
  const texts = lines.map(withoutReturns);
  texts[texts.length - 1] = texts.at(-1)!.slice(0, to.offset);
  texts[0] = texts[0]!.slice(from.offset);
  return texts.join('\n');
}
