/** The files of a comparison, opened in its thread. Another file that has come to the path is never read for them. */

import { closeSync, fstatSync } from 'node:fs';
import { decode } from '../../../bigfile/decoder.ts';
import type { Stretch } from '../../../bigfile/line-hashes.ts';
import { markLength } from '../../../bigfile/line-walker.ts';
import { openToRead } from '../../../bigfile/opened-file.ts';
import { readAt } from '../../../bigfile/reads.ts';
import { bomLength } from '../../../core/text/encodings.ts';
import type { Both, ComparedFile } from './job.ts';

/** All of the file but its byte-order mark. */
export function withFiles<Result>(
  [a, b]: Both<ComparedFile>,
  work: (a: Stretch, b: Stretch) => Result,
): Result {
  const inA = open(a);
  try {
    const inB = open(b);
    try {
      return work(inA, inB);
    } finally {
      closeSync(inB.fd);
    }
  } finally {
    closeSync(inA.fd);
  }
}

function open({ path, device, inode, size, encoding }: ComparedFile): Stretch {
  const fd = openToRead(path);
  const { dev, ino } = fstatSync(fd, { bigint: true });
  if (dev !== device || ino !== inode) {
    closeSync(fd);
    throw new Error('文件已被其他程序改动，请重新对比');
  }
  const bytes = Buffer.alloc(bomLength(encoding));
  const to = readAt(fd, bytes, 0, bytes.length, 0);
  return { fd, from: markLength({ bytes, from: 0, to, start: 0, line: 0 }, encoding), to: size, encoding };
}

export function readText({ fd, from, to, encoding }: Stretch): string {
  const bytes = Buffer.allocUnsafe(to - from);
  return decode(bytes.subarray(0, readAt(fd, bytes, 0, bytes.length, from)), encoding);
}
