/*
 * Checks on a three-row file that rowsOf filters before it sorts and answers line numbers of the
 * file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { rowsOf } from './rows.ts';

it('sorts filtered rows by the decimal mark of the whole column', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-rows-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'a.csv');
  const text = 'x;n\na;2\na;1,234\nb;0,5\n';
  writeFileSync(path, text);
  const table = { path, size: text.length, encoding: 'utf8', delim: ';', headerDepth: 1 } as const;
  const order = { sort: { col: 1, dir: 'asc' }, filters: new Map([[0, new Set(['a'])]]) } as const;
  // The dropped 0,5 marks the comma as decimal, so 1,234 sorts below 2; positions 1 and 0 plus one
  // header line give 2 and 1.
  expect([...rowsOf(table, order)]).toEqual([2, 1]);
});
