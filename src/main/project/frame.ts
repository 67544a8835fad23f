/**
 * What every operation of a project store stands on: where its files lie, the key of a document, and the one way
 * to write. Nothing is created before the first real write, so reading a folder leaves it as it was.
 */

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import { versionSoon } from '../../bigfile/file-version.ts';
import { messageOf } from '../../core/app/faults.ts';
import { looseKey } from '../../core/project/file-keys.ts';
import { foldCase, relativeInProject, toPosix } from '../../core/project/paths.ts';
import { PROJECT_DIR, STATE_DIR, STATE_LOOSE } from '../../core/project/stored-files.ts';
import type { StoreIo } from '../stored/io.ts';
import { type Decision, type StoredFile, type StoredFolder, storedFolder } from '../stored/stored-folder.ts';

export interface StoreOptions {
  readonly userDataDir: string;
  readonly io?: StoreIo;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
  readonly logError?: (message: string) => void;
  /** Reading state of this folder was written. */
  readonly onStateWritten?: (root: string) => Promise<void>;
}

export interface StoreFrame {
  /** The workspace folder exactly as it was given; null for documents that belong to none. */
  readonly root: string | null;
  readonly userDataDir: string;
  now(): number;
  hasProject(): boolean;
  /** The configuration folder inside the root. */
  projectDir(): string | null;
  /** Where configuration lies, also without a root. */
  readonly config: StoredFolder;
  /** Where reading state lies. */
  readonly state: StoredFolder;
  /** Settles when the changes asked for so far are through: what is read then holds them. */
  changesDone(): Promise<unknown>;
  stateId(): string;
  stateDir(): string;
  /** The document's key in every stored file; null for the root itself and for anything outside it. */
  viewKeyFor(path: string): string | null;
  /** Changes a file. A change that fails is logged and answered with false. */
  change<T>(tag: string, file: StoredFile, decide: () => Promise<Decision<T>>): Promise<T | false>;
  /** The same for a file of reading state. */
  changeState<T>(tag: string, file: StoredFile, decide: () => Promise<Decision<T>>): Promise<T | false>;
}

export function storeFrame(root: string | null, options: StoreOptions): StoreFrame {
  const { userDataDir, io, now = Date.now, logError = console.error } = options;
  const stateId = workspaceStateId(root);
  const config =
    root === null
      ? storedFolder(join(userDataDir, PROJECT_DIR), '', io)
      : storedFolder(root, PROJECT_DIR, io);
  const state = storedFolder(join(userDataDir, STATE_DIR, stateId), '', io);

  async function change<T>(tag: string, file: StoredFile, decide: () => Promise<Decision<T>>) {
    try {
      return await file.change(decide);
    } catch (error) {
      logError(`[${tag}] 写入失败：${messageOf(error)}`);
      return false;
    }
  }

  return {
    root,
    userDataDir,
    now,
    hasProject: () => root !== null,
    projectDir: () => (root === null ? null : config.path),
    config,
    state,
    changesDone: () => Promise.all([config.changesDone(), state.changesDone()]),
    stateId: () => stateId,
    stateDir: () => state.path,
    viewKeyFor: (path) => (root === null ? looseKey(path) : relativeInProject(root, path) || null),
    change,
    async changeState<T>(tag: string, file: StoredFile, decide: () => Promise<Decision<T>>) {
      let isWritten = false;
      const reply = await change<T | false>(tag, file, async () => {
        // The folder was moved, and its reading state has gone with it: begun anew here, it would be in the way later.
        if (root !== null && !existsSync(state.path) && !(await isThere(root))) return { reply: false };
        const decision = await decide();
        isWritten = decision.content !== undefined;
        return decision;
      });
      if (isWritten && reply !== false && root !== null) await options.onStateWritten?.(root);
      return reply;
    },
  };
}

/** Asks without holding up any window: the folder may lie on a share that hangs. */
const isThere = (folder: string) =>
  inDiskTurn(folder, () => versionSoon(folder)).then((found) => found !== null);

/** The name of a workspace's state folder. */
export function workspaceStateId(root: string | null): string {
  if (root === null) return STATE_LOOSE;
  return createHash('sha1')
    .update(foldCase(toPosix(root)))
    .digest('hex')
    .slice(0, 12);
}
