/**
 * Parts of rows whose lines are longer than a page gets them. Where they differ, a thread finds out, for one row after the
 * other; the last one is kept, since a reader goes through it step by step.
 */

import type { DiffPart, DiffSought } from '../../bridge/families/diff.ts';
import { mayFail } from '../../core/app/faults.ts';
import { changedPlaces } from '../../core/diff/characters.ts';
import { DEFAULT_DIFF_IGNORE } from '../../core/diff/ignore.ts';
import { type LongRow, partOfRow } from '../../core/diff/row-parts.ts';
import { readRuns } from '../../core/diff/runs.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import type { ShownResult } from './rows.ts';
import { LONGEST_TEXT } from './texts.ts';
import type { StartDiff } from './thread.ts';

/** Most lines have changed before; the first change of the others takes longer. */
const FIRST_CHARS = 200_000;

export class LongRows {
  readonly #startDiff: StartDiff;
  /** One row is read after the other: from each the way to the next is short, while two at once begin from afar each time. */
  #reading: Promise<unknown> = Promise.resolve();
  #last: { readonly shown: ShownResult; readonly row: number; readonly read: Promise<LongRow> } | null = null;

  constructor(startDiff: StartDiff) {
    this.#startDiff = startDiff;
  }

  async partOf(shown: ShownResult, row: number, sought: DiffSought): Promise<DiffPart> {
    if ('change' in sought && sought.change === 'first') {
      const near = await this.#linesOf(shown, row, FIRST_CHARS);
      const isNear = !(near.a?.startsWith(near.b ?? '') || near.b?.startsWith(near.a ?? ''));
      return partOfRow({ ...(isNear ? near : await this.#linesOf(shown, row)), places: [] }, sought);
    }
    const last = this.#last;
    if (last?.shown !== shown || last.row !== row) {
      this.#last = { shown, row, read: this.#read(shown, row) };
    }
    return partOfRow(await this.#last!.read, sought);
  }

  #linesOf(shown: ShownResult, row: number, most = LONGEST_TEXT) {
    const reading = this.#reading.then(() => linesOf(shown, row, most));
    this.#reading = reading.catch(mayFail);
    return reading;
  }

  async #read(shown: ShownResult, row: number): Promise<LongRow> {
    const { a, b, isChanged } = await this.#linesOf(shown, row);
    if (!isChanged || a === null || b === null) return { a, b, places: [] };
    const job = { mode: 'line', lines: [a, b], ignore: DEFAULT_DIFF_IGNORE } as const;
    const { runs } = await this.#startDiff(job, () => {}).result;
    return { a, b, places: changedPlaces(runs) };
  }

  forget(): void {
    this.#last = null;
  }
}

async function linesOf({ result, texts }: ShownResult, row: number, most: number) {
  const [aligned] = readRuns(result.runs, row, 1);
  if (!aligned) throw new Error('这一行已不在对比结果里');
  const textOf = async (side: 0 | 1, line: number | null) =>
    line === null ? null : withoutReturns((await texts[side]([line], most))[0]!.text);
  const [a, b] = [await textOf(0, aligned.a), await textOf(1, aligned.b)];
  return { a, b, isChanged: aligned.status === 'changed' };
}
