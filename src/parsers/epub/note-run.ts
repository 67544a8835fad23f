/**
 * The text of a footnote while it is read, behind the number that it has among the chapter's notes. Most notes begin with a
 * number of their own, which leads back to the text. Both stay in the text, and the one that the reference has is shown.
 */

import type { Note } from './notes.ts';
import { type SetText, TextRun } from './text-run.ts';

/** A number or a sign, also in brackets, and whatever of it has come so far. */
const OWN_NUMBER =
  /^[\s[(（［〔【]*(?:(?:\d{1,4}|[*＊†‡§]{1,4}|[\])）］〕】.．、:：])[\s\])）］〕】.．、:：]*)?$/;
const AFTER_NUMBER = /^[\s\])）］〕】.．、:：]*/;

export class NoteRun extends TextRun {
  /** What may be the note's own number; null once other text has come. */
  #number: string | null = '';
  #leadsBack = false;
  readonly #isNumbered: boolean;
  /** Its number among the notes. */
  readonly mark: string;

  constructor({ number, isNumbered }: Note) {
    super();
    this.#isNumbered = isNumbered;
    this.mark = `[${number}]`;
    super.add(this.mark);
  }

  /** Pieces of a note stand apart, whatever elements they come from. */
  override add(text: string): void {
    if (this.#number !== null) {
      this.#number += ` ${text}`;
      if (!OWN_NUMBER.test(this.#number)) {
        this.#number = null;
        if (this.#leadsBack) {
          this.#hideNumber(text);
          return;
        }
      }
    }
    super.add(` ${text}`);
  }

  /** Hides the note's own number, given the text that shows where it ends. */
  #hideNumber(text: string): void {
    if (!this.#isNumbered) this.addSpan({ start: 0, end: this.mark.length, kind: 'hidden' });
    const [rest = ''] = AFTER_NUMBER.exec(text) ?? [];
    super.add(` ${rest}`);
    if (this.#isNumbered) this.addSpan({ start: this.mark.length, end: this.length, kind: 'hidden' });
    super.add(text.slice(rest.length));
  }

  override endLine(lines?: number): void {
    if (this.#number === null) super.endLine(lines);
  }

  /** The end of a link with text. */
  endLink(): void {
    this.#leadsBack ||= /\S/.test(this.#number ?? '');
  }

  override finish(): SetText {
    this.#number = null;
    return super.finish();
  }
}
