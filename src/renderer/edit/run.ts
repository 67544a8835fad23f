/** One run of editing: what is known of the file from the first key to the last, and how far the run is. */

import type { InPlaceSaveResult } from '../../bridge/families/edit.ts';
import { messageOf } from '../../core/app/faults.ts';
import { haveSameLines } from '../../core/app/file-version.ts';
import type { TextFile } from '../shell/open-file.ts';
import type { Facts, Lines } from './lines.ts';

export type SaveOutcome =
  | InPlaceSaveResult
  | { readonly ok: false; readonly code: string; readonly error: string; readonly saved?: undefined };

export type SaveFault = Extract<SaveOutcome, { ok: false }>;

/**
 * "opening": the first lines are on their way. "moving": others are, and nobody types meanwhile. "saving": typing goes on.
 * "leaving": the edits are saved, or given up.
 */
type Phase = 'opening' | 'editing' | 'moving' | 'saving' | 'leaving' | 'over';

export class EditRun {
  phase: Phase = 'opening';
  /** Null until the first lines are there. */
  facts: Facts | null = null;
  /** The file is no longer the one whose lines are edited: a save would be refused. */
  isStale = false;
  /** There is no file any more, so nothing of the text is saved. */
  isGone = false;
  savedOnce = false;
  /** The person has left already, and only the save is waited for. */
  leavesOnceSaved = false;
  lastError: SaveFault | null = null;
  readonly file: TextFile;
  readonly #lines: Lines;

  constructor(file: TextFile, lines: Lines) {
    this.file = file;
    this.#lines = lines;
  }

  get isLoading(): boolean {
    return this.phase === 'opening' || this.phase === 'moving';
  }

  get isSaving(): boolean {
    return this.phase === 'saving';
  }

  get isLeaving(): boolean {
    return this.phase === 'leaving';
  }

  /** Never fails. What comes from another file than the lines before makes the run stale. */
  async read(ask: (lines: Lines) => ReturnType<Lines['after']>): ReturnType<Lines['after']> {
    try {
      const answer = await ask(this.#lines);
      const isAnother = answer.ok
        ? this.facts !== null && !haveSameLines(answer.stamp, this.facts.stamp)
        : answer.code === 'stamp-mismatch';
      if (!isAnother) return answer;
      this.isStale = true;
      return failure('stamp-mismatch', '文件已被其他程序修改，不能载入其余内容');
    } catch (error) {
      return failure('internal', messageOf(error));
    }
  }

  /** After the end of the file may have changed. */
  async readFacts(): Promise<void> {
    const answer = await this.read((lines) => lines.after(this.facts!.totalLines));
    if (answer.ok && (this.phase === 'editing' || this.phase === 'moving')) this.facts = answer;
  }
}

export function failure<Code extends string>(code: Code, error: string) {
  return { ok: false, code, error } as const;
}
