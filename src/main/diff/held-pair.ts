/** The two files of a comparison, which stay open as long as it lasts. */

import { isAsRead } from '../../bigfile/file-version.ts';
import type { OpenedFile } from '../../bigfile/opened-file.ts';
import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { MAX_SOURCE_BYTES } from '../../core/diff/json-as-lines.ts';
import { fileNameOf } from '../files/names.ts';
import type { FileRegistry } from '../files/open-files.ts';
import type { BigFileSession } from '../files/session.ts';
import type { Hold } from '../files/sessions.ts';
import type { Both, ComparedFile } from './work/job.ts';

export type HoldingRegistry = Pick<FileRegistry, 'readAhead' | 'hold' | 'rebuildSession' | 'extend'>;

const FIRST_LINES = 8;

const bothOf = <From, To>([a, b]: Both<From>, make: (from: From) => To): Both<To> => [make(a), make(b)];

export class HeldPair {
  readonly #registry: HoldingRegistry;
  readonly holds: Both<Hold>;

  constructor(registry: HoldingRegistry, holds: Both<Hold>) {
    this.#registry = registry;
    this.holds = holds;
  }

  /** Fails with the name of the file that can't be read, and then holds nothing. */
  static async open(registry: HoldingRegistry, [pathA, pathB]: Both<string>): Promise<HeldPair> {
    const a = await openFile(registry, pathA);
    try {
      return new HeldPair(registry, [a, await openFile(registry, pathB)]);
    } catch (error) {
      a.release();
      throw error;
    }
  }

  /** The same files the other way round, held once more. */
  exchanged(): HeldPair {
    const [a, b] = this.sessions;
    return new HeldPair(this.#registry, [hold(this.#registry, b.path), hold(this.#registry, a.path)]);
  }

  /** The sessions of now: to be asked for again after every wait. */
  get sessions(): Both<BigFileSession> {
    return bothOf(this.holds, ({ session }) => session);
  }

  /** What the thread that reads the files is told of them. */
  get files(): Both<ComparedFile> {
    return bothOf(this.sessions, ({ path, encoding, index, version: { device, inode } }) => ({
      ...{ path, encoding, device, inode },
      size: index.size,
    }));
  }

  get lineCounts(): Both<number> {
    return bothOf(this.sessions, ({ index }) => index.lineCount);
  }

  get encodings(): Both<EncodingInfo> {
    return bothOf(this.sessions, (session) => session.encodingInfo());
  }

  /** Decided by how they begin, which costs next to nothing. Whether they are JSON is known once they were parsed. */
  get mayBeJson(): boolean {
    return this.sessions.every(
      ({ index }) =>
        index.size <= MAX_SOURCE_BYTES &&
        /^\s*[{[]/.test(index.readFirstScreen(FIRST_LINES).lines.join('\n')),
    );
  }

  /** Reads what is on the disk now, in the encodings that a person has chosen. Answers whether it is something else. */
  async takeUpChanges(): Promise<boolean> {
    let isChanged = false;
    for (const hold of this.holds) {
      const { path, closed } = hold.session;
      const fate = closed ? 'replaced' : await hold.session.settledFate();
      if (!isAsRead(fate)) await this.#readAnew(path);
      if (fate === 'grown') await this.#registry.extend(path);
      isChanged ||= fate !== 'same';
    }
    return isChanged;
  }

  #readAnew(path: string): Promise<unknown> {
    const read = (file: OpenedFile) => this.#registry.rebuildSession(path, { keepEncoding: true, file });
    return this.#registry.readAhead(path, read, { isAnew: true });
  }

  /** Waits until any line can be read at once. */
  async indexed(): Promise<void> {
    await Promise.all(bothOf(this.sessions, (session) => session.buildIndex()));
  }

  async wereReplaced(): Promise<boolean> {
    const fates = await Promise.all(bothOf(this.sessions, (session) => session.settledFate()));
    return !fates.every(isAsRead);
  }

  release(): void {
    for (const hold of this.holds) hold.release();
  }
}

/** The registry tells of changes, whoever made them. */
const hold = (registry: HoldingRegistry, path: string, file?: OpenedFile) =>
  registry.hold(path, () => {}, file);

async function openFile(registry: HoldingRegistry, path: string): Promise<Hold> {
  try {
    return await registry.readAhead(path, (file) => hold(registry, path, file));
  } catch (error) {
    throw new Error(`${fileNameOf(path)}：${sentenceOf(error)}`, { cause: error });
  }
}
