/**
 * The beginnings of lines as text, for finding out which changed lines belong together; "" once too much was read: such lines
 * are paired by their places.
 */

import { decode } from '../../../bigfile/decoder.ts';
import type { HashedLines, Stretch } from '../../../bigfile/line-hashes.ts';
import { readAt } from '../../../bigfile/reads.ts';
import { MAX_PAIR_CHARS } from '../../../core/diff/pairing.ts';

interface TextSource {
  readonly stretch: Stretch;
  readonly lines: HashedLines;
}

/** No character takes more than four bytes. */
const MOST_LINE_BYTES = 4 * MAX_PAIR_CHARS;
/** Lines that follow each other closely are read together. */
const READ_AHEAD_BYTES = 64 * 1024;

export class LineTexts {
  readonly #stretch: Stretch;
  readonly #lines: HashedLines;
  readonly #all: { left: number };
  #bytes = Buffer.alloc(0);
  /** The file offset of the first of them. */
  #from = 0;

  /** `all`: characters that all sides together may still read. */
  constructor({ stretch, lines }: TextSource, all: { left: number }) {
    this.#stretch = stretch;
    this.#lines = lines;
    this.#all = all;
  }

  read(line: number): string {
    const start = this.#lines.startOf(line);
    const end = Math.min(this.#lines.startOf(line + 1), start + MOST_LINE_BYTES);
    this.#all.left -= end - start;
    if (this.#all.left < 0) return '';
    const heldTo = this.#from + this.#bytes.length;
    if (start < this.#from || end > heldTo) {
      const { fd, to } = this.#stretch;
      const isNear = start >= this.#from && start <= heldTo + READ_AHEAD_BYTES;
      const length = Math.min(to - start, Math.max(end - start, isNear ? READ_AHEAD_BYTES : 0));
      this.#bytes = Buffer.allocUnsafe(length);
      this.#from = start;
      readAt(fd, this.#bytes, 0, length, start);
    }
    const bytes = this.#bytes.subarray(start - this.#from, end - this.#from);
    return decode(bytes, this.#stretch.encoding).replace(/\n$/, '');
  }
}
