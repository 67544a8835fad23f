/**
 * Selects text of a book by keys. A selection begins with the word last found, else at the top of the page. Shift with the
 * keys that move takes its end further, those keys alone move its beginning, and the page goes with it.
 */

import { textOffsetOf, textPointAt } from '../fog/hit.ts';
import { type KeyRow, key, type Press, withoutShift, withShift } from '../shell/keys/press.ts';
import { boxOf, placeOf } from './places.ts';
import type { ReaderView } from './reader-view.ts';

type Point = readonly [node: Node, offset: number];

const MOVES: Readonly<Record<string, readonly [direction: 'forward' | 'backward', by: string]>> = {
  ArrowRight: ['forward', 'character'],
  ArrowLeft: ['backward', 'character'],
  ArrowDown: ['forward', 'line'],
  ArrowUp: ['backward', 'line'],
  End: ['forward', 'lineboundary'],
  Home: ['backward', 'lineboundary'],
};
const moveKeys = key(...Object.keys(MOVES));

export interface KeySelectionContext {
  /** After every change; the text is "" at the end. */
  changed(text: string): void;
  /** The keyboard goes to what can be done with the selected text. */
  enterBar(): void;
}

export function selectionKeys(
  reader: ReaderView,
  { changed, enterBar }: KeySelectionContext,
): readonly KeyRow[] {
  const { viewport, content } = reader;
  const selection = document.getSelection()!;
  let isByKeys = false;
  viewport.addEventListener('pointerdown', () => {
    isByKeys = false;
  });

  const isSelected = () => !selection.isCollapsed && content.contains(selection.anchorNode);
  const isStanding = () => isByKeys && isSelected();

  function movesOf({ key, ctrlKey, altKey }: Press): readonly [string, string] {
    const [direction, by] = MOVES[key]!;
    return [direction, by === 'character' && (ctrlKey || altKey) ? 'word' : by];
  }

  function isOnPage({ left, right, top, bottom }: DOMRect): boolean {
    // Beside the text, the next page's columns lie within the view, unseen.
    const page = (reader.isPaged ? content : viewport).getBoundingClientRect();
    return left >= page.left && right <= page.right && top >= page.top && bottom <= page.bottom;
  }

  /** Answers whether that is a word, which is selected whole then. */
  function begin(): boolean {
    const [found] = (CSS.highlights.get('found') ?? []) as Iterable<Range>;
    if (found && content.contains(found.startContainer) && isOnPage(found.getBoundingClientRect())) {
      selection.setBaseAndExtent(
        found.startContainer,
        found.startOffset,
        found.endContainer,
        found.endOffset,
      );
      return true;
    }
    const first = reader.firstPlace();
    const paragraph = reader.paragraphsOnScreen().find(({ textContent }) => textContent !== '');
    if (!paragraph) return false;
    const isFirst = placeOf(paragraph).paragraph === first.paragraph;
    selection.collapse(...textPointAt(paragraph, isFirst ? first.offset : 0));
    return false;
  }

  /** Shows the page with the character behind this point, or before it. */
  function follow([node, offset]: Point, isBehind: boolean): void {
    const element = node instanceof Element ? node : node.parentElement;
    const text = element?.closest<HTMLElement>('[data-ch]');
    if (!text) return;
    const at = Math.max(0, textOffsetOf(text, node, offset) - (isBehind ? 0 : 1));
    if (isOnPage(boxOf(text, at))) return;
    const { chapter, paragraph } = placeOf(text);
    // A heading is no paragraph: it is shown with the chapter's beginning.
    if (text.matches('h2')) reader.reveal({ chapter, paragraph: 0, offset: 0 });
    else reader.reveal({ chapter, paragraph, offset: at }, viewport.clientHeight / 2);
  }

  function tell(): void {
    isByKeys = isSelected();
    changed(selection.toString());
  }

  function extend(press: Press): void {
    const isWord = !isSelected() && begin();
    if (!isWord || press.key !== 'ArrowRight') selection.modify('extend', ...movesOf(press));
    if (selection.focusNode) {
      follow([selection.focusNode, selection.focusOffset], selection.direction === 'backward');
    }
    tell();
  }

  /** The one behind the caret. At the end of a paragraph that is none: then the nearest one on the way. */
  function selectCharacter(direction: string): void {
    selection.modify('extend', 'forward', 'character');
    if (selection.toString().trim() !== '') return;
    if (direction === 'forward') selection.collapseToEnd();
    else selection.collapseToStart();
    selection.modify('extend', direction, 'character');
    if (!selection.isCollapsed) selection.setBaseAndExtent(...endsOf(selection.getRangeAt(0)));
  }

  /** A single character goes along; of more, the end stays where it is. */
  function moveBeginning(press: Press): void {
    const [direction, by] = movesOf(press);
    const before = selection.getRangeAt(0).cloneRange();
    const isSingle = [...selection.toString()].length <= 1;
    selection.collapse(before.startContainer, before.startOffset);
    selection.modify('move', direction, by);
    const [node, offset] = [selection.focusNode!, selection.focusOffset];
    if (!isSingle && before.comparePoint(node, offset) <= 0 && !isEndOf(before, node, offset)) {
      selection.setBaseAndExtent(node, offset, before.endContainer, before.endOffset);
    } else selectCharacter(direction);
    if (selection.isCollapsed) selection.setBaseAndExtent(...endsOf(before));
    // No text is there beyond the chapter that is on the page.
    const isStuck =
      isSingle && endsOf(before).every((each, at) => each === endsOf(selection.getRangeAt(0))[at]);
    if (isStuck && (direction === 'forward' ? reader.nextPage() : reader.prevPage())) {
      begin();
      selectCharacter('forward');
    }
    follow([selection.anchorNode!, selection.anchorOffset], true);
    tell();
  }

  return [
    { meant: withShift(moveKeys), act: extend },
    { meant: withoutShift(moveKeys), possible: isStanding, act: moveBeginning },
    { meant: withoutShift(key('Tab')), possible: isStanding, act: enterBar },
    {
      meant: key('Escape'),
      possible: isStanding,
      act() {
        selection.removeAllRanges();
        viewport.focus({ preventScroll: true });
        tell();
      },
    },
  ];
}

const isEndOf = ({ endContainer, endOffset }: Range, node: Node, offset: number) =>
  node === endContainer && offset === endOffset;

const endsOf = ({ startContainer, startOffset, endContainer, endOffset }: Range) =>
  [startContainer, startOffset, endContainer, endOffset] as const;
