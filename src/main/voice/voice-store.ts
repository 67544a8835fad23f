/**
 * The voices folder: one folder for each installed voice, with its manifest, and the choice of the default voice. An id
 * that comes from outside never leads out of it.
 */

import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import type { InstalledSnapshot, VoiceManifest } from '../../bridge/families/voices.ts';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { isRecord, parseJson } from '../../core/project/stored-json.ts';
import { refusalOfVoiceId, type VoicePackage } from '../../core/voice/catalog.ts';
import { dirSize } from '../app/folder-size.ts';
import { LOCK_DIR } from '../stored/folder-lock.ts';
import { type StoredFile, storedFolder } from '../stored/stored-folder.ts';

export const voicesRoot = (userDataDir: string): string => path.resolve(userDataDir, 'voices');

/** Fails with a sentence for an id that can't name a folder. */
export function voiceDirOf(voicesDir: string, id: string): string {
  const refusal = refusalOfVoiceId(String(id));
  if (refusal !== null) throw new Error(refusal);
  return path.join(voicesDir, id);
}

const record = (voicesDir: string, name: string) =>
  storedFolder(voicesDir).file(name, STORED_MAX_BYTES.record);
const manifestOf = (voicesDir: string, id: string) => record(voicesDir, path.join(id, 'installed.json'));
const libraryOf = (voicesDir: string) => record(voicesDir, 'library.json');

export async function registerInstalled(voicesDir: string, entry: VoicePackage, now: Date): Promise<void> {
  const { id, engine, family, lang, name, sampleRate, defaultSid, speakers, version, sha256, kokoro } = entry;
  const manifest: VoiceManifest = {
    ...{ id, engine, family, lang, name, sampleRate, defaultSid },
    ...(speakers && { speakers }),
    version: version ?? null,
    sha256,
    installedAt: now.toISOString(),
    ...(kokoro && { kokoro }),
  };
  await change(manifestOf(voicesDir, id), () => manifest);
}

/** Null when the voice is not installed, for whatever reason. */
export async function readInstalled(voicesDir: string, id: string): Promise<VoiceManifest | null> {
  if (refusalOfVoiceId(id) !== null) return null;
  const manifest = await read(manifestOf(voicesDir, id));
  return manifest?.id === id ? (manifest as unknown as VoiceManifest) : null;
}

export async function installedSnapshot(voicesDir: string): Promise<InstalledSnapshot> {
  const entries = await readdir(voicesDir, { withFileTypes: true }).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  const folders = entries
    .filter((entry) => entry.isDirectory() && entry.name !== LOCK_DIR)
    .map(({ name }) => name);
  const manifests = await Promise.all(folders.map((name) => readInstalled(voicesDir, name)));
  const installed = manifests.filter((manifest) => manifest !== null);
  const defaultId = (await read(libraryOf(voicesDir)))?.defaultId;
  return {
    installed: installed.sort((a, b) => a.id.localeCompare(b.id)),
    corrupt: folders.filter((_, index) => manifests[index] === null),
    defaultId: installed.find(({ id }) => id === defaultId)?.id ?? null,
    bytes: (await dirSize(voicesDir, Number.POSITIVE_INFINITY)).bytes,
  };
}

/** Also forgets the voice as the default one. */
export async function removeVoice(voicesDir: string, id: string): Promise<void> {
  await rm(voiceDirOf(voicesDir, id), { recursive: true, force: true });
  await change(libraryOf(voicesDir), (library) =>
    library?.defaultId === id ? { ...library, defaultId: null } : null,
  );
}

/** Fails with a sentence for a voice that isn't installed. */
export async function setDefault(voicesDir: string, id: string): Promise<void> {
  voiceDirOf(voicesDir, id);
  if (!(await readInstalled(voicesDir, id))) throw new Error('该语音未安装');
  await change(libraryOf(voicesDir), (library) => ({ ...library, defaultId: id }));
}

type StoredRecord = Readonly<Record<string, unknown>>;

/** Null for what can't be read, whatever the reason. */
async function read(file: StoredFile): Promise<StoredRecord | null> {
  const found = await file.readText();
  const parsed = parseJson(found.found ? found.content : '');
  return parsed.ok && isRecord(parsed.value) ? parsed.value : null;
}

/** `next` answers null to leave the file as it is. */
function change(file: StoredFile, next: (now: StoredRecord | null) => object | null): Promise<void> {
  return file.change(async () => {
    const record = next(await read(file));
    return { reply: undefined, ...(record && { content: JSON.stringify(record, null, 2) }) };
  });
}
