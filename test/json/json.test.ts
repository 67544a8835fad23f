/*
 * Has a browser page expand, check and abandon a JSON text of about 20 MB, and judges the figures
 * it returns. One site serves all tests; the work runs inside `evaluate`, where `jsonPage` is a
 * global.
 */
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { JsonPage } from './page.ts';
import { startJsonSite } from './site.ts';

declare const jsonPage: JsonPage;

let site: Awaited<ReturnType<typeof startJsonSite>>;
beforeAll(async () => {
  site = await startJsonSite(path.resolve(import.meta.dirname, '../..'));
});
afterAll(() => site?.close());

it('expands 20 MB while the page goes on answering input', async () => {
  const { deafMs, directMs, same, lines, expected } = await site.page.evaluate(() => jsonPage.read());
  expect(same).toBe(true);
  expect(lines).toBe(expected);
  // Measured against a direct read on the same machine, so no fixed time limit is needed.
  expect(deafMs).toBeLessThan(directMs / 2);
});

it('checks 20 MB to the last character', async () => {
  const { errors, notes, records } = await site.page.evaluate(() => jsonPage.lint());
  expect(errors).toMatchObject([[records + 1, { line: records + 1, code: 'expect-comma-or-bracket' }]]);
  expect(notes).toBe(records);
});

it('stops when nobody waits for the result any more', async () => {
  expect(await site.page.evaluate(() => jsonPage.stop())).toBe('AbortError');
});
