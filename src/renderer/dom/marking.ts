/**
 * The pointer of a person who marks text, from the press in the text to the release. Bars and panels take no part in it:
 * beside the text, the pointer is at the nearest place there.
 */

export interface Position {
  readonly x: number;
  readonly y: number;
}

export interface DomPoint {
  readonly node: Node;
  readonly offset: number;
}

export interface MarkedText {
  /** What scrolls it. */
  readonly host: HTMLElement;
  readonly content: HTMLElement;
  /** The place in the visible text that is nearest to a point of the window. */
  near(at: Position): DomPoint | null;
}

/** The point of what `host` shows that is nearest to one of the window. */
export function within(host: HTMLElement, { x, y }: Position): Position {
  const { left, top } = host.getBoundingClientRect();
  return {
    x: Math.max(left + 1, Math.min(x, left + host.clientWidth - 2)),
    y: Math.max(top + 1, Math.min(y, top + host.clientHeight - 2)),
  };
}

/** Null where no text stands. */
export function caretAt(content: HTMLElement, { x, y }: Position): DomPoint | null {
  const caret = document.caretPositionFromPoint(x, y);
  return caret && content.contains(caret.offsetNode)
    ? { node: caret.offsetNode, offset: caret.offset }
    : null;
}

export class MarkingPointer {
  readonly #text: MarkedText;
  #isPressed = false;
  #at: Position | null = null;
  #frame = 0;
  /** What has to wait until the pointer is let go. */
  #later: (() => void)[] = [];

  constructor(text: MarkedText, signal?: AbortSignal) {
    this.#text = text;
    const how = signal && { signal };
    text.host.addEventListener('pointerdown', (press) => this.#press(press), how);
    document.addEventListener('pointermove', (move) => this.#follow(move), { ...how, capture: true });
    // Where the system takes the pointer over, for a menu or another window, the release sends nothing.
    for (const type of ['pointerup', 'pointercancel', 'contextmenu']) {
      document.addEventListener(type, () => this.#release(), { ...how, capture: true });
    }
    addEventListener('blur', () => this.#release(), how);
  }

  get isPressed(): boolean {
    return this.#isPressed;
  }

  /** At once while nobody marks text, else once the pointer is let go and its click has been answered. */
  whenLetGo(act: () => void): void {
    if (this.#isPressed) this.#later.push(act);
    else act();
  }

  /** Null while nobody marks text, and until the pressed pointer moves. */
  get at(): Position | null {
    return this.#at;
  }

  #press({ button, pointerType, target }: PointerEvent): void {
    this.#release();
    this.#isPressed =
      button === 0 && pointerType !== 'touch' && this.#text.content.contains(target as Node | null);
  }

  #follow({ buttons, clientX: x, clientY: y }: PointerEvent): void {
    if (!this.#isPressed) return;
    if ((buttons & 1) === 0) {
      this.#release();
      return;
    }
    this.#at = { x, y };
    this.#frame ||= requestAnimationFrame(() => this.#holdToText());
  }

  #release(): void {
    if (!this.#isPressed) return;
    this.#extend();
    this.#isPressed = false;
    this.#at = null;
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    setTimeout(() => {
      for (const act of this.#later.splice(0)) this.whenLetGo(act);
    });
  }

  /** The browser extends the selection to whatever is under the pointer, also before each frame in which it scrolls. */
  #holdToText(): void {
    this.#frame = this.#extend() ? requestAnimationFrame(() => this.#holdToText()) : 0;
  }

  /** False while the pointer is over the text, where the browser does it. */
  #extend(): boolean {
    if (!this.#at || !this.#isBeside(this.#at)) return false;
    const selection = document.getSelection();
    // Cells of a table are no text to be marked: what is selected then was begun elsewhere.
    if (!selection || !this.#text.content.contains(selection.anchorNode)) return true;
    const place = this.#text.near(this.#at);
    const isThere = selection.focusNode === place?.node && selection.focusOffset === place.offset;
    if (place && !isThere) selection.extend(place.node, place.offset);
    return true;
  }

  #isBeside({ x, y }: Position): boolean {
    const { host } = this.#text;
    const { left, top } = host.getBoundingClientRect();
    return x < left || x >= left + host.clientWidth || y < top || y >= top + host.clientHeight;
  }
}
