/** A field of a Word document while it is read: first its code, in pieces and with other fields in it, then what it shows. */

import type { TextSpan } from '../../core/book/document.ts';
import { isEquation } from './equation-field.ts';

type Level = TextSpan['kind'] | undefined;

const HEIGHTS: readonly Level[] = ['sub', undefined, 'sup'];

/** What stands between the signs of a code. */
const DRAWN = /(?:[^(),;]|\([^(),;]*\))+/g;

/** The name of a field stands among the first characters. */
const LONGEST_NAME = 20;

export class OpenField {
  readonly #code: string[] = [];
  #name = '';
  /** How high the code begins. */
  #level: Level;
  #isCodeRead = false;
  readonly #around: OpenField | null;

  constructor(
    /** How many texts were seen before what it shows. */
    public seen: number,
    around: OpenField | undefined,
  ) {
    this.#around = around?.target ?? null;
  }

  get code(): string {
    return this.#code.join('');
  }

  /** The field to whose code a text belongs that stands here. */
  get target(): OpenField | null {
    return this.#isCodeRead ? this.#around : this;
  }

  get isEquation(): boolean {
    return isEquation(this.#name);
  }

  endCode(): void {
    this.#isCodeRead = true;
  }

  /** What is raised or lowered within an equation is so in what it draws, as if its code said it. */
  addCode(text: string, level: Level): void {
    if (this.#code.length === 0) this.#level = level;
    const by = HEIGHTS.indexOf(level) - HEIGHTS.indexOf(this.#level);
    const isMoved = by !== 0 && !text.includes('\\');
    const moved = (piece: string) => (piece.trim() ? `\\s\\${by > 0 ? 'up' : 'do'}(${piece})` : piece);
    this.#add(isMoved ? text.replace(DRAWN, moved) : text);
  }

  /** For a text or another field that stands in the formula. Nothing else shows it. */
  addSeen(code: string, seen: number): void {
    this.#add(code);
    this.seen = seen;
  }

  #add(code: string): void {
    this.#code.push(code);
    if (this.#name.length < LONGEST_NAME) this.#name += code.slice(0, LONGEST_NAME);
  }
}
