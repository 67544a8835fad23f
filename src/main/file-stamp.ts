/** Tells whether a file is still the one that was read: its time and size from one status call. */
import { statSync } from 'node:fs';
import type { FileStamp } from '../bridge/families/files.ts';

/** Null when the file is missing or can't be reached. */
export function fileStamp(path: string): FileStamp | null {
  try {
    const { mtimeMs, size } = statSync(path);
    return { mtimeMs, size };
  } catch {
    return null;
  }
}
