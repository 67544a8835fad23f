import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import { createStartMark } from './start-mark.ts';

it('holds a file for shown that a page shows after another one has crashed with it', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-mark-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const nextStart = () => expect.poll(() => createStartMark(folder).unshownFile());
  const mark = createStartMark(folder);
  mark.begin('/a.txt', 1 as PageId);
  await nextStart().toBe('/a.txt');
  mark.begin('/a.txt', 2 as PageId);
  mark.end(2 as PageId);
  await nextStart().toBe(null);
});
