import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import { createStartMark } from './start-mark.ts';

function markedFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-mark-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const nextStart = () => expect.poll(() => createStartMark(folder).unshownFile());
  return { mark: createStartMark(folder), nextStart };
}

it('holds a file for shown that a page shows after another one has crashed with it', async () => {
  const { mark, nextStart } = markedFolder();
  mark.begin('/a.txt', 1 as PageId);
  await nextStart().toBe('/a.txt');
  mark.begin('/a.txt', 2 as PageId);
  mark.end(2 as PageId);
  await nextStart().toBe(null);
});

it('blames a file only for a window that had got it', async () => {
  const { mark, nextStart } = markedFolder();
  mark.begin('/slow.txt');
  await nextStart().toBe('/slow.txt');
  mark.endLaunch();
  await nextStart().toBe(null);

  mark.begin('/hangs.txt');
  mark.begin('/hangs.txt', 1 as PageId);
  mark.endLaunch();
  await nextStart().toBe('/hangs.txt');
});
