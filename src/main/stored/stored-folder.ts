/**
 * A folder in which the application keeps files of its own, and the one way to read and to replace them. The folder may
 * come from a stranger: what is no ordinary folder or file there, or larger than such a file ever gets, is neither read
 * nor written. A file is whole at every moment, and no writer, of whatever process, loses what another one wrote.
 */

import { chmodSync, existsSync, lstatSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { fnv1a } from '../../core/project/digest.ts';
import { fileIdentityKey } from '../file-identity.ts';
import { withFolderLock } from './folder-lock.ts';
import { type Content, defaultIO, type FileRead, foundOrNot, type StoreIo, stampOf } from './io.ts';
import { enqueue, queuedStepsEnded } from './write-queue.ts';

/** What a change leads to, decided from the files as they stand. */
export interface Decision<Reply> {
  readonly reply: Reply;
  /** Absent when the file stays as it is. */
  readonly content?: Content;
  /** Keeps a copy of the old file, which a newer version of the program wrote. */
  readonly keepOld?: boolean;
  /** Told the stamp of the new file. */
  readonly onWritten?: (stamp: string) => void;
}

export interface StoredFile {
  read(): Promise<FileRead<Buffer>>;
  readText(): Promise<FileRead<string>>;
  /** Null when there is no file, or none that can be read. */
  stamp(): string | null;
  /**
   * Changes of a folder's files happen one after another, in the order of the calls. `decide` reads and decides, and may
   * be asked twice: nothing is locked or created for a change that turns out to write nothing.
   */
  change<Reply>(decide: () => Promise<Decision<Reply>>): Promise<Reply>;
}

export interface StoredFolder {
  readonly path: string;
  /** `name` may lead into a folder of this one. Larger files are refused, when reading and when writing. */
  file(name: string, maxBytes: number): StoredFile;
  /** The names in a folder of this one; none when it is missing. */
  list(name: string): Promise<readonly string[]>;
  /** Settles when the changes asked for so far are through. */
  changesDone(): Promise<void>;
}

/**
 * `inside`: the part of the way that others may have made, and which must therefore hold no link. The folder before it is a
 * person's own: it is never made, and where it is gone nothing can be written.
 */
export function storedFolder(base: string, inside = '', io: StoreIo = defaultIO()): StoredFolder {
  const top = resolve(base);
  const folder = join(top, inside);
  const queue = `${fileIdentityKey(top)}/${inside}`;

  /** Fails when a folder between the top and this path is a link. */
  function refuseLinks(path: string): void {
    const parent = dirname(path);
    if (parent.length <= top.length) return;
    refuseLinks(parent);
    const status = lstatSync(parent, { throwIfNoEntry: false });
    if (status && !status.isDirectory()) throw new Error(`${parent} 不是普通文件夹`);
  }

  function file(name: string, maxBytes: number): StoredFile {
    const path = join(folder, name);

    async function readBytes(): Promise<Buffer> {
      refuseLinks(path);
      return io.readFile(path, maxBytes);
    }

    async function replace(target: string, content: Content, room: string): Promise<string> {
      const unfinished = join(room, 'new.tmp');
      await io.writeFile(unfinished, content);
      const written = lstatSync(unfinished, { bigint: true });
      if (written.size > maxBytes) throw new Error(`内容超过 ${maxBytes / 1024 / 1024} MiB，没有写入`);
      const old = lstatSync(target, { throwIfNoEntry: false });
      if (old?.isFile() && old.mode !== Number(written.mode)) chmodSync(unfinished, old.mode & 0o777);
      await io.rename(unfinished, target);
      return stampOf(written);
    }

    return {
      read: () => foundOrNot(readBytes),
      readText: () => foundOrNot(async () => (await readBytes()).toString()),
      stamp() {
        try {
          return stampOf(lstatSync(path, { bigint: true }));
        } catch {
          return null;
        }
      },
      change: (decide) =>
        enqueue(queue, async () => {
          const first = await decide();
          if (first.content === undefined) return first.reply;
          refuseLinks(path);
          if (inside && !existsSync(top)) throw new Error(`${top} 已不在原来的位置`);
          if (!existsSync(dirname(path))) await io.mkdir(dirname(path));
          return withFolderLock(folder, async (room) => {
            const { reply, content, keepOld, onWritten } = await decide();
            if (content === undefined) return reply;
            if (keepOld) {
              // Named by its content: no copy replaces another, and the same file is kept once.
              const bytes = await readBytes();
              await replace(besideFile(path, `.newer-${fnv1a(bytes.toString())}`), [bytes], room);
            }
            const stamp = await replace(path, content, room);
            onWritten?.(stamp);
            return reply;
          });
        }),
    };
  }

  return {
    path: folder,
    file,
    changesDone: () => queuedStepsEnded(queue),
    async list(name) {
      const path = join(folder, name);
      const found = await foundOrNot(async () => {
        refuseLinks(join(path, '-'));
        return io.readdir(path);
      });
      return found.found ? found.content : [];
    },
  };
}

/** Most file systems allow a name 255 bytes, which a long Chinese name reaches without any ending. */
const MAX_NAME_BYTES = 255;

function besideFile(path: string, ending: string): string {
  const name = basename(path);
  const fits = Buffer.byteLength(name + ending) <= MAX_NAME_BYTES;
  return join(dirname(path), (fits ? name : fnv1a(name)) + ending);
}
