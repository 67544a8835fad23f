/**
 * Whose reading state each state folder holds. A state folder is named after the path of a person's folder; a note in it
 * tells which folder that is on the disk, so that one which was moved or renamed finds its reading state again.
 */

import { lstatSync, renameSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { STATE_DIR, STATE_ROOT_FILENAME, STORED_MAX_BYTES } from '../../core/project/files.ts';
import { fileText, isRecord, parseJson } from '../../core/project/json.ts';
import { storedFolder } from '../stored/stored-folder.ts';
import { workspaceStateId } from './frame.ts';

/** As texts: the numbers are larger than JSON's. */
interface StateRoot {
  readonly path: string;
  readonly device: string;
  readonly inode: string;
  /** When the folder was made, in nanoseconds: numbers of deleted folders, and of other disks, are given again. */
  readonly created: string;
}

interface StateFolder {
  readonly id: string;
  readonly path: string;
}

export class StateFolders {
  readonly #folder: string;
  /** By the folder on the disk. Read when it is needed first. */
  #known: Promise<Map<string, StateFolder>> | null = null;
  readonly #noted = new Set<string>();

  constructor(userDataDir: string) {
    this.#folder = join(userDataDir, STATE_DIR);
  }

  /** A folder without reading state takes over its own from before it was moved. */
  async claim(root: string): Promise<void> {
    const id = workspaceStateId(root);
    if (!isGone(join(this.#folder, id))) return;
    const now = await rootAt(root);
    if (!now) return;
    this.#known ??= this.#read();
    const known = await this.#known;
    const before = known.get(identityOf(now));
    // From here on at once: nobody may begin new state between the question and the answer.
    if (!before || !isGone(join(this.#folder, id)) || !isGone(before.path)) return;
    try {
      renameSync(join(this.#folder, before.id), join(this.#folder, id));
      known.set(identityOf(now), { id, path: root });
    } catch {
      // It was removed meanwhile.
    }
  }

  /** After reading state of this folder was written. */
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
    (await this.#known)?.set(identityOf(now), { id, path: root });
  }

  async #read(): Promise<Map<string, StateFolder>> {
    const ids = await readdir(this.#folder).catch(() => []);
    const found = await Promise.all(
      ids.map(async (id): Promise<readonly [string, StateFolder][]> => {
        const file = storedFolder(join(this.#folder, id)).file(STATE_ROOT_FILENAME, STORED_MAX_BYTES.record);
        const read = await file.readText();
        const parsed = read.found ? parseJson(read.content) : null;
        if (!parsed?.ok || !isRecord(parsed.value) || typeof parsed.value.path !== 'string') return [];
        return [[identityOf(parsed.value as unknown as StateRoot), { id, path: parsed.value.path }]];
      }),
    );
    return new Map(found.flat());
  }
}

const identityOf = ({ device, inode, created }: StateRoot) => `${device}:${inode}:${created}`;

/** Null for no folder, and where the file system doesn't tell folders apart. */
async function rootAt(path: string): Promise<StateRoot | null> {
  const status = await stat(path, { bigint: true }).catch(() => null);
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
