/** Files for the tests of this folder: the same random bytes in every run, rich in what makes cutting text hard. */

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { encode } from './decoder.ts';

/** Whole numbers below a bound, from a seed. */
export function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return (state >> 8) % below;
  };
}

const SNIPPETS = [
  'error',
  'Error',
  'aa',
  'abab',
  ' ',
  '错误',
  '误',
  '订单',
  'é',
  '￥',
  '😀',
  '\r\n',
  '\n',
  '\n\n',
].map((text) => [encode(text, 'utf8').bytes, encode(text, 'gb18030').bytes] as const);

/** Text in UTF-8 and GB18030, mixed line ends, four-byte codes, stray lead and trail bytes. */
export function randomBytes(length: number, seed: number): Buffer {
  const next = randomNumbers(seed);
  const parts: Uint8Array[] = [];
  for (let size = 0; size < length; size += parts.at(-1)!.length) {
    const kind = next(8);
    if (kind < 5) parts.push(SNIPPETS[next(SNIPPETS.length)]![(seed + (kind === 0 ? 1 : 0)) % 2]!);
    else if (kind === 5)
      parts.push(Uint8Array.of(0x81 + next(4), 0x30 + next(10), 0x81 + next(126), 0x30 + next(10)));
    else parts.push(Uint8Array.of(next(2) ? 0x80 + next(128) : next(256)));
  }
  return Buffer.concat(parts).subarray(0, length);
}

/** A folder that is gone after the test, or when another moment says. */
export function temporaryFolder(atEnd: (remove: () => void) => void = onTestFinished): string {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-bigfile-'));
  atEnd(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export function temporaryFile(content: string | Uint8Array): string {
  const path = join(temporaryFolder(), 'file.txt');
  writeFileSync(path, content);
  return path;
}
