/** The two files of a comparison, which stay open as long as it lasts. */

import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { MAX_SOURCE_BYTES } from '../../core/diff/json-as-lines.ts';
import { fileNameOf } from '../files/names.ts';
import type { FileRegistry } from '../files/open-files.ts';
import type { BigFileSession } from '../files/session.ts';
import type { Hold } from '../files/sessions.ts';
import type { Both, ComparedFile } from './work/job.ts';

export type HoldingRegistry = Pick<FileRegistry, 'hold' | 'rebuildSession' | 'extend'>;

const FIRST_LINES = 8;

const bothOf = <From, To>([a, b]: Both<From>, make: (from: From) => To): Both<To> => [make(a), make(b)];

export class HeldPair {
  readonly #registry: HoldingRegistry;
  readonly holds: Both<Hold>;

  /** Fails with the name of the file that can't be read, and then holds nothing. */
  constructor(registry: HoldingRegistry, [pathA, pathB]: Both<string>) {
    this.#registry = registry;
    const a = holdFile(registry, pathA);
    try {
      this.holds = [a, holdFile(registry, pathB)];
    } catch (error) {
      a.release();
      throw error;
    }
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
      if (fate === 'replaced') this.#registry.rebuildSession(path, { keepEncoding: true });
      if (fate === 'grown') await this.#registry.extend(path);
      isChanged ||= fate !== 'same';
    }
    return isChanged;
  }

  /** Waits until any line can be read at once. */
  async indexed(): Promise<void> {
    await Promise.all(bothOf(this.sessions, (session) => session.buildIndex()));
  }

  async wereReplaced(): Promise<boolean> {
    return (await Promise.all(bothOf(this.sessions, (session) => session.settledFate()))).includes(
      'replaced',
    );
  }

  release(): void {
    for (const hold of this.holds) hold.release();
  }
}

function holdFile(registry: HoldingRegistry, path: string): Hold {
  try {
    // The registry tells of changes, whoever made them.
    return registry.hold(path, () => {});
  } catch (error) {
    throw new Error(`${fileNameOf(path)}：${sentenceOf(error)}`, { cause: error });
  }
}
