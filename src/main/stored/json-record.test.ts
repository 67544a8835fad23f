/*
 * Runs writeJSONAtomic on a real temporary folder and checks that the writes of one target land in
 * the order of the calls, and that a failed one is logged, settles all the same and leaves nothing
 * behind.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { writeJSONAtomic } from './json-record.ts';

describe('writeJSONAtomic', () => {
  let folder: string;
  beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'kovi-json-'))));
  afterEach(() => rm(folder, { recursive: true }));

  it('keeps the last of many writes and leaves nothing else', async () => {
    const target = join(folder, 'new', 'prefs.json');
    // All ten are asked for at once; the folder's queue runs them one by one, so n = 9 is written
    // last.
    await Promise.all(Array.from({ length: 10 }, (_, n) => writeJSONAtomic(target, { n })));
    expect(await readFile(target, 'utf8')).toBe('{\n  "n": 9\n}');
    expect(await readdir(join(folder, 'new'))).toEqual(['prefs.json']);
  });

  it('logs a failure, cleans up and goes on', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    await mkdir(join(folder, 'taken.json'));
    // With a folder that isn't empty in the target's place, the rename cannot succeed.
    await writeFile(join(folder, 'taken.json', 'x'), '');
    const failing = writeJSONAtomic(join(folder, 'taken.json'), 1, 'prefs');
    expect(await Promise.all([failing, writeJSONAtomic(join(folder, 'ok.json'), 1)])).toEqual([true, true]);
    expect(log.mock.calls.flat().join()).toMatch(/^\[prefs\] 写入失败：./);
    expect(await readdir(folder)).toEqual(['ok.json', 'taken.json']);
    log.mockRestore();
  });
});
