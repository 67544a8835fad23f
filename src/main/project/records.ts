/**
 * Where what is kept about a file lies. A window's folder keeps new records. Older ones are found wherever a folder above
 * the file has them, so that they are there whichever way the file is opened. That is asked once for each open file and
 * holds for all windows that show it.
 */

import { realpathSync } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { PageId } from '../../bridge/transport.ts';
import { mayFail } from '../../core/app/faults.ts';
import { pathIdentityKey } from '../../core/project/identity.ts';
import { relativeInProject } from '../../core/project/paths.ts';
import { PROJECT_DIR } from '../../core/project/stored-files.ts';
import { enqueue } from '../stored/write-queue.ts';
import { type FileMarks, joinedMarks, type OtherMarks } from './joined-marks.ts';
import { RECORD_KINDS, type RecordName } from './record-kinds.ts';
import type { ProjectStore } from './store.ts';

/**
 * Reads or changes one kind of record. `path`: the one by which the store knows the file. What is asked about one kind is
 * done one after another: who reads finds what every window, also one that just closed, has saved before.
 *
 * Fails for records in the file's folders when the file isn't there: the folder was renamed, or its disk taken away, and
 * what is in its place says nothing about the file.
 */
export type FileRecords = <Reply>(
  kind: RecordName,
  use: (store: ProjectStore, path: string) => Promise<Reply>,
) => Promise<Reply>;

export interface RecordsContext {
  now(): number;
  /** The folder whose store keeps new records of this file. */
  rootFor(page: PageId, path: string): string | null;
  storeOfRoot(page: PageId, root: string | null): ProjectStore;
  hasState(root: string): Promise<boolean>;
}

/** A folder whose store may know the file, by this path. */
interface Keeper {
  readonly root: string | null;
  readonly path: string;
  readonly hasConfig: boolean;
}

interface Place extends Pick<Keeper, 'root' | 'path'> {
  /** In place of the store's own, where others have marks of the file too. */
  readonly marks?: FileMarks;
}

/** Where the records of an open file lie. */
interface Found {
  /** The first one keeps new records. */
  keepers: Promise<readonly Keeper[]>;
  findKeepers(): Promise<readonly Keeper[]>;
  readonly places: Map<RecordName, Place>;
}

interface OpenFile {
  /** Without links. */
  readonly real: string;
  readonly key: string;
  readonly windows: Set<PageId>;
  /** Their fog still stands on the lines of before: what they tell of it is void until they have read it again. */
  readonly withOldFog: Set<PageId>;
  /** Null until a window asks for a record. */
  found: Found | null;
}

export class OpenFiles {
  readonly #context: RecordsContext;
  /** The open files, each by its real path, and by every other one that it was opened by. */
  readonly #files = new Map<string, OpenFile>();

  constructor(context: RecordsContext) {
    this.#context = context;
  }

  /** `isShown`: the answer is remembered for this window until it leaves the file. */
  recordsOf(page: PageId, path: string, isShown: boolean): FileRecords {
    const file = this.#fileAt(page, path, isShown);
    file.found ??= lookFor(this.#context.rootFor(page, path), [path, file.real]);
    const { key, found } = file;
    return (kind, use) =>
      enqueue(`${kind} ${key}`, async () => {
        if (RECORD_KINDS[kind].isInFolder && !(await exists(path))) throw new Error('文件已不在原来的位置');
        const place = found.places.get(kind) ?? (await this.#find(page, kind, await found.keepers));
        found.places.set(kind, place);
        return use({ ...this.#context.storeOfRoot(page, place.root), ...place.marks }, place.path);
      });
  }

  identityOf(path: string): string | undefined {
    return this.#files.get(pathIdentityKey(path))?.key;
  }

  /** The file was read anew. Where a link leads to another one by now, each of the two has records of its own. */
  async readAgain(path: string): Promise<void> {
    const written = pathIdentityKey(path);
    if (!this.#files.has(written)) return;
    const real = await realpath(path).catch(mayFail);
    const before = this.#files.get(written);
    if (real === null || !before || pathIdentityKey(real) === before.key) return;
    const file = this.#fileOf(real);
    // Nobody knows which of them show it by this path. Each leaves both.
    for (const page of before.windows) file.windows.add(page);
    for (const each of [written, file.key]) this.#files.set(each, file);
    // Whoever shows that one by another path looks for them by it.
    before.found = null;
  }

  /** Lines move in the file, and the stored fog with them. The windows that show it don't know yet. */
  moveFog(path: string): void {
    const file = this.#files.get(pathIdentityKey(path));
    for (const page of file?.windows ?? []) file!.withOldFog.add(page);
  }

  hasOldFog(page: PageId, path: string): boolean {
    return this.#files.get(pathIdentityKey(path))?.withOldFog.has(page) ?? false;
  }

  fogRead(page: PageId, path: string): void {
    this.#files.get(pathIdentityKey(path))?.withOldFog.delete(page);
  }

  /** The window shows something else: what nobody shows is looked for anew. */
  leave(page: PageId): void {
    for (const [key, { windows, withOldFog }] of this.#files) {
      windows.delete(page);
      withOldFog.delete(page);
      if (windows.size === 0) this.#files.delete(key);
    }
  }

  /** Records have come into folders by other ways: each place is looked for anew. */
  lookAgain(): void {
    for (const { found } of new Set(this.#files.values())) {
      if (!found) continue;
      found.keepers = found.findKeepers();
      found.places.clear();
    }
  }

  #fileAt(page: PageId, path: string, isShown: boolean): OpenFile {
    const written = pathIdentityKey(path);
    const file = this.#files.get(written) ?? this.#fileOf(realPathOf(path));
    if (isShown) for (const each of [written, file.key]) this.#files.set(each, file);
    if (isShown) file.windows.add(page);
    return file;
  }

  #fileOf(real: string): OpenFile {
    const key = pathIdentityKey(real);
    return this.#files.get(key) ?? { real, key, windows: new Set(), withOldFog: new Set(), found: null };
  }

  async #find(page: PageId, name: RecordName, keepers: readonly Keeper[]): Promise<Place> {
    const kind = RECORD_KINDS[name];
    const { hasState, storeOfRoot, now } = this.#context;
    const storeOf = ({ root }: Keeper) => storeOfRoot(page, root);
    const found: Keeper[] = [];
    for (const keeper of keepers) {
      const { root, hasConfig } = keeper;
      if (!(kind.isInFolder ? hasConfig : root === null || (await hasState(root)))) continue;
      if (!(await kind.isKept(storeOf(keeper), keeper.path))) continue;
      if (name !== 'annotations') return keeper;
      found.push(keeper);
    }
    const [inUse = keepers[0]!, ...others] = found;
    if (others.length === 0) return inUse;
    const marks = others.map((other): OtherMarks => ({ store: storeOf(other), path: other.path }));
    return { ...inUse, marks: joinedMarks(storeOf(inUse), marks, now()) };
  }
}

function lookFor(own: string | null, paths: readonly [written: string, real: string]): Found {
  const findKeepers = () => keepersOf(own, paths);
  return { keepers: findKeepers(), findKeepers, places: new Map() };
}

/** The folder for new records, then those above the file, the nearest first: as its path is written, then as it really is. */
async function keepersOf(
  own: string | null,
  [written, real]: readonly [string, string],
): Promise<readonly Keeper[]> {
  if (own === null) return [{ root: null, path: written, hasConfig: true }];
  const places = [
    { root: own, path: written },
    ...[...new Set([written, real])].flatMap((path) => foldersAbove(path).map((root) => ({ root, path }))),
  ];
  const found = await Promise.all(places.map((place) => keeperAt(place, place.root === own)));
  // One folder has several names. Its own files are the same by all of them, its reading state isn't.
  const seen = new Set<string>();
  return found.map(({ identity, ...keeper }) => {
    const isSeen = seen.has(identity);
    seen.add(identity);
    return isSeen ? { ...keeper, hasConfig: false } : keeper;
  });
}

function foldersAbove(path: string): string[] {
  const folders: string[] = [];
  for (let at = dirname(path); at !== folders.at(-1); at = dirname(at)) folders.push(at);
  return folders.filter((folder) => relativeInProject(folder, path));
}

async function keeperAt(
  place: { readonly root: string; readonly path: string },
  isOwn: boolean,
): Promise<Keeper & { readonly identity: string }> {
  const { root, path } = place;
  const [folder, hasConfig] = await Promise.all([
    stat(root, { bigint: true }).catch(mayFail),
    exists(join(root, PROJECT_DIR)),
  ]);
  const isTrusted = isOwn || (folder !== null && !isOpenToAll(root, folder.mode));
  const identity = `${folder?.ino ? `${folder.dev}:${folder.ino}` : root} ${relativeInProject(root, path)}`;
  return { ...place, hasConfig: hasConfig && isTrusted, identity };
}

/** Where anybody may create files, others can put records of any file below. */
function isOpenToAll(folder: string, mode: bigint): boolean {
  if (process.platform !== 'win32') return (mode & 0o002n) !== 0n;
  return pathIdentityKey(folder) === pathIdentityKey(`${process.env.SystemDrive ?? 'C:'}\\`);
}

const exists = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  );

function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}
