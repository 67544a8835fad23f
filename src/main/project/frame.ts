/**
 * What every operation of a project store stands on: where its files lie, the key of a document, and the one way
 * to write. Nothing is created before the first real write, so reading a folder leaves it as it was.
 */

import { createHash } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { fnv1a } from '../../core/project/digest.ts';
import { PROJECT_DIR, STATE_DIR, STATE_LOOSE } from '../../core/project/files.ts';
import { pathIdentityKey } from '../../core/project/identity.ts';
import { messageOf } from '../../core/project/json.ts';
import { looseKey } from '../../core/project/keys.ts';
import { foldCase, relativeInProject, toPosix } from '../../core/project/paths.ts';
import { defaultIO, type StoreIo } from './io.ts';
import { enqueue } from './write-queue.ts';

export interface StoreOptions {
  readonly userDataDir: string;
  readonly io?: StoreIo;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
  readonly logError?: (message: string) => void;
}

export interface StoreFrame {
  /** The workspace folder exactly as it was given; null for documents that belong to none. */
  readonly root: string | null;
  readonly userDataDir: string;
  readonly io: StoreIo;
  now(): number;
  hasProject(): boolean;
  /** The configuration folder inside the root. */
  projectDir(): string | null;
  /** Where configuration lies, also without a root. */
  configDir(): string;
  stateId(): string;
  stateDir(): string;
  /** The document's key in every stored file; null for the root itself and for anything outside it. */
  viewKeyFor(path: string): string | null;
  /** Runs a step alone among the folder's writes. A step that throws is logged and answered with false. */
  serialize<T>(tag: string, step: () => Promise<T>): Promise<T | false>;
  /** Creates the folder if need be and replaces the file as a whole; answers the new file's stamp. */
  writeWhole(path: string, text: string | Iterable<string | Buffer>): Promise<string>;
  /** Keeps a copy of a file that a newer version of the program wrote, before it is written in the present form. */
  keepNewer(path: string): Promise<void>;
}

export function storeFrame(root: string | null, options: StoreOptions): StoreFrame {
  const { userDataDir, io = defaultIO(), now = Date.now, logError = console.error } = options;
  const queue = pathIdentityKey(root ?? userDataDir);
  const configDir = join(root ?? userDataDir, PROJECT_DIR);
  const stateId = workspaceStateId(root);

  async function writeWhole(path: string, text: string | Iterable<string | Buffer>): Promise<string> {
    const temporary = besideFile(path, '.tmp');
    await io.mkdir(dirname(path));
    await io.writeFile(temporary, text);
    const stamp = await io.stamp(temporary);
    await io.rename(temporary, path);
    return stamp;
  }

  return {
    root,
    userDataDir,
    io,
    now,
    hasProject: () => root !== null,
    projectDir: () => (root === null ? null : configDir),
    configDir: () => configDir,
    stateId: () => stateId,
    stateDir: () => join(userDataDir, STATE_DIR, stateId),
    viewKeyFor: (path) => (root === null ? looseKey(path) : relativeInProject(root, path) || null),
    writeWhole,
    async serialize(tag, step) {
      try {
        return await enqueue(queue, step);
      } catch (error) {
        logError(`[${tag}] 写入失败：${messageOf(error)}`);
        return false;
      }
    },
    async keepNewer(path) {
      // Named by its content: no copy replaces another, and the same file is kept once.
      const bytes = await io.readFile(path);
      await writeWhole(besideFile(path, `.newer-${fnv1a(bytes.toString())}`), [bytes]);
    },
  };
}

/** The name of a workspace's state folder. */
export function workspaceStateId(root: string | null): string {
  if (root === null) return STATE_LOOSE;
  return createHash('sha1')
    .update(foldCase(toPosix(root)))
    .digest('hex')
    .slice(0, 12);
}

/** Most file systems allow a name 255 bytes, which a long Chinese name reaches without any ending. */
const MAX_NAME_BYTES = 255;

function besideFile(path: string, ending: string): string {
  const name = basename(path);
  const fits = Buffer.byteLength(name + ending) <= MAX_NAME_BYTES;
  return join(dirname(path), (fits ? name : fnv1a(name)) + ending);
}
