/*
 * Runs describe, scan and candidates one after the other on tables of extreme shape and bounds the
 * time of all of them together, so that a step whose cost grows with the square of the length
 * shows up as a failure.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { emptyProfile } from '../../table/profile.ts';
import { TABLE_WORK } from './work.ts';

const LENGTH = 300_000;
/**
 * One odd cell in the first of ten data rows; the other nine are plain.
 */
const row = (cell: string) => `id,name\n1,${cell}\n${'2,b\n'.repeat(9)}`;

it.each([
  ['returns within a line', row(`${'\r'.repeat(LENGTH)}x\r`)],
  ['digits that are no number', row(`${'1'.repeat(LENGTH)}x`)],
  ['names that no row has', `${'xid,'.repeat(16_000)}name\n${'1\n'.repeat(LENGTH / 2)}`],
  ['a type that never ends', `id,name\nint,${'('.repeat(LENGTH)}\nint,int\n${'2,3\n'.repeat(30)}`],
])('takes a table like any other of its size: %s', (_, text) => {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-table-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const place = { path: join(folder, 'a.csv'), rel: 'a.csv', profile: emptyProfile() };
  writeFileSync(place.path, text);
  // Tenths of a second; time that grows with the square of the length would be half a minute.
  const time = processorMs(() => {
    TABLE_WORK.describe(place);
    TABLE_WORK.scan(folder, place.profile, '');
    // The first column's name, up to the first comma: id, or xid for the table with 16,000 such
    // names.
    TABLE_WORK.candidates(place, text.slice(0, text.indexOf(',')));
    // Where the long text stands in the second column, that column is asked for too.
    if (text.startsWith('id,name')) TABLE_WORK.candidates(place, 'name');
  });
  expect(time).toBeLessThan(5000);
});
