/** Every way in which stored files touch the disk, so that a test can stand in for it. */

import type { BigIntStats } from 'node:fs';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { putBack, replaceFile } from '../../bigfile/replace-file.ts';
import { messageOf } from '../../core/app/faults.ts';
import { readOrdinary } from '../ordinary-file.ts';

export type Content = string | Iterable<string | Buffer>;

export interface StoreIo {
  /** Reads an ordinary file up to this size. Fails with the code "ENOENT" when there is none. */
  readFile(path: string, maxBytes: number): Promise<Buffer>;
  /** Makes a new file and completes once its content is on the disk. */
  writeFile(path: string, content: Content): Promise<void>;
  mkdir(path: string): Promise<void>;
  readdir(path: string): Promise<string[]>;
  rename(from: string, to: string): Promise<void>;
}

export function defaultIO(): StoreIo {
  return {
    async readFile(path, maxBytes) {
      const read = () => readOrdinary(path, maxBytes, { followLink: false });
      try {
        return await read();
      } catch (error) {
        if (!isMissing(error) || !putBack(path)) throw error;
        return await read();
      }
    },
    writeFile: (path, content) => writeFile(path, content, { flag: 'wx', flush: true }),
    mkdir: async (path) => void (await mkdir(path, { recursive: true })),
    readdir,
    rename: replaceFile,
  };
}

/** Tells a file from the one that replaces it; a rename keeps it. */
export function stampOf({ ino, size, mtimeNs }: BigIntStats): string {
  return `${ino}:${size}:${mtimeNs}`;
}

/** A file that doesn't exist is an answer, not a failure. */
export type FileRead<Bytes> =
  | { readonly found: true; readonly content: Bytes }
  | { readonly found: false; readonly failure: string | null };

export async function foundOrNot<Bytes>(read: () => Promise<Bytes>): Promise<FileRead<Bytes>> {
  try {
    return { found: true, content: await read() };
  } catch (error) {
    return { found: false, failure: isMissing(error) ? null : messageOf(error) };
  }
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';
