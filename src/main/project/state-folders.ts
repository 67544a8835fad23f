/**
 * Whose reading state each state folder holds. A state folder is named after the path of a person's folder; a note in it
 * tells which folder that is on the disk, so that one which was moved or renamed finds its reading state again.
 */

import { lstatSync, readdirSync, renameSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mayFail } from '../../core/app/faults.ts';
import { STATE_DIR, STATE_ROOT_FILENAME, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { fileText, isRecord, parseJson } from '../../core/project/stored-json.ts';
import { readOrdinarySync } from '../ordinary-file.ts';
import { storedFolder } from '../stored/stored-folder.ts';
import { workspaceStateId } from './frame.ts';

/** What is known of a person's folder. Numbers are texts here: they are larger than JSON's. */
interface StateRoot {
  readonly path: string;
  readonly device: string;
  readonly inode: string;
  /** When the folder was made, in nanoseconds: numbers of deleted folders, and of other disks, are given again. */
  readonly created: string;
}

interface StateFolder {
  readonly folder: string;
  /** The path of the person's folder, as it was last known. */
  readonly path: string;
}

export class StateFolders {
  readonly #folder: string;
  /** By the folder on the disk. Read when it is needed first. */
  #known: Map<string, StateFolder> | null = null;
  readonly #noted = new Set<string>();

  constructor(userDataDir: string) {
    this.#folder = join(userDataDir, STATE_DIR);
  }

  /** Whether there is reading state of this folder, also from before the folder was moved. */
  async has(root: string): Promise<boolean> {
    const folder = join(this.#folder, workspaceStateId(root));
    return !isGone(folder) || this.#claim(await rootAt(root), folder);
  }

  /** At once: nobody may begin new reading state between the question and the answer. */
  #claim(now: StateRoot | null, folder: string): boolean {
    if (!isGone(folder)) return true;
    if (!now) return false;
    this.#known ??= this.#read();
    const before = this.#known.get(identityOf(now));
    if (!before || !isGone(before.path)) return false;
    try {
      renameSync(before.folder, folder);
      this.#known.set(identityOf(now), { folder, path: now.path });
      return true;
    } catch {
      return false;
    }
  }

  /** To be called after reading state of this folder was written. */
  async note(root: string): Promise<void> {
    const id = workspaceStateId(root);
    if (this.#noted.has(id)) return;
    const now = await rootAt(root);
    if (!now) return;
    const file = storedFolder(join(this.#folder, id)).file(STATE_ROOT_FILENAME, STORED_MAX_BYTES.record);
    const content = fileText(now);
    const isNoted = await file
      .change(async () => {
        const read = await file.readText();
        return read.found && read.content === content ? { reply: true } : { reply: true, content };
      })
      .catch(() => false);
    if (!isNoted) return;
    this.#noted.add(id);
    this.#known?.set(identityOf(now), { folder: join(this.#folder, id), path: root });
  }

  /** At once, too: through the thread pool, the first file would wait several times as long. */
  #read(): Map<string, StateFolder> {
    const known = new Map<string, StateFolder>();
    for (const id of isGone(this.#folder) ? [] : readdirSync(this.#folder)) {
      const folder = join(this.#folder, id);
      const root = readRoot(join(folder, STATE_ROOT_FILENAME));
      if (root) known.set(identityOf(root), { folder, path: root.path });
    }
    return known;
  }
}

function readRoot(file: string): StateRoot | null {
  try {
    const parsed = parseJson(readOrdinarySync(file, STORED_MAX_BYTES.record).toString());
    const isRoot = parsed.ok && isRecord(parsed.value) && typeof parsed.value.path === 'string';
    return isRoot ? (parsed.value as unknown as StateRoot) : null;
  } catch {
    // An earlier version has left no such file.
    return null;
  }
}

const identityOf = ({ device, inode, created }: StateRoot) => `${device}:${inode}:${created}`;

/** Null for no folder, and where the file system doesn't tell folders apart. */
async function rootAt(path: string): Promise<StateRoot | null> {
  const status = await stat(path, { bigint: true }).catch(mayFail);
  if (!status?.isDirectory() || !status.ino || !status.birthtimeNs) return null;
  const { dev, ino, birthtimeNs } = status;
  return { path, device: `${dev}`, inode: `${ino}`, created: `${birthtimeNs}` };
}

function isGone(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) === undefined;
  } catch {
    return false;
  }
}
