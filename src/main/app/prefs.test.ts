import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import { createPrefs, type PrefsContext } from './prefs.ts';

const [one, two] = [1, 2] as PageId[] as [PageId, PageId];
let userDataDir: string;
const push = vi.fn();
beforeEach(async () => {
  userDataDir = await mkdtemp(path.join(tmpdir(), 'kovi-prefs-'));
  push.mockReset();
});
afterEach(() => rm(userDataDir, { recursive: true }));

const file = () => path.join(userDataDir, 'prefs.json');
const open = () =>
  createPrefs({
    userDataDir,
    handlers: { push },
    desktop: { setPaper: () => {}, windows: () => [{ page: one }, { page: two }] },
  } as unknown as PrefsContext);

it('keeps every change, also those that come in the same moment', async () => {
  await writeFile(file(), '{"theme":"sepia","stray":1}');
  const prefs = open();
  // Neither call is awaited before the other starts. The first replaces the record in memory
  // before its first wait, so the second builds on it and the size isn't lost.
  const changes = [prefs.setPrefs({ size: 'large' }, one), prefs.setPrefs({ narrationSid: 3 }, two)];
  await prefs.settled();
  // The key that the preferences don't know is gone from the file after the first write.
  expect(JSON.parse(await readFile(file(), 'utf8'))).toEqual({
    theme: 'sepia',
    size: 'large',
    narrationSid: 3,
  });
  // The later change answers with the whole record, just as a new run reads it.
  expect(await changes[1]).toEqual(await open().loadPrefs());
});

it('tells every window of a change, and writes and tells nothing when nothing changes', async () => {
  const prefs = open();
  await prefs.setPrefs({ theme: 'night' }, two);
  expect(push.mock.calls).toEqual([
    [one, 'prefs:changed', { prefs: { theme: 'night' }, self: false }],
    [two, 'prefs:changed', { prefs: { theme: 'night' }, self: true }],
  ]);
  const written = (await stat(file())).mtimeMs;
  // The theme is the same and the speed of 9 isn't accepted, so nothing remains to change.
  expect(await prefs.setPrefs({ theme: 'night', narrationSpeed: 9 }, one)).toEqual({ theme: 'night' });
  expect(push).toHaveBeenCalledTimes(2);
  expect((await stat(file())).mtimeMs).toBe(written);
});

it('starts anew from a damaged file and says so', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Cut off in the middle, so that parsing it throws.
  await writeFile(file(), '{"theme":');
  expect(await open().loadPrefs()).toEqual({});
  expect(warn.mock.calls[0]?.[0]).toMatch(/^\[prefs\] 读取失败，按默认处理：./);
  warn.mockRestore();
});
