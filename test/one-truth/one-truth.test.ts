/*
 * Walks two windows of one shared application through random steps on a file, once per case, all
 * in one temporary folder.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { type FileKind, walk } from './walk.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-truth-'));
});
afterAll(() => removeFolder(folder));

// `npm run bench truth` takes thousands of other steps.
it.each<[FileKind, boolean]>([
  ['text', false],
  ['table', false],
  ['text', true],
])('no line of one %s is lost between windows and programs (a large one: %s)', async (kind, isLarge) => {
  const pages = [await app.open(), await app.open()] as const;
  // One seed serves all three cases, as walk names their files apart: 103.txt, 103.csv and "103
  // large.txt".
  await walk({ kind, isLarge, folder, pages, steps: 50, seed: 103 });
});
