/**
 * The pointer of a person who marks text, from the press in the text to the release. Bars and panels take no part in it:
 * beside the text, the pointer is at the nearest place there.
 */

import type { TextSurface } from './seams.ts';
import { domPointOf, pointNear, type TextPoint } from './text-points.ts';

type Position = Pick<PointerEvent, 'clientX' | 'clientY'>;

export class MarkingPointer {
  readonly #view: TextSurface;
  #isPressed = false;
  /** Null until the pressed pointer moves. */
  #at: Position | null = null;
  #frame = 0;

  constructor(view: TextSurface, signal: AbortSignal) {
    this.#view = view;
    view.host.addEventListener('pointerdown', (press) => this.#press(press), { signal });
    for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const) {
      document.addEventListener(type, (event) => this.#follow(event), { signal, capture: true });
    }
  }

  /** Where the marked text ends by now; null while nobody marks any. */
  get place(): TextPoint | null {
    return this.#at && pointNear(this.#view.list.win, this.#at.clientX, this.#at.clientY);
  }

  #press({ button, pointerType, target }: PointerEvent): void {
    this.#isPressed =
      button === 0 && pointerType !== 'touch' && this.#view.list.win.contains(target as Node | null);
  }

  #follow(event: PointerEvent): void {
    if (!this.#isPressed) return;
    if (event.type === 'pointermove') {
      this.#at = event;
      this.#frame ||= requestAnimationFrame(() => this.#holdToText());
      return;
    }
    this.#extend();
    this.#isPressed = false;
    this.#at = null;
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
  }

  /** The browser extends the selection to whatever is under the pointer, also before each frame in which it scrolls. */
  #holdToText(): void {
    this.#extend();
    this.#frame = this.#isBeside() ? requestAnimationFrame(() => this.#holdToText()) : 0;
  }

  #extend(): void {
    const selection = document.getSelection();
    const place = this.#isBeside() ? this.place : null;
    if (!place || !selection?.anchorNode) return;
    const { node, offset } = domPointOf(this.#view.list.win, place);
    if (selection.focusNode !== node || selection.focusOffset !== offset) selection.extend(node, offset);
  }

  #isBeside(): boolean {
    if (!this.#at) return false;
    const { clientX: x, clientY: y } = this.#at;
    const { left, top } = this.#view.host.getBoundingClientRect();
    const { clientWidth, clientHeight } = this.#view.host;
    return x < left || x >= left + clientWidth || y < top || y >= top + clientHeight;
  }
}
