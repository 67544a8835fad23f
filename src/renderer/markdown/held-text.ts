/**
 * Holds the text that is read while pictures of a document take their places. What the browser holds by itself may be the
 * very picture that goes, or stand beside it.
 */

/** Where the document shows a picture. */
export interface PicturePlace {
  /** Another element after the change. */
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
    const text = boxes.some(({ top }) => top < view.bottom) ? textInSight(view, block, boxes) : null;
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

/** The first text of which a whole line is in sight, beside none of the pictures. */
function textInSight(view: DOMRect, block: Element, pictures: readonly DOMRect[]): Range | null {
  const texts = document.createTreeWalker(block.closest('article')!, NodeFilter.SHOW_TEXT);
  texts.currentNode = block;
  const text = new Range();
  while (texts.nextNode()) {
    text.selectNodeContents(texts.currentNode);
    for (const line of text.getClientRects()) {
      if (line.top > view.bottom) return null;
      const isBeside = pictures.some(({ top, bottom }) => top < line.bottom && bottom > line.top);
      if (line.top >= view.top && !isBeside) return text;
    }
  }
  return null;
}
