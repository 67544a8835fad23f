/**
 * The file level of one open line file, shared by every window that looks at it: its encoding, its line index and the
 * work whose answer is the same for all of them. How a window looks at the file is kept in its `FileView`.
 */

import { closeSync, fstatSync } from 'node:fs';
import { performance } from 'node:perf_hooks';
import { replaceToFile, transcodeToFile, writeExtract } from '../../bigfile/copies.ts';
import {
  areAlike,
  type Fate,
  fateInTurn,
  fateOf,
  isAsRead,
  type ReadVersion,
  readVersionOf,
  sampledParts,
  settledFate,
  versionOfOpenSoon,
} from '../../bigfile/file-version.ts';
import { type ExtractOptions, extractLines, replacePreview, streamFilter } from '../../bigfile/filter.ts';
import { IndexClosedError, type IndexGrowth, LineIndex, probedParts } from '../../bigfile/line-index.ts';
import { type FileState, type OpenedFile, openToRead } from '../../bigfile/opened-file.ts';
import { type FilePart, readAt } from '../../bigfile/reads.ts';
import { type ScanRunner, yieldToLoop } from '../../bigfile/scan/pass.ts';
import {
  type ScanOptions,
  type SearchOptions,
  scanAllHits,
  scanAllReplaceSamples,
  streamSearch,
} from '../../bigfile/search.ts';
import type { EncodingChange, EncodingInfo } from '../../bridge/families/encoding.ts';
import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type {
  HitBatch,
  LineCountReply,
  LinesReply,
  ReplaceSampleBatch,
} from '../../bridge/families/lines.ts';
import { mayFail } from '../../core/app/faults.ts';
import { type FileStamp, isSameVersion, stampOf } from '../../core/app/file-version.ts';
import type { Reading } from '../../core/app/reading.ts';
import { detectEncoding, type EncodingDetection } from '../../core/text/encoding-detection.ts';
import {
  canReuseIndex,
  DEFAULT_ENCODING,
  type EncodingId,
  isSupported,
  labelOf,
  searchCostOf,
  unsupportedReason,
} from '../../core/text/encodings.ts';
import {
  canReadWholeAsString,
  chooseRenderPath,
  FIRST_SCREEN_BYTES,
  OPEN_BUDGET,
  SCAN_CHUNK_BYTES,
} from '../../core/text/large-file-limits.ts';
import { normalizeQuery, type QueryLike } from '../../core/text/query.ts';
import { fileNameOf } from './names.ts';

export const MAX_LINES_PER_REQUEST = 2000;
const DETECT_BYTES = 64 * 1024;
export const INDEX_SLICE_BYTES = 16 * 1024 * 1024;
const FIRST_SCREEN_LINES = 400;

/**
 * Where an open looks at a file of this size: for its encoding, its version, its first screen and its lines. `known`: an index of what
 * the file was before, which counts on where that one ended, unless it is to begin anew.
 */
export function partsToOpen(size: number, known?: LineIndex, isAnew = false): readonly FilePart[] {
  const isCounted = !isAnew && known?.complete === true && known.size === size;
  if (size <= (isCounted ? SCAN_CHUNK_BYTES : INDEX_SLICE_BYTES)) return partsBetween(0, size);
  const head = partsBetween(0, Math.min(size, Math.max(DETECT_BYTES, FIRST_SCREEN_BYTES)));
  const parts = [...head, ...sampledParts(size)];
  if (isCounted) return parts;
  parts.push(...probedParts(size));
  if (!known || known.size > size) return parts;
  const { indexedBytes, complete } = known;
  const to = indexedBytes + (complete ? INDEX_SLICE_BYTES : FIRST_SCREEN_BYTES);
  return [...parts, ...sampledParts(known.size), ...partsBetween(indexedBytes, Math.min(size, to))];
}

function partsBetween(from: number, to: number): FilePart[] {
  return Array.from({ length: Math.ceil((to - from) / SCAN_CHUNK_BYTES) }, (_, i) => {
    const position = from + i * SCAN_CHUNK_BYTES;
    return { position, length: Math.min(SCAN_CHUNK_BYTES, to - position) };
  });
}

export interface IndexProgress {
  readonly indexedBytes: number;
  readonly totalBytes: number;
  /** Exact for the part indexed so far. */
  readonly lines: number;
}

export interface IndexBuildResult {
  readonly lines: number;
  readonly bytes: number;
  readonly ms: number;
  readonly memoryBytes: number;
}

export interface SessionOptions {
  /** The file, where it is open already. The session takes it. */
  readonly file?: OpenedFile | undefined;
  /** A person's choice; without it the encoding is detected. */
  readonly encoding?: EncodingId | undefined;
  /** Where whole-file scans run. */
  readonly runner?: ScanRunner | undefined;
  /** Called when the same lines read differently from now on, or are other ones. */
  readonly onChanged?: () => void;
  /** Called when what was appended belongs to the lines from now on. Of much, the rest waits for `buildIndex`. */
  readonly onGrown?: () => void;
}

let readings = 0;

function newReading(encoding: EncodingId, lines?: number): Reading {
  const id = ++readings;
  return { id, encoding, lines: lines ?? id };
}

const REPLACED: IndexGrowth = { grew: false, addedLines: 0, truncated: true };

export class BigFileSession {
  readonly path: string;
  readonly name: string;
  readonly detected: EncodingDetection;
  userChosenEncoding: boolean;
  index: LineIndex;

  readonly #runner: ScanRunner | undefined;
  readonly #onChanged: (() => void) | undefined;
  readonly #onGrown: (() => void) | undefined;
  #version: ReadVersion;
  #reading: Reading;
  /** The index of the lines that these are taken for, until they are counted. */
  #takenFor: LineIndex | null = null;
  /** What was found at the path in place of these lines. That holds even if appends make it look like this file, grown. */
  #outdated: 'touched' | 'replaced' | null = null;
  #indexDone: Promise<IndexBuildResult> | null = null;
  #onProgress: ((progress: IndexProgress) => void) | undefined;
  /** The slice under way, while the index is being built. */
  #slice: Promise<unknown> | null = null;

  /** Fails as the file system fails, and then holds nothing. */
  constructor(path: string, { file, encoding, runner, onChanged, onGrown }: SessionOptions = {}) {
    this.path = path;
    this.name = fileNameOf(path);
    this.userChosenEncoding = encoding !== undefined;
    this.#runner = runner;
    this.#onChanged = onChanged;
    this.#onGrown = onGrown;
    // Opened once: some drives forget what was read of a file when it is opened again.
    const fd = file?.take() ?? openToRead(path);
    try {
      this.detected = detectFileEncoding(fd);
      this.#reading = newReading(
        encoding ?? (this.detected.supported ? (this.detected.id as EncodingId) : DEFAULT_ENCODING),
      );
      this.index = new LineIndex(path, { encoding: this.encoding, fd });
      this.#version = readVersionOf(fd, this.index.size);
    } catch (error) {
      closeSync(fd);
      throw error;
    }
  }

  get closed(): boolean {
    return this.index.fd === null;
  }

  /** The version of the file that the lines come from. Edits made on another one don't fit them. */
  get version(): ReadVersion {
    return this.#version;
  }

  /** What a page is told of the version and its lines. */
  get stamp(): FileStamp {
    return { ...stampOf(this.#version), lines: this.#reading.lines };
  }

  /** Another one whenever the lines are others, or are read in another encoding. */
  get reading(): Reading {
    return this.#reading;
  }

  get encoding(): EncodingId {
    return this.#reading.encoding;
  }

  /** This session takes the place of one that has read the same lines. In another encoding they make another reading. */
  goOnFrom(old: BigFileSession): void {
    if (old.encoding === this.encoding) this.#reading = old.reading;
    else this.#reading = newReading(this.encoding, old.reading.lines);
    this.#takenFor = old.#takenFor;
  }

  /**
   * The lines count as others, but what was edited of the old ones still fits. Of a large file only parts were compared: should
   * the lines turn out to have moved once they are counted, it fits no more.
   */
  goOnWithEditsOf(old: BigFileSession): void {
    this.#reading = newReading(this.encoding, old.reading.lines);
    this.#takenFor = old.#takenFor ?? old.index;
  }

  /**
   * The index with which whoever opens the file in this state begins. While it is open, what is appended only adds to its lines. Of a
   * closed one they are known only if nothing at all has happened to it: programs move paragraphs and put the old time back.
   */
  indexFor(state: FileState): LineIndex | undefined {
    const isSame = isSameVersion(state, this.#version);
    const isKnown = this.closed
      ? isSame && state.changed === this.#version.changed
      : isSame || state.size > this.#version.size;
    return isKnown ? this.index : undefined;
  }

  /**
   * Goes on with what was found out before the file was closed: where its lines begin, and the encoding that a person has chosen, which
   * holds as long as the text does, going by samples.
   */
  recall(closed: BigFileSession): void {
    const [now, before] = [this.#version, closed.#version];
    const isSame = now.modified === before.modified && areAlike(now, before);
    const hasGrown = () => fateInTurn(this.path, this.index.fd!, before) === 'grown';
    if (closed.userChosenEncoding && closed.#outdated === null && (isSame || hasGrown())) {
      this.userChosenEncoding = true;
      this.index.setEncoding(closed.encoding);
      this.#reading = newReading(closed.encoding);
    }
    // Some file systems, as those of most sticks, keep times of two seconds and none of a change: there only the text tells.
    const known = isSame ? closed.indexFor(now) : undefined;
    if (!known) return;
    this.index.takeOver(known);
    this.goOnFrom(closed);
  }

  get building(): boolean {
    return this.#slice !== null;
  }

  /** The first screen and an estimate of the rest, at the same cost for a file of any size. */
  open(): FileOpenMeta {
    const [screen, firstScreenMs] = timed(() => this.index.readFirstScreen(FIRST_SCREEN_LINES));
    const [{ count: estimate }, estimateMs] = timed(() => this.index.getLineCount());
    const { path, name, index } = this;
    return {
      ok: true,
      path,
      name,
      bytes: index.size,
      firstLines: screen.lines,
      firstLineCut: screen.cut,
      estimatedLines: estimate,
      exact: false,
      canReadWhole: canReadWholeAsString(index.size),
      renderPath: chooseRenderPath(estimate),
      encoding: this.encodingInfo(),
      timing: { firstScreenMs, estimateMs },
      budget: { firstScreenMs: OPEN_BUDGET.FIRST_SCREEN_MS, estimateMs: OPEN_BUDGET.ESTIMATE_MS },
    };
  }

  encodingInfo(): EncodingInfo {
    const { encoding, detected, userChosenEncoding } = this;
    const cost = searchCostOf(encoding);
    return {
      id: encoding,
      label: labelOf(encoding),
      confidence: userChosenEncoding ? 'user' : detected.confidence,
      reason: userChosenEncoding ? '由你手动指定' : detected.reason,
      detectedId: detected.id,
      detectedSupported: detected.supported,
      detectedReason: detected.supported ? '' : unsupportedReason(detected.id),
      searchSlow: cost.slow,
      searchReason: cost.reason,
      searchHint: cost.hint,
    };
  }

  /** Lines begin at the same bytes in every encoding that is taken: index and views stay valid. */
  setEncoding(encoding: EncodingId): EncodingChange {
    if (!isSupported(encoding)) throw new Error(`${labelOf(encoding)}：${unsupportedReason(encoding)}`);
    const changed = encoding !== this.encoding;
    if (changed) {
      if (!canReuseIndex(this.encoding, encoding)) {
        throw new Error(`${labelOf(encoding)} 与当前编码的行划分方式不同，无法直接切换`);
      }
      this.index.setEncoding(encoding);
      this.#reading = newReading(encoding, this.#reading.lines);
      this.userChosenEncoding = true;
      this.#onChanged?.();
    }
    return { changed, encoding: this.encodingInfo(), indexRebuilt: false };
  }

  /**
   * Builds the index once, whoever asks; progress goes to who asked for it last. A small file is indexed when this returns.
   * Rejects when the session is closed or the file becomes shorter.
   */
  buildIndex(onProgress?: (progress: IndexProgress) => void): Promise<IndexBuildResult> {
    if (onProgress) this.#onProgress = onProgress;
    if (!this.#indexDone) {
      this.#indexDone = this.#build();
      this.#indexDone.catch(mayFail);
    }
    return this.#indexDone;
  }

  async #build(): Promise<IndexBuildResult> {
    const { index } = this;
    const started = performance.now();
    try {
      // At first only the beginning of a large file is indexed: the open answers as soon as for a small one.
      let { done } = index.build(index.size > INDEX_SLICE_BYTES ? FIRST_SCREEN_BYTES : INDEX_SLICE_BYTES);
      for (;;) {
        const { indexedBytes, size: totalBytes, lineCount: lines } = index;
        this.#onProgress?.({ indexedBytes, totalBytes, lines });
        if (done) break;
        const slice = yieldToLoop().then(() => index.buildAhead(INDEX_SLICE_BYTES));
        this.#slice = slice;
        ({ done } = await slice);
        if (!done && index.indexedBytes === indexedBytes) {
          throw new Error('文件在建立行索引时变短了，请重新打开');
        }
      }
      if (index === this.index) this.#compareLines();
    } finally {
      if (index === this.index) this.#slice = null;
    }
    return {
      lines: index.lineCount,
      bytes: index.size,
      ms: performance.now() - started,
      memoryBytes: index.memoryBytes(),
    };
  }

  /** A space in place of a line feed leaves the size as it was, and moves all lines below. */
  #compareLines(): void {
    const takenFor = this.#takenFor;
    this.#takenFor = null;
    if (!takenFor || this.index.hasLinesOf(takenFor)) return;
    this.#reading = newReading(this.encoding);
    this.#onChanged?.();
  }

  /**
   * Waits until the index knows where a line begins: a read would count through gigabytes in one go, and without any index it
   * finds nothing, as after another window has had the file read anew.
   */
  async indexed(line: number): Promise<void> {
    if (!this.index.complete) void this.buildIndex();
    while (this.#slice && this.index.lineCount < line) await this.#slice.catch(mayFail);
  }

  readLines(start: number, count: number): LinesReply {
    const lines = this.index.readLines(start, linesToRead(count));
    return { lines, originalLineNumbers: lines.map((_, i) => start + i) };
  }

  readLine(line: number): string | null {
    return this.index.readLine(line) ?? null;
  }

  lineCount(): LineCountReply {
    return { ...this.index.getLineCount(), filtered: false };
  }

  /** What has become of the file at the path since it was read. Fails when there is none. */
  async settledFate(): Promise<Fate> {
    const { index } = this;
    const fate = await whileOpen(index, (fd) => fateOf(this.path, fd, this.#version));
    // The application itself may have saved the file meanwhile.
    return index === this.index ? this.#fateFrom(fate) : this.settledFate();
  }

  /**
   * The same for whoever is about to write: programs move lines and put the old time back. So a file that seems the same counts as
   * touched once anything at all has happened to it, and then all its lines are counted.
   */
  async fateToWrite(): Promise<Fate> {
    const fate = await this.settledFate();
    if (fate !== 'same') return fate;
    const look = () => whileOpen(this.index, versionOfOpenSoon);
    let now = await look();
    // An append moves this time first, and what tells that the file has grown a moment later.
    if (now.changed !== this.#version.changed) now = await look();
    if (!isSameVersion(now, this.#version)) return this.fateToWrite();
    if (now.changed !== this.#version.changed) this.#outdated = 'touched';
    return this.#fateFrom(fate);
  }

  /** The same for whoever puts another session in the place of this one in this very turn. */
  fateInTurn(): Fate {
    if (this.index.fd === null) throw new IndexClosedError();
    return this.#fateFrom(fateInTurn(this.path, this.index.fd, this.#version));
  }

  #fateFrom(fate: Fate): Fate {
    if (this.#outdated === null || !isAsRead(fate)) return fate;
    return fate === 'same' ? 'touched' : 'replaced';
  }

  /**
   * Takes up what was appended; of much, the rest is left to `buildIndex`. `truncated`: another file is at the path
   * now, and this session keeps showing the old one.
   */
  extend(fate = this.fateInTurn()): IndexGrowth {
    if (fate === 'same') return { grew: false, addedLines: 0, truncated: false };
    const growth = fate === 'grown' ? this.index.extend(INDEX_SLICE_BYTES) : REPLACED;
    if (growth.truncated) {
      this.#outdated = fate === 'touched' ? fate : 'replaced';
    } else {
      this.#outdated = null;
      this.#version = readVersionOf(this.index.fd!, this.index.size);
      if (!this.#slice) this.#indexDone = null;
      if (growth.grew) this.#onGrown?.();
    }
    return growth;
  }

  /**
   * Once nothing is at the path any more, the file goes on as long as it is open, with all that was appended. False: its lines are
   * others.
   */
  async extendDeleted(): Promise<boolean> {
    const { index } = this;
    const fate = await whileOpen(index, async (fd) => {
      const found = await settledFate(fd, this.#version);
      const known = found === 'replaced' ? found : (this.#outdated ?? found);
      return known === 'touched' && (await hasLinesOf(index, fd)) ? 'grown' : known;
    });
    if (index !== this.index || this.closed) throw new IndexClosedError();
    return !this.extend(fate).truncated;
  }

  /**
   * After the application itself has rewritten the file: every read from now on meets the new content. `known`: an index
   * of it.
   */
  reindex(known?: LineIndex): void {
    // Its own index comes back when the file could not be replaced: nothing has changed.
    if (known !== this.index) this.#reading = newReading(this.encoding);
    this.close();
    this.#indexDone = null;
    this.#outdated = null;
    this.#takenFor = null;
    this.index = new LineIndex(this.path, { encoding: this.encoding });
    if (known) this.index.takeOver(known);
    this.#version = readVersionOf(this.index.fd!, this.index.size);
    this.index.build();
    this.#onChanged?.();
  }

  close(): void {
    this.index.close();
    this.#slice = null;
  }

  // Whole-file work: always on the lines that are shown, and in their encoding.

  /** `fromLine` without `fromByte`: from the beginning of that line on. */
  async search(query: QueryLike, options: SearchOptions & { readonly limit?: number } = {}) {
    const scan = await this.#scanOf(query);
    const fromByte = options.fromByte ?? (await this.index.startOf(options.fromLine ?? 0));
    return streamSearch(this.path, query, { ...options, ...scan, fromByte });
  }

  async scanAll(query: QueryLike, options: ScanOptions<HitBatch> = {}) {
    return scanAllHits(this.path, query, { ...options, ...(await this.#scanOf(query)) });
  }

  async scanAllReplace(query: QueryLike, replacement: string, options: ScanOptions<ReplaceSampleBatch> = {}) {
    const all = { ...options, ...(await this.#scanOf(query)) };
    return scanAllReplaceSamples(this.path, query, replacement, all);
  }

  /** The numbers of all matching lines from one on. The session keeps nothing of them. */
  async scanFilter(query: QueryLike, shouldAbort?: () => boolean, fromLine = 0) {
    const scan = await this.#scanOf(query);
    const fromByte = await this.index.startOf(fromLine);
    return streamFilter(this.path, query, { shouldAbort, ...scan, fromByte, fromLine });
  }

  async extract(query: QueryLike, options: ExtractOptions = {}) {
    return extractLines(this.path, query, { ...options, ...(await this.#scanOf(query)) });
  }

  async previewReplace(
    query: QueryLike,
    replacement: string,
    options: SearchOptions & { readonly limit?: number } = {},
  ) {
    return replacePreview(this.path, query, replacement, { ...options, ...(await this.#scanOf(query)) });
  }

  async saveExtract(query: QueryLike, outPath: string, options: { withLineNumbers?: boolean } = {}) {
    return writeExtract(this.path, query, outPath, { ...options, ...(await this.#scanOf(query)) });
  }

  async runReplace(
    query: QueryLike,
    replacement: string,
    outPath: string,
    options: { onlyLines?: readonly number[] } = {},
  ) {
    const all = { ...options, ...(await this.#scanOf(query)) };
    return replaceToFile(this.path, query, replacement, outPath, all);
  }

  async transcode(outPath: string, target: EncodingId) {
    const { encoding: from } = await this.shownFile();
    const options = { from, to: target, source: this.#lend, runner: this.#runner };
    return transcodeToFile(this.path, outPath, options);
  }

  async #scanOf(query: QueryLike) {
    const { size, encoding } = await this.shownFile();
    // A small file is searched before a thread has started; only an expression might not come to an end here.
    const isQuick = size <= SCAN_CHUNK_BYTES && normalizeQuery(query).mode === 'plain';
    return { encoding, source: this.#lend, runner: isQuick ? undefined : this.#runner };
  }

  readonly #lend = () => this.index.lend();

  /**
   * Takes up what was appended, for whoever reads the whole file: nothing is found that no row could show. Fails when
   * another file is at the path, whose lines would be taken for those of this one.
   */
  async shownFile(): Promise<{
    readonly path: string;
    readonly size: number;
    readonly encoding: EncodingId;
  }> {
    const fate = await this.settledFate();
    if (!isAsRead(fate)) throw new Error('文件已被其他程序改动，请从磁盘重新读取后再试');
    this.extend(fate);
    return { path: this.path, size: this.index.size, encoding: this.encoding };
  }
}

/** Whoever closes the index meanwhile closes the file later. */
async function whileOpen<Found>(index: LineIndex, look: (fd: number) => Promise<Found>): Promise<Found> {
  const file = index.lend();
  try {
    return await look(file.fd);
  } finally {
    file.giveBack();
  }
}

/** Counts the lines of the open file anew: of a large one that was written again, only samples were compared. */
async function hasLinesOf(known: LineIndex, fd: number): Promise<boolean> {
  const index = new LineIndex(known.path, { fd });
  for (;;) {
    const { done, scanned } = await index.buildAhead(INDEX_SLICE_BYTES);
    if (done || scanned === 0) return done && index.hasLinesOf(known);
  }
}

function detectFileEncoding(fd: number): EncodingDetection {
  // What has no size (below /proc) might be read for ever.
  const head = Buffer.allocUnsafe(Math.min(DETECT_BYTES, fstatSync(fd).size));
  return detectEncoding(head.subarray(0, readAt(fd, head, 0, head.length, 0)));
}

/** What is no number counts as 0. */
export function linesToRead(count: number): number {
  return Math.max(0, Math.min(MAX_LINES_PER_REQUEST, Math.trunc(count) || 0));
}

function timed<Result>(work: () => Result): readonly [result: Result, ms: number] {
  const started = performance.now();
  return [work(), performance.now() - started];
}
