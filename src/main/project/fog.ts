/**
 * The fog progress of a workspace's files. All of it lies in one large file, which is parsed again only when it is
 * another one than the store knows; turning it into parts gives way to other requests.
 */

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FogBlob } from '../../core/fog/blob.ts';
import { changedFog, type FogChange } from '../../core/fog/change.ts';
import { FOG_FILENAME, STORED_MAX_BYTES } from '../../core/project/files.ts';
import { FOG_FILE_VERSION, type ParsedFog, parseFogFile } from '../../core/project/fog-file.ts';
import { type StoredMap, storedMap } from '../../core/project/json.ts';
import { type FogPart, fogPart, memberOf, serializeFogFile, splitFogFile } from './fog-parts.ts';
import type { StoreFrame } from './frame.ts';

/** Milliseconds of work after which other requests get their turn. */
const SLICE_MS = 8;

export interface FogFile {
  readonly parts: Readonly<StoredMap<FogPart>>;
  readonly state: ParsedFog['state'];
  readonly version: number;
}

export interface FogOperations {
  readFogs(): Promise<FogFile>;
  /** As the file holds it: whoever reads the progress skips what it can't understand. */
  readFog(path: string): Promise<FogBlob | null>;
  /**
   * Null removes the entry. True also when there was nothing to write; false when the document has no key, the
   * file is damaged or the write failed.
   */
  writeFog(path: string, blob: unknown): Promise<boolean>;
  /** Lays what a window has done over what is stored by now. Answers as `writeFog`. */
  changeFog(path: string, change: FogChange): Promise<boolean>;
}

export function fogOperations(frame: StoreFrame): FogOperations {
  const file = frame.state.file(FOG_FILENAME, STORED_MAX_BYTES.fog);
  let known: (FogFile & { readonly stamp: string }) | null = null;

  async function readFogs(): Promise<FogFile> {
    // Taken before the text: should the file change in between, the stamp is the older one and is not trusted again.
    const stamp = file.stamp();
    if (known && known.stamp === stamp) return known;
    const read = await file.read();
    if (!read.found) {
      const state = read.failure === null ? 'none' : 'corrupted';
      return { parts: storedMap(), state, version: FOG_FILE_VERSION };
    }
    const fogs = (await cutFile(read.content)) ?? (await parseFile(read.content));
    if (stamp !== null) known = { ...fogs, stamp };
    return fogs;
  }

  /** `next` answers the file's new part, or none to remove it. */
  async function write(
    path: string,
    next: (key: string, stored: FogPart | undefined) => FogPart | undefined,
  ): Promise<boolean> {
    const key = path ? frame.viewKeyFor(path) : null;
    if (key === null) return false;
    /** A change is decided twice, mostly on the same part. */
    let decided: { readonly from: FogPart | undefined; readonly to: FogPart | undefined } | null = null;
    return frame.changeState(FOG_FILENAME, file, async () => {
      const { parts, state, version } = await readFogs();
      if (state === 'corrupted') throw new Error('fog.json 已损坏，拒绝覆写以保留原始数据');
      const stored = parts[key];
      if (!decided || decided.from !== stored) decided = { from: stored, to: next(key, stored) };
      const part = decided.to;
      if (part ? stored?.equals(part) : !stored) return { reply: true };
      const changed = storedMap(parts);
      if (part) changed[key] = part;
      else delete changed[key];
      const isEmpty = Object.keys(changed).length === 0;
      return {
        reply: true,
        content: serializeFogFile(changed),
        keepOld: version > FOG_FILE_VERSION,
        onWritten(stamp) {
          known = { parts: changed, state: isEmpty ? 'empty' : 'ok', version: FOG_FILE_VERSION, stamp };
        },
      };
    });
  }

  return {
    readFogs,
    async readFog(path) {
      const key = path ? frame.viewKeyFor(path) : null;
      const part = key === null ? undefined : (await readFogs()).parts[key];
      const blob = part ? memberOf(part)[1] : null;
      return typeof blob === 'object' ? (blob as FogBlob | null) : null;
    },
    writeFog: (path, blob) => write(path, (key) => (blob == null ? undefined : fogPart(key, blob))),
    changeFog: (path, change) =>
      write(path, (key, stored) => fogPart(key, changedFog(stored && memberOf(stored)[1], change))),
  };
}

/** The usual way: takes a file in the written form apart, a member at a time. Null for any other file. */
async function cutFile(bytes: Buffer): Promise<FogFile | null> {
  const parts = storedMap<FogPart>();
  const giveWay = turns();
  for (const part of splitFogFile(bytes)) {
    try {
      parts[memberOf(part)[0]] = part;
    } catch {
      return null;
    }
    await giveWay();
  }
  return Object.keys(parts).length > 0 ? { parts, state: 'ok', version: FOG_FILE_VERSION } : null;
}

/** For a damaged file, and for one that another program or a person wrote. */
async function parseFile(bytes: Buffer): Promise<FogFile> {
  const { map, state, version } = parseFogFile(bytes.toString());
  const parts = storedMap<FogPart>();
  const giveWay = turns();
  for (const [key, blob] of Object.entries(map)) {
    parts[key] = fogPart(key, blob);
    await giveWay();
  }
  return { parts, state, version };
}

/** Called between pieces of long work: lets other requests run once a slice of time is over. */
function turns(): () => Promise<void> {
  let sliceEnd = performance.now() + SLICE_MS;
  return async () => {
    if (performance.now() < sliceEnd) return;
    await nextTurn();
    sliceEnd = performance.now() + SLICE_MS;
  };
}
