/**
 * Parts of rows whose lines are longer than a page gets them. Where they differ, a thread finds out, for one row after the
 * other; the last one is kept, since a reader goes through it step by step.
 */

import type { DiffPart, DiffSought } from '../../bridge/families/diff.ts';
import { changedPlaces } from '../../core/diff/characters.ts';
import { DEFAULT_DIFF_IGNORE } from '../../core/diff/ignore.ts';
import { type LongRow, partOfRow } from '../../core/diff/row-parts.ts';
import { readRuns } from '../../core/diff/runs.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import type { ShownResult } from './rows.ts';
import { LONGEST_TEXT } from './texts.ts';
import type { StartDiff } from './thread.ts';

export class LongRows {
  readonly #startDiff: StartDiff;
  #last: { readonly shown: ShownResult; readonly row: number; readonly read: Promise<LongRow> } | null = null;

  constructor(startDiff: StartDiff) {
    this.#startDiff = startDiff;
  }

  async partOf(shown: ShownResult, row: number, sought: DiffSought): Promise<DiffPart> {
    const last = this.#last;
    if (last?.shown !== shown || last.row !== row) {
      const read = (last?.read.catch(() => {}) ?? Promise.resolve()).then(() => this.#read(shown, row));
      this.#last = { shown, row, read };
    }
    return partOfRow(await this.#last!.read, sought);
  }

  async #read({ result, texts }: ShownResult, row: number): Promise<LongRow> {
    const [aligned] = readRuns(result.runs, row, 1);
    if (!aligned) throw new Error('这一行已不在对比结果里');
    const textOf = async (side: 0 | 1, line: number | null) =>
      line === null ? null : withoutReturns((await texts[side]([line], LONGEST_TEXT))[0]!.text);
    const [a, b] = [await textOf(0, aligned.a), await textOf(1, aligned.b)];
    if (aligned.status !== 'changed' || a === null || b === null) return { a, b, places: [] };
    const job = { mode: 'line', lines: [a, b], ignore: DEFAULT_DIFF_IGNORE } as const;
    const { runs } = await this.#startDiff(job, () => {}).result;
    return { a, b, places: changedPlaces(runs) };
  }

  forget(): void {
    this.#last = null;
  }
}
