/**
 * How words stand on a printed page, and how they are found there. A file cuts its text into pieces, at the end of a line and
 * wherever the font changes, and may name a character by others that look the same. Which pages hold some words and which
 * pieces of a page are to be marked is told by the same expressions.
 */

import { escapeRegExp } from '../text/query.ts';
import { withoutRadicals } from './radicals.ts';

export interface Piece {
  readonly str: string;
  readonly hasEOL: boolean;
}

export interface PrintedText {
  /** In the form in which words are compared. */
  readonly text: string;
  /** Where each piece ends in it. */
  readonly ends: readonly number[];
}

/** What is looked for. */
export interface Words {
  /** The same for all words that count as the same. Empty when there is nothing to look for. */
  readonly text: string;
  /** Each goes on where the one before it ends. A single one for a pasted page is more than the browser takes. */
  readonly patterns: readonly RegExp[];
}

/** The pieces that hold the words, `to` exclusive. */
export interface Place {
  readonly from: number;
  readonly to: number;
}

/** Chinese and Japanese characters with their signs. Letters and digits of full width aren't among them: they make words. */
const UNSPACED = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\u3000-\u303f！-／：-＠［-｀｛-\uffef]`;
const BEGINS_UNSPACED = new RegExp(`^${UNSPACED}`, 'u');
const ENDS_UNSPACED = new RegExp(`${UNSPACED}$`, 'u');
const BESIDE_UNSPACED = new RegExp(String.raw`(?<=${UNSPACED})\s|\s(?=${UNSPACED})`, 'gu');

/**
 * Between two digits of full width: parts them, or nothing at all. Lines that are spread over a width have room there, and
 * Chinese text may end its lines there.
 */
const ROOM = '\t';
/** Where there is more of it, as between two columns, the blank is a piece of its own. */
const BETWEEN_DIGITS = /(?<=[０-９]) (?=[０-９])/g;
const BEGINS_WITH_DIGIT = /^[０-９]/;
const ENDS_WITH_DIGIT_IN_TEXT = new RegExp(`${UNSPACED}[０-９]+$`, 'u');

/**
 * Upper and lower case are the same, and so are letters of all widths, joined ones and their parts, and quotes of all forms.
 * An accent that stands apart stays as it is: normalised, it would hang on a blank. So does a number in a ring or above the
 * line: who looks for the note ① doesn't want every 1.
 */
const compared = (words: string): string =>
  withoutRadicals(words.replace(/\s+/g, ' ').replace(BESIDE_UNSPACED, '').replace(BETWEEN_DIGITS, ROOM))
    .replace(/[‘’‚′]/g, "'")
    .replace(/[“”„″]/g, '"')
    .replace(/[^\p{Sk}\p{No}]+/gu, (signs) => signs.normalize('NFKC'))
    .toLowerCase();

/**
 * All blanks are the same. Beside a Chinese character there is none: the file rarely has one, the renderer makes some of the
 * distance between two letters.
 */
export function printedText(pieces: Iterable<Piece>): PrintedText {
  const ends: number[] = [];
  let text = '';
  /** The words since the last gap, and the gap behind them. */
  let before = '';
  let gap = '';
  for (const { str, hasEOL } of pieces) {
    const words = str.trim();
    if (words === '') gap ||= str && ' ';
    else {
      if (!str.startsWith(words)) gap ||= ' ';
      if (gap && before) text += comparedGap(before, gap, words);
      text += compared(words);
      before = gap ? words : before + words;
      gap = str.endsWith(words) ? '' : ' ';
    }
    if (hasEOL) gap = '\n';
    ends.push(text.length);
  }
  return { text, ends };
}

function comparedGap(before: string, gap: string, after: string): string {
  if (BEGINS_UNSPACED.test(after) || ENDS_UNSPACED.test(before)) return '';
  const isInNumber = gap === '\n' && BEGINS_WITH_DIGIT.test(after) && ENDS_WITH_DIGIT_IN_TEXT.test(before);
  return isInNumber ? ROOM : gap;
}

const HYPHEN = '[-\u00ad\u2010]';
/** What may stand between two characters of a word. A line ends there with a hyphen or without. */
const WITHIN_WORD = `(?:${HYPHEN}?[\n${ROOM}])?`;
/** So few letters or digits often stand by chance at the end of one line and the beginning of the next. */
const SHORT = /^[a-z\d]{1,4}$/;
const WITHIN_SHORT_WORD = `(?:${HYPHEN}\n|${ROOM})?`;
/** Characters in one expression. */
const LONGEST_PATTERN = 100;

export function wordsOf(query: string): Words {
  // Room that was typed is a blank.
  const text = printedText([{ str: query, hasEOL: false }]).text.replaceAll(ROOM, ' ');
  const between = SHORT.test(text) ? WITHIN_SHORT_WORD : WITHIN_WORD;
  const forms = Array.from(text, (char, at) => (at > 0 ? between : '') + formsOf(char));
  const patterns: RegExp[] = [];
  for (let at = 0; at < forms.length; at += LONGEST_PATTERN) {
    patterns.push(new RegExp(forms.slice(at, at + LONGEST_PATTERN).join(''), at > 0 ? 'y' : 'g'));
  }
  return { text, patterns };
}

/** Some typesetting programs print an accent as a sign of its own, mostly before its letter. */
const ACCENTS: Readonly<Record<string, string>> = {
  '\u0300': '`',
  '\u0301': '´',
  '\u0302': 'ˆ',
  '\u0303': '˜',
  '\u0304': '¯',
  '\u0306': '˘',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u030a': '˚',
  '\u030b': '˝',
  '\u030c': 'ˇ',
  '\u0327': '¸',
  '\u0328': '˛',
};
/** Such letters have no dot under an accent. */
const DOTTED: Readonly<Record<string, string>> = { i: '[iı]', j: '[jȷ]' };

function formsOf(char: string): string {
  if (char === ' ') return `[ \n${ROOM}]`;
  const [letter = '', ...marks] = char.normalize('NFD');
  const accents = marks.reverse().map((mark) => ACCENTS[mark]);
  if (accents.length === 0 || accents.includes(undefined)) return escapeRegExp(char);
  const accent = accents.join('');
  const plain = DOTTED[letter] ?? letter;
  return `(?:${char}| ?${accent}${plain}|${plain}${accent})`;
}

/** Where the words stand in a page's text, `end` exclusive. */
function* stretchesOf(text: string, { patterns }: Words): Generator<{ start: number; end: number }> {
  const [first, ...others] = patterns;
  if (!first) return;
  first.lastIndex = 0;
  for (let found = first.exec(text); found; found = first.exec(text)) {
    const start = found.index;
    let end = first.lastIndex;
    const isWhole = others.every((pattern) => {
      pattern.lastIndex = end;
      const goesOn = pattern.test(text);
      end = pattern.lastIndex;
      return goesOn;
    });
    if (isWhole) yield { start, end };
    first.lastIndex = isWhole ? end : start + 1;
  }
}

/** `text` is a page's `PrintedText`. */
export const holds = (text: string, words: Words): boolean => !stretchesOf(text, words).next().done;

/** Words that stand several times in the same pieces have one place there. */
export function placesOf({ text, ends }: PrintedText, words: Words): readonly Place[] {
  const places: Place[] = [];
  let piece = 0;
  for (const { start, end } of stretchesOf(text, words)) {
    while (ends[piece]! <= start) piece++;
    const from = piece;
    while (ends[piece]! < end) piece++;
    const last = places.at(-1);
    if (last?.from !== from || last.to !== piece + 1) places.push({ from, to: piece + 1 });
  }
  return places;
}
