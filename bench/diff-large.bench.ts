/*
 * Generates two logs that share their ten million numbered rows and differ in 100 extra lines, 50
 * in each. `withLines` decides by the number of a row whether an extra line follows it,
 * `writeRows` writes the rows block by block, and `raceWithDiff` calls `write` once before it
 * starts the clock.
 */
import { writeRows } from './big-log.ts';
import { raceWithDiff } from './comparing.ts';

export const name = 'Comparing two logs of ten million lines with 100 lines put in or taken out';

const LINES = 10_000_000;
const EDITS = 100;

const row = (line: number) =>
  `2026-03-10 12:10:${10 + (line % 50)}.${100 + (line % 900)} [INFO] gateway #${line} cost=${line % 997}ms`;

/** Scattered, beginning near the top: no later block of lines stands where it stood. */
const EVERY = LINES / EDITS;
/**
 * With EVERY at 100,000, rows 777, 200777 and so on get an extra line in the version with `own` 0,
 * and rows 100777, 300777 and so on in the other. An edited row is one string with a line break in
 * it, so each file has 50 lines more than LINES.
 */
const withLines = (own: 0 | 1) => (line: number) => {
  const isEdited = line % EVERY === 777 && Math.floor(line / EVERY) % 2 === own;
  return isEdited ? `${row(line)}\nonly here ${line}` : row(line);
};

export const run = () =>
  raceWithDiff({
    aim: 1,
    rounds: 3,
    write(a, b) {
      writeRows(a, LINES, withLines(0));
      writeRows(b, LINES, withLines(1));
    },
  });
