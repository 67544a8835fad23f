/**
 * The order in which a reader wants the pictures of a document: from the top of the view on, and then back from it. What he
 * reads is held while pictures come, so it changes only when he moves.
 */

export class ReaderFirst<Picture> {
  /** The first place that isn't above the view. */
  #first = 0;

  /** `places`: in the order of the document, each with the element that stands there now. */
  constructor(
    private readonly host: HTMLElement,
    private readonly places: readonly { readonly shown: HTMLElement; readonly picture: Picture }[],
    closed: AbortSignal,
  ) {
    const follow = () => {
      this.#first = this.#findFirst();
    };
    follow();
    host.addEventListener('scroll', follow, { passive: true, signal: closed });
  }

  /** Takes the next picture out of those that wait. */
  take(waiting: Set<Picture>): Picture | undefined {
    const isWaiting = ({ picture }: { readonly picture: Picture }) => waiting.has(picture);
    const behind = this.places.slice(this.#first).find(isWaiting);
    const next = behind ?? this.places.slice(0, this.#first).findLast(isWaiting);
    if (next) waiting.delete(next.picture);
    return next?.picture;
  }

  #findFirst(): number {
    const { top } = this.host.getBoundingClientRect();
    let [low, high] = [0, this.places.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.places[middle]!.shown.getBoundingClientRect().bottom <= top) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}
