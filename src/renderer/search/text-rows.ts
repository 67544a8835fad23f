/** The rows of a text's hits: the number of the line, and as much of its text as shows the match. */

import { excerptOf } from '../../core/search/excerpt.ts';
import { type HitPlace, placeOfHit } from '../../core/search/hits.ts';
import { digitsOf } from '../../core/text/gutter.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import { element } from '../dom/element.ts';
import { appendMarked } from '../text-view/marks.ts';
import type { HitTexts, LineText } from './hit-lines.ts';

const HIT_FETCH_CHUNK = 30;
/** Rounds that follow one another while the list stands still. */
const MOST_ROUNDS = 8;
/** Rows are this near to the viewport when their text is read. */
const FETCH_BAND_PX = 200;
const WAITING = '…';
const HIT_DIGITS = '--hit-digits';
const FEWEST_DIGITS = 4;

export interface TextRows {
  /** The numbers of a file's lines take the same room in all rows. */
  setLineCount(lines: number): void;
  draw(index: number): readonly HTMLElement[];
  /** Reads what the rows near the viewport still lack, and writes it into them. */
  fill(rows: readonly HTMLElement[]): Promise<void>;
}

export function createTextRows(list: HTMLElement, lines: () => Uint32Array, texts: HitTexts): TextRows {
  let isFilling = false;
  let latest: readonly HTMLElement[] = [];
  /** What can't be read now keeps its place without a text, until the list is drawn anew. */
  let asked = new Set<number>();

  function draw(index: number): readonly HTMLElement[] {
    const hit = placeOfHit(lines(), index);
    const body = element('span', { className: 'hit-text' });
    const known = texts.of(hit);
    if (known) drawText(body, known, hit.ordinal - known.first);
    else body.append(WAITING);
    body.classList.toggle('waiting', !known);
    return [element('span', { className: 'hit-line' }, String(hit.line + 1)), body];
  }

  /** A line with several matches has as many rows: each shows its own, the one `at` this place among those that are known. */
  function drawText(body: HTMLElement, { text, matches }: LineText, at: number): void {
    const { from, to } = excerptOf(text, matches[at], columnsOf(list));
    const start = Math.max(0, at - (to - from));
    const near = matches.slice(start, at + (to - from));
    if (from > 0) body.append('…');
    appendMarked(body, withoutReturns(text).slice(from, to), from, near, at - start);
    narrowApostrophes(body);
  }

  /** Rows that wait for their text, as far as they are about to be seen. */
  function waitingRows(): HTMLElement[] {
    const waiting = latest.filter((row) => row.isConnected && row.querySelector('.waiting'));
    if (waiting.length === 0) return [];
    const { top, bottom } = list.getBoundingClientRect();
    return waiting.filter((row) => {
      const box = row.getBoundingClientRect();
      return box.bottom > top - FETCH_BAND_PX && box.top < bottom + FETCH_BAND_PX;
    });
  }

  return {
    setLineCount(count) {
      list.style.setProperty(HIT_DIGITS, String(Math.max(FEWEST_DIGITS, digitsOf(count))));
    },
    draw,
    async fill(rows) {
      latest = rows;
      asked = new Set();
      if (isFilling) return;
      isFilling = true;
      for (let round = 0; round < MOST_ROUNDS; round++) {
        const hitOf = (row: HTMLElement) => placeOfHit(lines(), Number(row.dataset.index));
        const waiting = new Map<number, HitPlace>();
        for (const hit of waitingRows().map(hitOf)) if (!asked.has(hit.line)) waiting.set(hit.line, hit);
        const wanted = [...waiting.values()].slice(0, HIT_FETCH_CHUNK);
        if (wanted.length === 0) break;
        for (const { line } of wanted) asked.add(line);
        await texts.read(wanted);
        for (const row of waitingRows()) {
          if (texts.of(hitOf(row))) row.replaceChildren(...draw(Number(row.dataset.index)));
        }
      }
      isFilling = false;
    },
  };
}

/** How many characters a row has room for beside its number. */
function columnsOf(list: HTMLElement): number {
  characterPx ||= measureCharacter(list);
  const digits = Number(list.style.getPropertyValue(HIT_DIGITS));
  return Math.max(10, (list.clientWidth - SPACE_PX) / characterPx - digits);
}

/** The style sheet's own space in a row, and an ellipsis. */
const SPACE_PX = 38;

/** The list has one font for all its life. */
let characterPx = 0;

function measureCharacter(list: HTMLElement): number {
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = getComputedStyle(list).font;
  return context.measureText('0').width;
}
