/**
 * Selecting and copying text whose rows come and go. The selection is kept as places in the text: each paint puts what
 * is visible of it back on the screen, and a copy takes the text between them.
 */

import { messageOf } from '../../core/app/faults.ts';
import { fmtNum } from '../../core/text/format-numbers.ts';
import { copyLater } from '../dom/clipboard.ts';
import { MarkingPointer, type Position } from '../dom/marking.ts';
import { textBetween } from './copying.ts';
import { shownTable } from './rows.ts';
import type { TextSurface } from './seams.ts';
import { domPointOf, pointNear, type TextPoint, textPointOf } from './text-points.ts';

/** What one copy may take; more is a matter for extracting into a file. */
const MAX_COPIED_LINES = 100_000;

type Ends = readonly [anchor: TextPoint, focus: TextPoint];
type DomEnds = readonly [Node | null, number, Node | null, number];

const endsOf = (selection: Selection): DomEnds => [
  selection.anchorNode,
  selection.anchorOffset,
  selection.focusNode,
  selection.focusOffset,
];

export class TextSelection {
  readonly #view: TextSurface;
  readonly #listening = new AbortController();
  readonly pointer: MarkingPointer;
  #selected: Ends | null = null;
  /** The page's selection as `restore` has set it: only what is visible of `#selected`, which it must not replace. */
  #restored: DomEnds | null = null;
  /** The list's paint when the page's selection was last right. Another one means that rows were replaced since. */
  #painted: number;
  #numbering: number;

  constructor(view: TextSurface) {
    this.#view = view;
    this.#painted = view.list.painted;
    this.#numbering = view.list.numbering;
    const { signal } = this.#listening;
    const { win } = view.list;
    const near = (at: Position) => {
      const point = pointNear(win, at);
      return point && domPointOf(win, point);
    };
    this.pointer = new MarkingPointer({ host: view.host, content: win, near }, signal);
    document.addEventListener('selectionchange', () => this.remember(), { signal });
    document.addEventListener('copy', (event) => this.#copy(event), { signal });
  }

  /** Before rows are replaced. */
  remember(): void {
    const { list } = this.#view;
    const selection = document.getSelection();
    if (this.#numbering !== list.numbering) {
      // The rows still in the page carry their old numbers, which mean other lines by now.
      this.#numbering = list.numbering;
      this.#selected = this.#restored = null;
      if (selection?.containsNode(list.win, true)) selection.removeAllRanges();
      return;
    }
    // Rows were replaced and nothing is restored yet: the engine has cut the page's selection short.
    if (this.#painted !== list.painted) return;
    const ends = selection && endsOf(selection);
    if (!selection || !ends?.[0] || !ends[2] || !this.#isOnScreen()) return;
    const [keptAnchor, keptFocus] = [0, 2].map(
      (end) => this.#restored?.[end] === ends[end] && this.#restored?.[end + 1] === ends[end + 1],
    );
    if (keptAnchor && keptFocus) return;
    if (!selection.getRangeAt(0).intersectsNode(list.win)) {
      this.#selected = null;
      return;
    }
    const last = list.totalLines - 1;
    const focus = textPointOf(list.win, { node: ends[2], offset: ends[3] }, last);
    // A click with Shift moves only the focus; the row of the anchor may have left the page long ago.
    const anchor = keptAnchor && this.#selected?.[0];
    this.#selected = [anchor || textPointOf(list.win, { node: ends[0], offset: ends[1] }, last), focus];
  }

  /** The whole text, of which the engine would take what is in the page. */
  selectAll(): void {
    const last = this.#view.list.totalLines - 1;
    this.#selected = [
      { row: 0, offset: 0 },
      { row: last, offset: Number.POSITIVE_INFINITY },
    ];
    this.#painted = -1;
    this.restore();
  }

  /** After rows were replaced. */
  restore(): void {
    const { list } = this.#view;
    const selection = document.getSelection();
    if (this.#painted === list.painted) return;
    this.#painted = list.painted;
    if (!this.#selected || !selection || !this.#isOnScreen()) return;
    // The text has moved under the pointer that marks it.
    const { at } = this.pointer;
    const place = at && pointNear(list.win, at);
    if (place) this.#selected = [this.#selected[0], place];
    const [anchor, focus] = this.#selected.map((point) => domPointOf(list.win, point));
    selection.setBaseAndExtent(anchor!.node, anchor!.offset, focus!.node, focus!.offset);
    this.#restored = endsOf(selection);
  }

  dispose(): void {
    this.#listening.abort();
  }

  /** Another view may stand before the text, or a dialog: what is selected and copied then is not ours. */
  #isOnScreen(): boolean {
    const { host } = this.#view;
    return host.checkVisibility({ visibilityProperty: true }) && !host.closest('[inert]');
  }

  #copy(event: ClipboardEvent): void {
    this.remember();
    if (event.defaultPrevented || isFromField(event) || !this.#selected || !this.#isOnScreen()) return;
    if (shownTable(this.#view)) return;
    const [from, to] = inOrder(this.#selected);
    if (from.row === to.row && from.offset === to.offset) return;
    event.preventDefault();
    if (to.row - from.row >= MAX_COPIED_LINES) {
      const most = fmtNum(MAX_COPIED_LINES);
      this.#view.notify(`一次最多复制 ${most} 行；更多内容请用「提取」另存为文件`);
      return;
    }
    const text = textBetween(this.#view, from, to);
    if (typeof text === 'string') event.clipboardData?.setData('text/plain', text);
    else copyLater(text).catch((error) => this.#view.notify(`复制失败：${messageOf(error)}`));
  }
}

const isFromField = ({ target }: Event): boolean =>
  target instanceof Element && target.matches('input, textarea, select');

function inOrder([anchor, focus]: Ends): Ends {
  const isForward = anchor.row < focus.row || (anchor.row === focus.row && anchor.offset <= focus.offset);
  return isForward ? [anchor, focus] : [focus, anchor];
}
