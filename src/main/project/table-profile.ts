/** How the tables of a workspace are read: a file of the folder itself, which exists from the first real change on. */

import { join } from 'node:path';
import { CSV_FILENAME, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { type CsvProfile, emptyProfile, parseProfile, serializeProfile } from '../../table/profile.ts';
import type { FileRead } from '../stored/io.ts';
import { KnownContent } from '../stored/known-content.ts';
import type { StoreFrame } from './frame.ts';

export interface ReadProfile {
  /** Whatever could be read. */
  readonly profile: CsvProfile;
  /** "corrupted": the file holds something that the profile doesn't, so it is never written over. */
  readonly state: 'none' | 'ok' | 'corrupted';
  readonly errors: readonly string[];
}

export type ProfilePatchReply<More> =
  | ({ readonly ok: true; readonly profile: CsvProfile } & More)
  | { readonly ok: false; readonly error: 'no-project' | 'source-corrupted' };

export interface TableProfileOperations {
  /** Null for files that belong to no workspace: they have no profile. */
  csvProfilePath(): string | null;
  readCsvProfile(): Promise<ReadProfile>;
  /** False when the write failed. `change` may be asked twice. */
  patchCsvProfile<More extends object>(
    change: (profile: CsvProfile) => { readonly profile: CsvProfile } & More,
  ): Promise<ProfilePatchReply<More> | false>;
}

const NO_PROFILE: ReadProfile = { profile: emptyProfile(), state: 'none', errors: [] };

function readProfile(read: FileRead<Buffer>): ReadProfile {
  if (read.found) {
    const { profile, errors } = parseProfile(read.content.toString());
    return { profile, errors, state: errors.length === 0 ? 'ok' : 'corrupted' };
  }
  if (read.failure === null) return NO_PROFILE;
  return { ...NO_PROFILE, errors: [`读取档案失败：${read.failure}`], state: 'corrupted' };
}

export function tableProfileOperations(frame: StoreFrame): TableProfileOperations {
  const file = frame.hasProject() ? frame.config.file(CSV_FILENAME, STORED_MAX_BYTES.csv) : null;

  const known = file && new KnownContent(file, readProfile);
  const readCsvProfile = async () => known?.read() ?? NO_PROFILE;

  return {
    csvProfilePath: () => file && join(frame.config.path, CSV_FILENAME),
    readCsvProfile,
    async patchCsvProfile<More extends object>(
      change: (profile: CsvProfile) => { readonly profile: CsvProfile } & More,
    ) {
      if (!file) return { ok: false, error: 'no-project' };
      return frame.change<ProfilePatchReply<More>>('csv-patch', file, async () => {
        const { profile, state } = await readCsvProfile();
        if (state === 'corrupted') return { reply: { ok: false, error: 'source-corrupted' } };
        const changed = change(profile);
        return { reply: { ok: true, ...changed }, content: serializeProfile(changed.profile) };
      });
    },
  };
}
