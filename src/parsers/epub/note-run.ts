/**
 * The text of a footnote while it is read, behind the number that it has among the chapter's notes. Most notes begin with a
 * number of their own, which leads back to the text: it would stand there twice.
 */

import { type SetText, TextRun } from './text-run.ts';

/** A number or a sign, also in brackets, and whatever of it has come so far. */
const OWN_NUMBER = /^[\s[(（［〔【]*(?:\d{1,4}|[*＊†‡§]{1,4})?[\s\])）］〕】.．、:：]*$/;
const AFTER_NUMBER = /^[\s\])）］〕】.．、:：]+/;

export class NoteRun extends TextRun {
  /** Text that may be the note's own number; null once other text has come. */
  #number: string | null = '';
  #leadsBack = false;

  constructor(readonly mark: string) {
    super();
    super.add(mark);
  }

  /** Pieces of a note stand apart, whatever elements they come from. */
  override add(text: string): void {
    if (this.#number === null) {
      super.add(` ${text}`);
    } else if (OWN_NUMBER.test(`${this.#number} ${text}`)) {
      this.#number += ` ${text}`;
    } else {
      const number = this.#leadsBack ? '' : this.#number;
      const rest = this.#leadsBack ? text.replace(AFTER_NUMBER, '') : text;
      this.#number = null;
      super.add(`${number} ${rest}`);
    }
  }

  override endLine(lines?: number): void {
    if (this.#number === null) super.endLine(lines);
  }

  /** The end of a link with text. */
  endLink(): void {
    this.#leadsBack ||= /\S/.test(this.#number ?? '');
  }

  override finish(): SetText {
    if (this.#number) super.add(this.#number);
    this.#number = null;
    return super.finish();
  }
}
