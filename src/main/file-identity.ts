/** Tells whether two paths lead to the same file or folder, however they are written, links included. */
import { realpathSync } from 'node:fs';
import { pathIdentityKey } from '../core/project/identity.ts';

/** The same for every way of writing a path; "" for no path, which equals nothing. */
export function fileIdentityKey(path: string | null | undefined): string {
  if (!path) return '';
  try {
    return pathIdentityKey(realpathSync.native(path));
  } catch {
    // A file that is gone is still known by the way it is written.
    return pathIdentityKey(path);
  }
}
