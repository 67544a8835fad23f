/**
 * Holds the text that is read while pictures of a document take their places. What the browser holds by itself may be the
 * very picture that goes, or stand beside it.
 */

import { caretAt } from '../dom/marking.ts';

/** Where the document shows a picture. */
export interface PicturePlace {
  /** Mostly another element after the change. */
  readonly shown: HTMLElement;
}

export interface ChangedPictures {
  readonly places: readonly PicturePlace[];
  /** By a person: it opens downwards where he sees it, also at the very top. */
  readonly isAskedFor: boolean;
}

export class HeldText {
  /** The part of a pixel by which the text has moved so far: the browser scrolls whole ones. */
  #rest = 0;

  /** `host` scrolls. */
  constructor(private readonly host: HTMLElement) {}

  /** `block`: the one at the top of the view. */
  hold(block: Element, { places, isAskedFor }: ChangedPictures, change: () => void): void {
    const view = this.host.getBoundingClientRect();
    const boxes = places.map(({ shown }) => shown.getBoundingClientRect());
    const text = boxes.some(({ top }) => top < view.bottom) ? textInSight(view, block) : null;
    if (!text) {
      change();
      return;
    }
    const [picture, box] = [places[0]!, boxes[0]!];
    const isPictureFirst = isAskedFor && box.bottom > view.top && box.top < text.getBoundingClientRect().top;
    const edge = () =>
      isPictureFirst ? picture.shown.getBoundingClientRect().top : text.getBoundingClientRect().bottom;
    const before = edge();
    change();
    const moved = edge() - before + this.#rest;
    this.host.scrollTop += Math.round(moved);
    this.#rest = moved - Math.round(moved);
  }
}

/**
 * The character with which the first whole line in sight begins. All other text of its paragraph may move: a picture in there
 * makes a line higher. Names of pictures to come are no text, since they go as well.
 */
function textInSight(view: DOMRect, block: Element): Range | null {
  const article = block.closest('article')!;
  const texts = document.createTreeWalker(article, NodeFilter.SHOW_TEXT);
  texts.currentNode = block;
  const text = new Range();
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    if (node.data.trim() === '' || node.parentElement!.matches('button')) continue;
    text.selectNodeContents(node);
    const line = [...text.getClientRects()].find(({ top }) => top >= view.top);
    if (!line) continue;
    if (line.top > view.bottom) return null;
    const [x, y] = [Math.max(line.left, view.left) + 1, (line.top + line.bottom) / 2];
    const first = caretAt(article, { x, y });
    if (first?.node === node) {
      const at = Math.min(first.offset, node.length - 1);
      text.setStart(node, at);
      text.setEnd(node, at + 1);
    }
    return text;
  }
  return null;
}
