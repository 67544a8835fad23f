/*
 * Pins which part of a line is shown around a match, as offsets in UTF-16 units, and how a file
 * name is built from a source path and a query.
 */
import { expect, it } from 'vitest';
import { excerptOf } from './excerpt.ts';
import { extractName } from './extract-name.ts';

const at = (start: number, end: number) => ({ start, end, groups: [] });

it('shows a line from its beginning as long as the whole match is in sight, else from shortly before it', () => {
  const line = `${'2026-03-10 12:10:33 '.repeat(3)}ERROR`;
  expect(excerptOf(line, at(0, 4), 30)).toEqual({ from: 0, to: 65 });
  expect(excerptOf(line, at(60, 65), 30)).toEqual({ from: 51, to: 65 });
  expect(excerptOf(line, at(20, 45), 30)).toEqual({ from: 16, to: 65 });
  // Wide characters leave room for fewer units: 5 stay before this match, against 9 before the
  // equally long one at 60.
  expect(excerptOf(`${'超时'.repeat(10)}ERROR`, at(20, 25), 30)).toEqual({ from: 15, to: 25 });
  // Each emoji takes two units, so an odd start would cut a surrogate pair in half.
  expect(excerptOf(`${'😀'.repeat(40)}x`, at(80, 81), 9).from % 2).toBe(0);
  expect(excerptOf('x'.repeat(10_000_000), at(5_000_000, 5_000_001), 30)).toEqual({
    from: 4_999_991,
    to: 5_000_591,
  });
});

it.each([
  ['D:\\logs\\app.log', 'user id: 42', 'app-提取-user_id_42.log'],
  ['/var/log/messages', 'ERROR', 'messages-提取-ERROR.txt'],
  ['', '', 'extract-提取.txt'],
  ['/home/x/.bashrc', 'a'.repeat(30), `.bashrc-提取-${'a'.repeat(24)}.txt`],
])('names the lines of %s with "%s" %s', (source, query, name) => {
  expect(extractName(source, query)).toBe(name);
});
