/**
 * Keeps the text of the field where it is when it is set otherwise: in another size, between other margins, in a window of
 * another width. Its upper row stays the upper row, and a caret that was in sight stays so.
 */

export interface Sight {
  /** The field may have been set otherwise. */
  follow(): void;
  /** The field gets another text. */
  forget(): void;
}

/** What is at hand of the field. */
interface Field {
  readonly input: HTMLTextAreaElement;
  /** In px, of a text in the field's own type and width. */
  readonly heightOf: (text: string) => number;
  readonly scrollTo: (top: number) => void;
}

/** The ends of what is in sight, as places in the text. */
interface Seen {
  readonly first: number;
  readonly last: number;
  /** How the text was set. */
  readonly set: string;
}

/** What can't be broken between two lines. */
const UNBROKEN = /^[^\s\u2e80-\uffef]+|^\S|^/;

export function createSight({ input, heightOf, scrollTo }: Field): Sight {
  let seen: Seen | null = null;
  /** Where the text was put here: no movement to go by. */
  let putTo: number | null = null;

  function howSet(): string {
    const { fontSize, lineHeight, paddingLeft } = getComputedStyle(input);
    return [input.clientWidth, fontSize, lineHeight, paddingLeft].join(' ');
  }

  /** The text at the beginning of the row so far below the upper edge; null while something covers the field. */
  function placeAt(below: number): number | null {
    const { left, top } = input.getBoundingClientRect();
    const x = left + Number.parseFloat(getComputedStyle(input).paddingLeft) + 1;
    const found = document.caretPositionFromPoint(x, top + below);
    return found?.offsetNode === input ? found.offset : null;
  }

  function look(): void {
    if (input.scrollTop === putTo) return;
    putTo = null;
    const set = howSet();
    // Set otherwise already, it has only been moved by that.
    if (seen && seen.set !== set) return;
    const [first, last] = [placeAt(1), placeAt(input.clientHeight - 1)];
    seen = first === null || last === null ? null : { first, last, set };
  }

  function rowAt(place: number): { top: number; bottom: number } {
    const { value } = input;
    const [word] = UNBROKEN.exec(value.slice(place, place + 50))!;
    const bottom = heightOf(value.slice(0, place) + word);
    return { top: bottom - Number.parseFloat(getComputedStyle(input).lineHeight), bottom };
  }

  input.addEventListener('scroll', look, { passive: true });

  return {
    follow() {
      const set = howSet();
      if (!seen || seen.set === set) return;
      const { selectionEnd: caret, clientHeight } = input;
      let { top } = rowAt(seen.first);
      if (caret >= seen.first && caret <= seen.last) {
        top = Math.max(top, rowAt(caret).bottom - clientHeight);
      }
      scrollTo(top);
      putTo = input.scrollTop;
      seen = { ...seen, set };
    },
    forget() {
      seen = null;
      putTo = null;
    },
  };
}
