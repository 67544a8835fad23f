/**
 * Paragraphs of a text to be read aloud, and the sentences in them. Lines are joined by one blank each, and every
 * character of a paragraph still knows its line and column. Sentences are those that the fog clears.
 */

import type { CharRange } from '../fog/ranges.ts';
import { expandToUnits, GRAIN } from '../fog/units.ts';
import { piecesOf } from './pieces.ts';
import type { SpeechUnit } from './source.ts';
import { cleanLineForSpeech } from './speakable.ts';

export interface SpeechBlock {
  readonly text: string;
  /** The lines it is made of, by where they begin in `text`. One blank stands between them. */
  readonly lines: readonly { readonly line: number; readonly at: number }[];
}

/** Lines count from 0, columns are UTF-16 units of the line. */
export interface TextSpeechUnit extends SpeechUnit {
  readonly startLine: number;
  readonly startCol: number;
  readonly endLine: number;
  /** The last character's place in its line, in UTF-16 units. */
  readonly endCol: number;
}

/**
 * Only a blank line ends a paragraph, and a novel or a log may have none. One that has grown so long ends with the next
 * line that ends a sentence, and at twice the size with any.
 */
const LONG_BLOCK = { lines: 200, chars: 20_000 } as const;

/** The end of a sentence, with the quotes and brackets that close behind it. */
const SENTENCE_END = /[。！？；…!?;.][”’」』）)"'\s]*$/;

export class BlockBuilder {
  private texts: string[] = [];
  private lines: { line: number; at: number }[] = [];
  private length = 0;

  /** The paragraph that this line has ended. */
  addLine(raw: unknown, line: number): SpeechBlock | null {
    const text = cleanLineForSpeech(raw);
    if (text.trim() === '') return this.finish();
    this.lines.push({ line, at: this.length });
    this.texts.push(text);
    this.length += text.length + 1;
    return this.isFull(text) ? this.finish() : null;
  }

  /** The paragraph still open. */
  finish(): SpeechBlock | null {
    if (this.lines.length === 0) return null;
    const block = { text: this.texts.join(' '), lines: this.lines };
    this.texts = [];
    this.lines = [];
    this.length = 0;
    return block;
  }

  private isFull(lastLine: string): boolean {
    const size = Math.max(this.lines.length / LONG_BLOCK.lines, this.length / LONG_BLOCK.chars);
    return size >= 2 || (size >= 1 && SENTENCE_END.test(lastLine.slice(-100)));
  }
}

/**
 * The sentences of a paragraph, cut one by one: a line of many megabytes is spoken as soon as any other. `begin` is where in
 * its text they begin, also within a sentence.
 */
export function* unitsOfBlock(
  { text, lines }: SpeechBlock,
  begin = 0,
): Generator<Omit<TextSpeechUnit, 'index'>> {
  /** Places are asked for nearly in order, so each search goes on where the last one ended. */
  let near = 0;
  const lineAt = (at: number) => {
    while (near > 0 && lines[near]!.at > at) near--;
    while (near + 1 < lines.length && lines[near + 1]!.at <= at) near++;
    return lines[near]!;
  };
  const isJoint = (at: number) => lineAt(at + 1).at === at + 1;
  const placeOf = (at: number) => {
    const { line, at: lineStart } = lineAt(at);
    return { line, col: at - lineStart };
  };
  for (let from = begin; from < text.length; ) {
    const [[, to]] = expandToUnits(text, GRAIN.SENTENCE, from, from + 1) as [CharRange];
    for (const [start, end] of piecesOf(text, from, to, isJoint)) {
      const spoken = text.slice(start, end).trim();
      if (spoken === '') continue;
      // Blanks at the end of the line before are no part of it.
      const ofWords = lineAt(start + text.slice(start, end).search(/\S/));
      const first = placeOf(Math.max(start, ofWords.at));
      const last = placeOf(isJoint(end - 1) ? end - 2 : end - 1);
      yield {
        text: spoken,
        startLine: first.line,
        startCol: first.col,
        endLine: last.line,
        endCol: last.col,
      };
    }
    from = to;
  }
}
