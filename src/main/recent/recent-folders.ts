/**
 * What the person was reading last: the ten most recent workspaces, each with its file and position. Kept in one small
 * file that is whole at every moment. Changes happen one after another in the order of the calls, and a failed write
 * costs nothing but itself: the next one carries the whole list again.
 */
import { messageOf } from '../../core/app/faults.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { fileText, isRecord, parseJson } from '../../core/project/stored-json.ts';
import { type StoredFile, storedFolder } from '../stored/stored-folder.ts';

const FILENAME = 'session.json';
const VERSION = 1;
const MAX_RECENT = 10;

export interface RecentFolder {
  /** The workspace root exactly as it was recorded: two spellings are two workspaces. */
  readonly root: string;
  readonly filePath: string | null;
  readonly position: ReadingPosition | null;
  /** Milliseconds since the epoch. */
  readonly lastActive: number;
}

interface Stored {
  readonly version: unknown;
  /** The last recorded first. */
  readonly recent: readonly RecentFolder[];
}

export class RecentFolders {
  readonly #file: StoredFile;
  readonly #now: () => number;
  #data: Promise<Stored> | undefined;
  #queue: Promise<unknown> = Promise.resolve();

  constructor(userDataDir: string, now: () => number = Date.now) {
    this.#file = storedFolder(userDataDir).file(FILENAME, STORED_MAX_BYTES.record);
    this.#now = now;
  }

  /** Puts the workspace first, in place of what was known of it. Without a root there is nothing to record. */
  async recordActivity({
    root,
    filePath = null,
    position = null,
  }: Partial<Omit<RecentFolder, 'lastActive'>>): Promise<true | undefined> {
    if (!root) return;
    return this.#change(({ version, recent }) => {
      const entry = { root, filePath, position, lastActive: this.#now() };
      return { version, recent: [entry, ...without(recent, root)].slice(0, MAX_RECENT) };
    });
  }

  async getMostRecent(): Promise<RecentFolder | null> {
    return (await this.#load()).recent[0] ?? null;
  }

  async getRecent(): Promise<RecentFolder[]> {
    return [...(await this.#load()).recent];
  }

  /** Completes once every change so far has been written. */
  async flush(): Promise<true> {
    await this.#queue;
    return true;
  }

  #load(): Promise<Stored> {
    this.#data ??= this.#file
      .readText()
      .then((read) => (read.found ? parseStored(read.content) : nothingStored()));
    return this.#data;
  }

  #change(step: (data: Stored) => Stored): Promise<true> {
    const change = this.#queue.then(async (): Promise<true> => {
      const data = step(await this.#load());
      this.#data = Promise.resolve(data);
      await this.#write(data).catch((error) => console.error(`[session] 保存失败：${messageOf(error)}`));
      return true;
    });
    this.#queue = change;
    return change;
  }

  async #write(data: Stored): Promise<void> {
    await this.#file.change(async () => ({ reply: undefined, content: fileText(data) }));
  }
}

const nothingStored = (): Stored => ({ version: VERSION, recent: [] });

const without = (recent: readonly RecentFolder[], root: string) =>
  recent.filter((entry) => entry.root !== root);

/** Keeps the order and the fields of the stored entries; what names no workspace is dropped. */
function parseStored(text: string): Stored {
  const parsed = parseJson(text);
  if (!parsed.ok || !isRecord(parsed.value) || !Array.isArray(parsed.value.recent)) return nothingStored();
  const { version, recent } = parsed.value;
  return { version: version ?? VERSION, recent: recent.filter(namesWorkspace) };
}

function namesWorkspace(entry: unknown): entry is RecentFolder {
  return isRecord(entry) && typeof entry.root === 'string' && entry.root !== '';
}
