/**
 * What the person was reading last: the ten most recent workspaces, each with its file and position. Kept in one small
 * file that is whole at every moment. Changes happen one after another in the order of the calls, and a failed write
 * costs nothing but itself: the next one carries the whole list again.
 */
import { STORED_MAX_BYTES } from '../../core/project/files.ts';
import { fileText, isRecord, messageOf, parseJson } from '../../core/project/json.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { type StoredFile, storedFolder } from '../stored/stored-folder.ts';

const SESSION_FILENAME = 'session.json';
const SESSION_VERSION = 1;
const MAX_RECENT = 10;

export interface SessionEntry {
  /** The workspace root exactly as it was recorded: two spellings are two workspaces. */
  readonly root: string;
  readonly filePath: string | null;
  readonly position: ReadingPosition | null;
  /** Milliseconds since the epoch. */
  readonly lastActive: number;
}

interface SessionData {
  readonly version: unknown;
  /** The last recorded first. */
  readonly recent: readonly SessionEntry[];
}

export class SessionStore {
  readonly #file: StoredFile;
  readonly #now: () => number;
  #data: Promise<SessionData> | undefined;
  #queue: Promise<unknown> = Promise.resolve();

  constructor(userDataDir: string, now: () => number = Date.now) {
    this.#file = storedFolder(userDataDir).file(SESSION_FILENAME, STORED_MAX_BYTES.record);
    this.#now = now;
  }

  /** Puts the workspace first, in place of what was known of it. Without a root there is nothing to record. */
  async recordActivity({
    root,
    filePath = null,
    position = null,
  }: Partial<Omit<SessionEntry, 'lastActive'>>): Promise<true | undefined> {
    if (!root) return;
    return this.#change(({ version, recent }) => {
      const entry = { root, filePath, position, lastActive: this.#now() };
      return { version, recent: [entry, ...without(recent, root)].slice(0, MAX_RECENT) };
    });
  }

  async getMostRecent(): Promise<SessionEntry | null> {
    return (await this.#load()).recent[0] ?? null;
  }

  async getRecent(): Promise<SessionEntry[]> {
    return [...(await this.#load()).recent];
  }

  /** Completes once every change so far has been written. */
  async flush(): Promise<true> {
    await this.#queue;
    return true;
  }

  #load(): Promise<SessionData> {
    this.#data ??= this.#file
      .readText()
      .then((read) => (read.found ? parseSession(read.content) : emptySession()));
    return this.#data;
  }

  #change(step: (data: SessionData) => SessionData): Promise<true> {
    const change = this.#queue.then(async (): Promise<true> => {
      const data = step(await this.#load());
      this.#data = Promise.resolve(data);
      await this.#write(data).catch((error) => console.error(`[session] 保存失败：${messageOf(error)}`));
      return true;
    });
    this.#queue = change;
    return change;
  }

  async #write(data: SessionData): Promise<void> {
    await this.#file.change(async () => ({ reply: undefined, content: fileText(data) }));
  }
}

const emptySession = (): SessionData => ({ version: SESSION_VERSION, recent: [] });

const without = (recent: readonly SessionEntry[], root: string) =>
  recent.filter((entry) => entry.root !== root);

/** Keeps the order and the fields of the stored entries; what names no workspace is dropped. */
function parseSession(text: string): SessionData {
  const parsed = parseJson(text);
  if (!parsed.ok || !isRecord(parsed.value) || !Array.isArray(parsed.value.recent)) return emptySession();
  const { version, recent } = parsed.value;
  return { version: version ?? SESSION_VERSION, recent: recent.filter(namesWorkspace) };
}

function namesWorkspace(entry: unknown): entry is SessionEntry {
  return isRecord(entry) && typeof entry.root === 'string' && entry.root !== '';
}
