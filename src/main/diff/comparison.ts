/**
 * One window's comparison of an ordered pair of files: how it is to be compared, and its result. It compares anew whenever
 * that changes or the files do; only what was asked for last is ever told.
 */

import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import { versionAt, versionSoon } from '../../bigfile/file-version.ts';
import { IndexClosedError } from '../../bigfile/line-index.ts';
import { yieldToLoop } from '../../bigfile/scan/pass.ts';
import type {
  DiffChange,
  DiffMode,
  DiffOpened,
  DiffOptions,
  DiffPart,
  DiffProgress,
  DiffSearchOptions,
  DiffSearchStarted,
  DiffSought,
  DiffSummary,
  NoDiffSummary,
} from '../../bridge/families/diff.ts';
import { mayFail } from '../../core/app/faults.ts';
import { type FileVersion, isSameVersion } from '../../core/app/file-version.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { modeOfPair } from '../../core/diff/comparable.ts';
import { DEFAULT_DIFF_IGNORE } from '../../core/diff/ignore.ts';
import type { FileSettings } from '../../table/profile.ts';
import { DiffFind, type FindNotices } from './find.ts';
import { HeldPair, type HoldingRegistry } from './held-pair.ts';
import { LongRows } from './long-rows.ts';
import type { ShownResult } from './rows.ts';
import { type ComparisonSettings, summaryOf } from './summary.ts';
import { textsOfFile, textsOfResult } from './texts.ts';
import type { DiffThread, StartDiff } from './thread.ts';
import type { Both, DiffJob, DiffResult } from './work/job.ts';

export interface ComparisonContext {
  readonly registry: HoldingRegistry;
  readonly startDiff: StartDiff;
  /** What is settled about a table. */
  tableSettings(path: string): Promise<FileSettings>;
}

/** How a comparison ends, and how far it is. */
export interface ComparisonNotices {
  progress(progress: DiffProgress): void;
  done(summary: DiffSummary | NoDiffSummary): void;
  failed(message: string, cancelled: boolean): void;
}

export interface FileChanged {
  readonly path: string;
  readonly reason: 'changed' | 'gone';
}

export const NOT_COMPARED = '对比视图不存在，请先发起对比';
const CANCELLED = '对比已取消';
const NOT_READY = '对比结果还没算好，请稍后再试';

const DEFAULT_SETTINGS: ComparisonSettings = {
  compare: 'semantic',
  keyColumnName: null,
  ignore: DEFAULT_DIFF_IGNORE,
  mode: null,
};

/** Work under way. With another one in its place nobody waits for it any more. */
interface Run {
  thread: DiffThread | null;
}

export class Comparison {
  readonly paths: Both<string>;
  /** Null until there is a result, and while the pair is compared anew. */
  shown: ShownResult | null = null;

  readonly #ctx: ComparisonContext;
  readonly #notices: ComparisonNotices;
  readonly #find = new DiffFind();
  readonly #longRows: LongRows;
  /** Null for books, which are read whole each time. */
  #files: HeldPair | null = null;
  /** The first is that in which the pair was opened; none before that. */
  #modes: readonly DiffMode[] = [];
  #settings: ComparisonSettings;
  #run: Run | null = null;
  /** The tables are too large to be compared as such. */
  #isBlocked = false;
  #isClosed = false;
  /** While the pair is being opened it isn't known how to compare it. */
  #isOpening = true;
  /** Ends the opening under way. */
  #stopOpening: (() => void) | null = null;
  #isOutdated = false;
  /** The files as they were compared, or as the page has been told that they are. */
  #versions: Both<FileVersion | null> = [null, null];
  /** It is awaited what the files are now. */
  #isLooking = false;
  #lastOpening: Promise<unknown> = Promise.resolve();

  /** `like`: one of the same files, whose settings are taken over, and the encodings with the files that it holds. */
  constructor(ctx: ComparisonContext, paths: Both<string>, notices: ComparisonNotices, like?: Comparison) {
    this.#ctx = ctx;
    this.paths = paths;
    this.#notices = notices;
    this.#longRows = new LongRows(ctx.startDiff);
    this.#settings = DEFAULT_SETTINGS;
    if (!like) return;
    this.#settings = like.#settings;
    this.#files = like.#files?.exchanged() ?? null;
  }

  /** Compares what is on the disk now. Answers how; the result is told later. */
  open(options: DiffOptions = {}): Promise<DiffOpened> {
    const opening = this.#lastOpening.then(() => this.#open(options));
    this.#lastOpening = opening.catch(mayFail);
    return opening;
  }

  async #open(options: DiffOptions): Promise<DiffOpened> {
    this.#mustBeOpen();
    const isNew = this.#modes.length === 0;
    if (isNew) this.#settings = { ...this.#settings, ...options };
    this.#isOpening = true;
    const stopped = new Promise<never>((_, stop) => {
      this.#stopOpening = () => stop(new Error(CANCELLED));
    });
    // Nobody may be waiting when it comes.
    stopped.catch(mayFail);
    let trial: DiffResult | null = null;
    try {
      const how = modeOfPair(...this.paths);
      if ('refusal' in how) throw new Error(how.refusal);
      const { mode } = how;
      if (mode !== 'doc') {
        this.#files ??= await this.#openFiles(stopped);
        this.#isOutdated = (await Promise.race([this.#files.takeUpChanges(), stopped])) || this.#isOutdated;
      }
      // A person may have settled something else about a table since.
      if (isNew || this.#isOutdated || mode !== 'text') {
        trial = mode === 'text' ? await this.#tryJson(this.#files!, stopped) : null;
        this.#modes = trial ? ['json', 'text'] : mode === 'table' ? ['table', 'text'] : [mode];
        this.#isOutdated = true;
        this.#dropUnseenRule();
      }
      this.#mustBeOpen();
    } finally {
      this.#isOpening = false;
      this.#stopOpening = null;
    }
    // The page hears first that the pair is open.
    if (this.#isOutdated || !(this.shown || this.#run)) this.#start(trial);
    else if (this.shown) void yieldToLoop().then(() => this.#notices.done(this.summary()));
    const [pathA, pathB] = this.paths;
    return { ok: true, pathA, pathB, mode: this.#modes[0]!, modes: this.#modes };
  }

  /** A disk that hangs holds up no cancel. */
  async #openFiles(stopped: Promise<never>): Promise<HeldPair> {
    const opening = HeldPair.open(this.#ctx.registry, this.paths);
    try {
      return await Promise.race([opening, stopped]);
    } catch (error) {
      void opening.then((files) => files.release(), mayFail);
      throw error;
    }
  }

  #mustBeOpen(): void {
    if (this.#isClosed) throw new Error(NOT_COMPARED);
  }

  /** Only a comparison tells whether both files are JSON. Null: they aren't. */
  async #tryJson(files: HeldPair, stopped: Promise<never>): Promise<DiffResult | null> {
    if (!files.mayBeJson) return null;
    const job = { mode: 'json', files: files.files, ignore: DEFAULT_DIFF_IGNORE } as const;
    const thread = this.#ctx.startDiff(job, () => {});
    stopped.catch(() => thread.end());
    // Whatever is wrong with a file: as text it can be compared, or says so itself.
    return Promise.race([thread.result.catch(mayFail), stopped]);
  }

  /** Drops the result. Nobody hears of work that was under way. */
  compareAgain(): void {
    if (this.#isOpening) this.#isOutdated = true;
    else this.#start(null);
  }

  /** `known`: the result, where there is one already. */
  #start(known: DiffResult | null): void {
    this.#end();
    this.#isOutdated = false;
    const [a, b] = this.#files?.sessions ?? [];
    this.#versions = [a?.version ?? versionAt(this.paths[0]), b?.version ?? versionAt(this.paths[1])];
    const run: Run = { thread: null };
    this.#run = run;
    const isUsed = known !== null && this.#mode === known.mode;
    (isUsed ? yieldToLoop().then(() => known) : this.#compare(run)).then(
      (result) => {
        if (this.#run === run) this.#finish(result);
      },
      (error) => {
        if (this.#run !== run) return;
        this.#end();
        this.#notices.failed(sentenceOf(error), false);
      },
    );
  }

  /** The mode in force. */
  get #mode(): DiffMode {
    const { mode } = this.#settings;
    return mode !== null && this.#modes.includes(mode) ? mode : this.#modes[0]!;
  }

  async #compare(run: Run): Promise<DiffResult> {
    const files = this.#files;
    const { ignore } = this.#settings;
    if (!files) return this.#work(run, { mode: 'doc', paths: this.paths, ignore });
    const indexed = files.indexed();
    try {
      const mode = this.#mode;
      // Only tables need the index to be compared; the rows of all are read by it.
      const result =
        mode === 'table'
          ? indexed.then(() => this.#tableJob(files)).then((job) => this.#work(run, job))
          : this.#work(run, { mode: mode === 'json' ? mode : 'text', files: files.files, ignore });
      await Promise.all([result, indexed]);
      if (await files.wereReplaced()) throw new Error('文件在对比时被其他程序改动，请重新对比');
      return await result;
    } catch (error) {
      // A window has read the same file anew meanwhile.
      const isReadAnew = error instanceof IndexClosedError && files.sessions.every(({ closed }) => !closed);
      if (!isReadAnew || this.#run !== run) throw error;
      run.thread?.end();
      return this.#compare(run);
    }
  }

  #work(run: Run, job: DiffJob): Promise<DiffResult> {
    if (this.#run !== run) throw new Error('Nobody waits for this comparison');
    run.thread = this.#ctx.startDiff(job, (progress) => {
      if (this.#run === run) this.#notices.progress(progress);
    });
    return run.thread.result;
  }

  async #tableJob(files: HeldPair): Promise<DiffJob> {
    const { mode, ...settings } = this.#settings;
    const [a, b] = this.paths;
    return {
      ...settings,
      mode: 'table',
      files: files.files,
      lineCounts: files.lineCounts,
      settings: [await this.#ctx.tableSettings(a), await this.#ctx.tableSettings(b)],
      isForced: mode === 'table',
    };
  }

  #finish(result: DiffResult): void {
    const { texts } = result;
    const [a, b] = this.#files?.holds ?? [];
    this.#run = null;
    if (result.mode === 'table') this.#isBlocked = false;
    if (result.table?.degradedReason === 'too-large') this.#isBlocked = true;
    this.shown = {
      result,
      texts: texts ? [textsOfResult(texts[0]), textsOfResult(texts[1])] : [textsOfFile(a!), textsOfFile(b!)],
      compare: this.#settings.compare,
    };
    this.#notices.progress({ phase: 'done', done: 1, total: 1, ratio: 1 });
    this.#notices.done(this.summary());
  }

  #end(): void {
    this.#run?.thread?.end();
    this.#run = null;
    this.shown = null;
    this.#longRows.forget();
  }

  /** Files that are no longer on the disk what was compared; each change once. What is being read anew takes them up. */
  async changedFiles(): Promise<readonly FileChanged[]> {
    const { shown } = this;
    const before = this.#versions;
    if (!shown || this.#isOpening || this.#isLooking) return [];
    this.#isLooking = true;
    const look = (side: 0 | 1) => {
      const path = this.paths[side];
      return inDiskTurn(before[side]?.device ?? path, () => versionSoon(path));
    };
    const now = [await look(0), await look(1)] as const;
    this.#isLooking = false;
    // They may be compared anew by now.
    if (this.shown !== shown || this.#isOpening) return [];
    this.#versions = now;
    return this.paths.flatMap((path, side) => {
      const version = now[side];
      if (version ? isSameVersion(before[side] ?? null, version) : !before[side]) return [];
      return { path, reason: version ? 'changed' : 'gone' };
    });
  }

  /** Whether there was anything to be cancelled. */
  cancel(): boolean {
    if (!this.#run && !this.#stopOpening) return false;
    this.#stopOpening?.();
    this.#end();
    this.#notices.failed(CANCELLED, true);
    return true;
  }

  /** Answers whether the pair is compared anew. Fails for a mode that it can't be compared in. */
  reconfigure({ mode, ...options }: DiffChange): boolean {
    if (mode !== undefined && mode !== 'auto' && !this.#modes.includes(mode)) {
      throw new Error(`这一对文件不支持「${mode}」对比`);
    }
    const before = this.#settings;
    const given = Object.entries(options).filter(([, value]) => value !== undefined);
    this.#settings = {
      ...before,
      ...Object.fromEntries(given),
      mode: mode === undefined ? before.mode : mode === 'auto' ? null : mode,
    };
    this.#dropUnseenRule();
    const names = Object.keys(before) as (keyof ComparisonSettings)[];
    const isChanged = names.some((name) => this.#settings[name] !== before[name]);
    if (isChanged) this.compareAgain();
    return isChanged;
  }

  /** A comparison of JSON shows no rule for what to ignore, so none may act. */
  #dropUnseenRule(): void {
    if (this.#mode === 'json') this.#settings = { ...this.#settings, ignore: DEFAULT_DIFF_IGNORE };
  }

  summary(): DiffSummary | NoDiffSummary {
    if (!this.shown) return { ready: false };
    return summaryOf({
      result: this.shown.result,
      settings: this.#settings,
      modes: this.#modes,
      isBlocked: this.#isBlocked,
      encodings: this.#files?.encodings ?? null,
    });
  }

  /** Fails without a result. */
  readPart(row: number, sought: DiffSought): Promise<DiffPart> {
    if (!this.shown) throw new Error(NOT_READY);
    return this.#longRows.partOf(this.shown, row, sought);
  }

  /** Fails without a result and for an empty query. */
  search(options: DiffSearchOptions, notices: FindNotices): DiffSearchStarted {
    const { shown } = this;
    if (!shown) throw new Error(NOT_READY);
    if (!options.query) throw new Error('查找内容为空');
    return this.#find.start(shown, options, () => this.shown === shown, notices);
  }

  stopSearch(): void {
    this.#find.stop();
  }

  close(): void {
    this.#isClosed = true;
    this.#stopOpening?.();
    this.#find.stop();
    this.#end();
    this.#files?.release();
  }
}
