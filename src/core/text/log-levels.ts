/** The words by which a log tells how grave a line is. */

/** Whole words, also right behind the code of a terminal's colour: "[31mERROR". */
const wordsOf = (words: string) => new RegExp(`(?:\\b|\\[[\\d;]*m)(?:${words})\\b`);

/** The first of these that occurs in a line is its level. */
const LEVELS = [
  ['error', wordsOf('ERROR|FATAL|CRITICAL')],
  ['warn', wordsOf('WARN|WARNING')],
  ['debug', wordsOf('DEBUG|TRACE')],
  ['info', wordsOf('INFO')],
] as const;

/** A level stands at a line's beginning: a line of a million characters isn't searched for one. */
const LEVEL_WITHIN = 2000;

export function levelOf(line: string): (typeof LEVELS)[number][0] | null {
  const start = line.slice(0, LEVEL_WITHIN);
  return LEVELS.find(([, words]) => words.test(start))?.[0] ?? null;
}

/** Whether a line names any level, those without a colour included. */
export const namesLevel = (line: string) =>
  /\b(?:TRACE|DEBUG|INFO|WARN|WARNING|ERROR|FATAL|CRITICAL|NOTICE)\b/.test(line);
