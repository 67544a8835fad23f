/**
 * A pass over a whole file: its slices come out in file order, however many are worked on at once. Leaving the loop
 * over them ends the pass.
 */

import { closeSync, fstatSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { mayFail } from '../../core/app/faults.ts';
import type { ScanPoint } from '../byte-scanner.ts';
import { isAsRead, type ReadVersion, readVersionOf, settledFate } from '../file-version.ts';
import type { LentFile } from '../line-index.ts';
import { LineTooLongError } from '../line-pieces.ts';
import { openToRead } from '../opened-file.ts';
import type { FileSource } from '../reads.ts';
import { prepareWork } from './prepare.ts';
import { HEARTBEAT_LENGTH } from './slices.ts';
import { type FoundBy, type Slice, type SliceResult, sizeOf, type Task, type TaskKind } from './tasks.ts';

/** Bytes of a pass's first slices: worked on in this thread, one keeps its event loop for some milliseconds. */
const SCAN_SLICE_BYTES = 4 * 1024 * 1024;

/** A slice that finds more is followed by smaller ones: results wait in memory for their turn. */
const MAX_HELD_BYTES = 4 * 1024 * 1024;

/** Where slices are worked on. */
export interface ScanRunner {
  /** How many slices are worth having under way or waiting at once. */
  readonly ahead: number;
  /** Slices grow up to this size as a pass goes on. */
  readonly largestSlice: number;
  begin<Kind extends TaskKind>(task: Task<Kind>, shouldAbort: () => boolean): ScanJob<Kind>;
}

export interface ScanJob<Kind extends TaskKind> {
  /** Null for a slice in which no line begins. */
  run(source: FileSource, slice: Slice): Promise<SliceResult<FoundBy<Kind>> | null>;
  /** No result is wanted any more. */
  end(): void;
}

export interface PassOptions {
  /** Lends the open file that is read, as far as it is known. Without it the file at the path is read to its end. */
  readonly source?: () => LentFile;
  /** Worker threads, where a person's own expression may never come to an end; otherwise this very thread. */
  readonly runner?: ScanRunner;
  /** The size of all slices. */
  readonly sliceBytes?: number;
  readonly fromByte?: number;
  readonly fromLine?: number;
  /** Asked before each slice; true ends the pass with a `ScanAborted`. */
  readonly shouldAbort?: () => boolean;
  /** The task needs line numbers. They are only known once all slices before are counted: one follows the other. */
  readonly inOrder?: boolean;
}

export class ScanAborted extends Error {}

export interface PassSlice<Found> {
  readonly found: Found;
  /** The number of the slice's first line. */
  readonly line: number;
  /** Where the next slice begins. */
  readonly end: ScanPoint;
}

/**
 * A pause that ends on a later turn of the event loop, after the input that already waits: a cancel request among it.
 */
export function yieldToLoop(): Promise<void> {
  return nextTurn();
}

const inThisThread: ScanRunner = {
  ahead: 1,
  largestSlice: SCAN_SLICE_BYTES,
  begin(task) {
    const work = prepareWork(task, new Int32Array(HEARTBEAT_LENGTH));
    return {
      run: async (source, slice) => work(source, slice),
      end() {},
    };
  },
};

export class Pass<Kind extends TaskKind> {
  /**
   * The file's size when the pass began: what is appended later isn't read. The last slice ends there, unless the
   * file became shorter meanwhile.
   */
  readonly size: number;
  /** Enough rows or samples are collected: the slices to come only count. */
  countOnly = false;
  /** The first line that was passed over because no text can hold it. */
  tooLong: LineTooLongError | null = null;

  readonly #file: LentFile;
  readonly #before: ReadVersion;
  readonly #task: Task<Kind>;
  readonly #options: PassOptions;

  /** Opens the file; looping over the slices closes it. */
  constructor(path: string, task: Task<Kind>, options: PassOptions) {
    this.#file = (options.source ?? (() => openFile(path)))();
    this.size = this.#file.size;
    this.#before = readVersionOf(this.#file.fd, this.size);
    this.#task = task;
    this.#options = options;
  }

  /** Whether what was read may be a mixture of old and new bytes. To be asked before the pass ends. */
  async wasWrittenOver(): Promise<boolean> {
    return !isAsRead(await settledFate(this.#file.fd, this.#before));
  }

  async *slices(): AsyncGenerator<PassSlice<FoundBy<Kind>>, void, void> {
    const { size } = this;
    const { runner = inThisThread, fromByte = 0, inOrder = false } = this.#options;
    const shouldAbort = this.#options.shouldAbort ?? (() => false);
    const job = runner.begin(this.#task, shouldAbort);
    const pending: ReturnType<typeof job.run>[] = [];
    let from = fromByte;
    let line = this.#options.fromLine ?? 0;
    /** A search may be over after its first slice: more and larger ones are begun as it goes on. */
    let ahead = 1;
    let sliceBytes = this.#options.sliceBytes ?? SCAN_SLICE_BYTES;

    const runNext = () => {
      const to = Math.min(size, from + sliceBytes);
      const place = { from, to, exact: inOrder || from === fromByte, line: inOrder ? line : 0 };
      const result = job.run({ fd: this.#file.fd, size }, { ...place, countOnly: this.countOnly });
      // Awaited in file order, below. Until then its failure must not count as one that nobody handles.
      result.catch(mayFail);
      pending.push(result);
      from = to;
    };

    try {
      while (from < size || pending.length > 0) {
        if (shouldAbort()) throw new ScanAborted();
        while (from < size && pending.length < ahead) runNext();
        const result = await pending.shift()!;
        ahead = inOrder ? 1 : Math.min(ahead * 2, runner.ahead);
        if (!this.#options.sliceBytes) sliceBytes = nextSliceBytes(sliceBytes, result?.found, runner);
        if (!result) continue;

        if (result.tooLong >= 0) this.tooLong ??= new LineTooLongError(line + result.tooLong);
        const first = line;
        line += result.lines;
        if (inOrder) from = result.next;
        yield { found: result.found, line: first, end: { byte: result.next, line } };
        // The next result may be there already: other requests get their turn between the two.
        await yieldToLoop();
        if (result.shortened) return;
      }
    } finally {
      job.end();
      // No thread may still read when the descriptor's number is given to another file.
      if (pending.length === 0) this.#file.giveBack();
      else void Promise.allSettled(pending).then(() => this.#file.giveBack());
    }
  }
}

function openFile(path: string): LentFile {
  const fd = openToRead(path);
  return { fd, size: fstatSync(fd).size, giveBack: () => closeSync(fd) };
}

/** Results are held until their turn, so slices only grow where little is found, and shrink where it is much. */
function nextSliceBytes(sliceBytes: number, found: unknown, { largestSlice }: ScanRunner): number {
  const held = sizeOf(found);
  if (held > MAX_HELD_BYTES) return Math.ceil(sliceBytes / 2);
  return held < sliceBytes / 8 ? Math.min(sliceBytes * 2, largestSlice) : sliceBytes;
}
