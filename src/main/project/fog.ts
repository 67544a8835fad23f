/** The fog progress of a workspace's files. Saving progress that is stored already writes nothing. */

import type { FogBlob } from '../../core/fog/blob.ts';
import { changedFog, type FogChange } from '../../core/fog/change.ts';
import { FOG_FILE_VERSION, parseFogFile } from '../../core/project/fog-file.ts';
import { FOG_FILENAME, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import type { StoreFrame } from './frame.ts';
import { type MapKind, mapFile } from './map-file.ts';

const FOGS: MapKind = {
  file: FOG_FILENAME,
  maxBytes: STORED_MAX_BYTES.fog,
  name: 'fogs',
  version: FOG_FILE_VERSION,
  isSorted: false,
  isValid: () => true,
  parse: parseFogFile,
};

export interface FogOperations {
  /** The progress as the file holds it: whoever reads it skips what it can't understand. */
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
  const file = mapFile(frame, FOGS);
  const keyOf = (path: string) => (path ? frame.viewKeyFor(path) : null);

  async function change(path: string, next: (stored: unknown) => unknown): Promise<boolean> {
    const key = keyOf(path);
    return key !== null && (await file.change(key, next)) !== false;
  }

  return {
    async readFog(path) {
      const key = keyOf(path);
      const blob = key === null ? null : await file.get(key);
      return typeof blob === 'object' ? (blob as FogBlob | null) : null;
    },
    writeFog: (path, blob) => change(path, () => blob ?? undefined),
    changeFog: (path, stroke) => change(path, (stored) => changedFog(stored, stroke)),
  };
}
