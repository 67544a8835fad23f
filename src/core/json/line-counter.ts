/**
 * Counts the lines that a JSON text comes to when it is formatted, without parsing it: a text with too many is known long
 * before its end. It takes standard JSON for granted. What a text really is, the parser says.
 */

import { MAX_EXPAND_DEPTH } from './json-limits.ts';

const QUOTE = 34;
const COMMA = 44;
const BACKSLASH = 92;
const SPACE = 32;

export class LineCounter {
  /** The lines that the text added so far comes to. */
  lines = 0;
  /** Containers that are open. */
  #depth = 0;
  #isInString = false;
  #isEscaped = false;
  /** A container has just begun, and nobody knows whether anything is in it. */
  #isFresh = false;

  /** The value has begun, and is not yet at its end. */
  get isOpen(): boolean {
    return this.#depth > 0;
  }

  /** The next characters of the text: those of `text` between two places. */
  add(text: string, from = 0, to = text.length): void {
    for (let at = from; at < to; at++) {
      const code = text.charCodeAt(at);
      if (this.#isInString) this.#passInString(code);
      else if (code > SPACE) this.#pass(code);
    }
  }

  #passInString(code: number): void {
    if (this.#isEscaped) this.#isEscaped = false;
    else if (code === BACKSLASH) this.#isEscaped = true;
    else if (code === QUOTE) this.#isInString = false;
  }

  #pass(code: number): void {
    // "[" and "{", "]" and "}" differ in one bit.
    const bracket = code & ~SPACE;
    const closes = bracket === 93;
    if (this.lines === 0) this.lines = 1;
    // Its first value and its end.
    else if (this.#isFresh && !closes) this.#count(2);
    this.#isFresh = false;
    if (code === QUOTE) this.#isInString = true;
    else if (code === COMMA) this.#count(1);
    else if (closes) this.#depth--;
    else if (bracket === 91) {
      this.#depth++;
      this.#isFresh = true;
    }
  }

  /** What lies deeper is one line with its container. */
  #count(lines: number): void {
    if (this.#depth <= MAX_EXPAND_DEPTH) this.lines += lines;
  }
}
