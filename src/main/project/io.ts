/** Every way in which a project store touches the disk, so that a test can stand in for it. */

import { mkdir, readdir, readFile, rename, stat, writeFile } from 'node:fs/promises';
import { messageOf } from '../../core/project/json.ts';

export interface StoreIo {
  /** Fails with the code "ENOENT" when there is no such file. */
  readFile(path: string): Promise<Buffer>;
  /** Completes once the text is on the disk. */
  writeFile(path: string, text: string | Iterable<string | Buffer>): Promise<void>;
  mkdir(path: string): Promise<void>;
  readdir(path: string): Promise<string[]>;
  rename(from: string, to: string): Promise<void>;
  /** Tells a file from the one that replaces it; a rename keeps it. */
  stamp(path: string): Promise<string>;
}

export function defaultIO(): StoreIo {
  return {
    readFile,
    writeFile: (path, text) => writeFile(path, text, { flush: true }),
    mkdir: async (path) => void (await mkdir(path, { recursive: true })),
    readdir,
    rename,
    async stamp(path) {
      const { ino, size, mtimeNs } = await stat(path, { bigint: true });
      return `${ino}:${size}:${mtimeNs}`;
    },
  };
}

/** A file that doesn't exist is an answer, not a failure. */
export type FileRead<Content> =
  | { readonly found: true; readonly content: Content }
  | { readonly found: false; readonly failure: string | null };

export async function readBytes(io: StoreIo, path: string): Promise<FileRead<Buffer>> {
  try {
    return { found: true, content: await io.readFile(path) };
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return { found: false, failure: missing ? null : messageOf(error) };
  }
}

export async function readText(io: StoreIo, path: string): Promise<FileRead<string>> {
  const read = await readBytes(io, path);
  return read.found ? { found: true, content: read.content.toString() } : read;
}
