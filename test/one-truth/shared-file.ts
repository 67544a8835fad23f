/**
 * The plain model: the lines that must stand in a file which two windows and another program change, as bytes, each written
 * as one character of a string. What the application writes is compared with it, byte for byte.
 */

import {
  appendFileSync,
  closeSync,
  openSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import iconv from 'iconv-lite';

export interface Change {
  /** The text of the line in the file, as the window has read it, and the lines that take its place; all as bytes. */
  readonly was: string;
  readonly now: readonly string[];
  /** How often lines of the file had moved by then. */
  readonly moves: number;
}

/** What a window has changed and not saved, by line of the file. */
export type Unsaved = ReadonlyMap<number, Change>;

export class SharedFile {
  readonly path: string;
  #lines: readonly string[];
  /** Raised by whoever writes. */
  writes = 0;
  /** Raised with each save of the application. */
  saves = 0;
  /** Raised whenever a line may stand elsewhere: what was changed before fits no line by its number, though many are equal. */
  moves = 0;
  /** The first of the lines that were only appended since others were written: what was chosen before may lack them. */
  appendedFrom: number;
  /** Whether the application has read what stands there now. */
  #isRead = false;
  /** Since it has, nothing but an append has happened to the file. */
  #hasOnlyGrown = false;

  constructor(path: string, lines: readonly string[]) {
    this.path = path;
    this.#lines = lines;
    this.appendedFrom = lines.length;
    writeFileSync(path, this.#bytes);
  }

  get isRead(): boolean {
    return this.#isRead;
  }

  set isRead(isRead: boolean) {
    this.#isRead = isRead;
    if (isRead) this.#hasOnlyGrown = true;
  }

  /** Whatever looks through the whole file takes up what was appended, and nothing else. */
  wasLookedThrough(): void {
    this.isRead ||= this.#hasOnlyGrown;
  }

  textOf(line: number, encoding: string): string | undefined {
    const bytes = this.#lines[line];
    if (bytes === undefined) return undefined;
    // Half a character at a line's end takes no letter behind it along.
    if (encoding.startsWith('gb')) {
      return new TextDecoder('gb18030').decode(Buffer.from(`${bytes}\n`, 'latin1')).slice(0, -1);
    }
    return iconv.decode(Buffer.from(bytes, 'latin1'), encoding);
  }

  get lineCount(): number {
    return this.#lines.length;
  }

  get #bytes(): Buffer {
    return Buffer.from(this.#lines.map((line) => `${line}\n`).join(''), 'latin1');
  }

  /** Fails unless the disk holds what the model does. */
  check(): void {
    const found = readFileSync(this.path, 'latin1').split('\n');
    const wanted = [...this.#lines, ''];
    const at = wanted.findIndex((line, i) => line !== found[i]);
    if (at < 0 && found.length === wanted.length) return;
    const place = at < 0 ? wanted.length : at;
    throw new Error(
      `Line ${place} of ${found.length - 1} reads ${JSON.stringify(found[place])}, not ${JSON.stringify(wanted[place])}`,
    );
  }

  /** A window was told that its changes are saved: each must have been made of the line that stood there. */
  saved(changes: Unsaved): void {
    for (const [line, { was, moves }] of changes) {
      if (moves !== this.moves) throw new Error(`Line ${line} was changed before it had moved, and saved`);
      const before = this.#lines[line];
      if (before !== was) {
        throw new Error(
          `Line ${line}, ${JSON.stringify(before)}, was written over by a change of ${JSON.stringify(was)}`,
        );
      }
    }
    if ([...changes.values()].some(({ now }) => now.length !== 1)) this.moves++;
    this.#lines = this.#lines.flatMap((line, at) => changes.get(at)?.now ?? [line]);
    this.appendedFrom = this.#lines.length;
    this.saves++;
    this.writes++;
    this.isRead = true;
  }

  // The other program

  /** Opens the file, writes and closes it again, as scripts write their logs. */
  append(lines: readonly string[]): void {
    const { appendedFrom } = this;
    const hasOnlyGrown = this.#hasOnlyGrown;
    this.#written([...this.#lines, ...lines]);
    this.appendedFrom = appendedFrom;
    this.#hasOnlyGrown = hasOnlyGrown;
    appendFileSync(this.path, lines.map((line) => `${line}\n`).join(''), 'latin1');
  }

  touch(time: number | Date = new Date()): void {
    this.#hasOnlyGrown = false;
    utimesSync(this.path, time, time);
  }

  /** Over the same file, which has its old time again afterwards: one that was given in whole seconds. */
  move(from: number, to: number): void {
    const { mtimeMs } = statSync(this.path);
    this.moves++;
    this.#written(this.#lines.toSpliced(from, 1).toSpliced(to, 0, this.#lines[from]!));
    writeFileSync(this.path, this.#bytes);
    utimesSync(this.path, mtimeMs / 1000, mtimeMs / 1000);
  }

  /** The same bytes once more. */
  writeAgain(): void {
    this.#hasOnlyGrown = false;
    const file = openSync(this.path, 'r+');
    writeSync(file, this.#bytes);
    closeSync(file);
  }

  /** The same bytes as another file, as programs leave that keep folders alike. */
  replaceByTheSame(): void {
    this.#hasOnlyGrown = false;
    this.#putAnother();
  }

  /** Over the same file, as some editors write. */
  insert(at: number, line: string): void {
    this.moves++;
    this.#written(this.#lines.toSpliced(at, 0, line));
    writeFileSync(this.path, this.#bytes);
  }

  /** Only so many lines are left, also of those that a window is changing. */
  cut(count: number): void {
    this.#written(this.#lines.slice(0, count));
    writeFileSync(this.path, this.#bytes);
  }

  /** Another file under the same name, as most editors write. */
  replace(at: number, line: string): void {
    this.#written(this.#lines.toSpliced(at, 1, line));
    this.#putAnother();
  }

  #putAnother(): void {
    writeFileSync(`${this.path}~`, this.#bytes);
    renameSync(`${this.path}~`, this.path);
  }

  /** The old file goes on under another name. */
  rotate(lines: readonly string[]): void {
    this.moves++;
    this.#written(lines);
    renameSync(this.path, `${this.path}.1`);
    writeFileSync(this.path, this.#bytes);
  }

  #written(lines: readonly string[]): void {
    this.#lines = lines;
    this.appendedFrom = lines.length;
    this.#hasOnlyGrown = false;
    this.writes++;
    this.isRead = false;
  }
}
