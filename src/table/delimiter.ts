/** Which character parts the cells of a table, told from its first records. */

import { recordsOf } from './records.ts';

const DELIMITERS = [',', '\t', ';', '|'] as const;
const DELIMITER_SAMPLE = 40;

export function detectDelimiter(lines: readonly string[]): string {
  const scored = DELIMITERS.map((delim) => {
    const counts = cellCounts(lines, delim);
    const mean = counts.reduce((sum, count) => sum + count, 0) / counts.length;
    const variance = counts.reduce((sum, count) => sum + (count - mean) ** 2, 0) / counts.length;
    const isLikely = mean >= 2 && !(delim === '\t' && areTabsPadding(lines));
    const score = isLikely ? Math.min(mean / 4, 1) / (1 + variance) : 0;
    // The names of the columns are cut by the delimiter: decimal commas below them are none.
    return { delim, score: Math.round(score * 1000) / 1000, isInHeader: counts[0]! > 1 };
  });
  const likely = scored.filter(({ score, isInHeader }) => score > 0 && isInHeader);
  const nothing = { delim: ',', score: 0 };
  return (likely.length > 0 ? likely : scored).reduce(
    (best, each) => (each.score > best.score ? each : best),
    nothing,
  ).delim;
}

/**
 * Banks write a tab behind each text, before the delimiter. The first line with tabs tells: those that part cells have a text
 * behind them there.
 */
function areTabsPadding(lines: readonly string[]): boolean {
  const first = lines.find((line) => line.includes('\t')) ?? '';
  return /\t"?[,;|]/.test(first) && !/\t"?[^\s",;|]/.test(first);
}

/** Of the first records, without blank lines. */
function cellCounts(lines: readonly string[], delim: string): number[] {
  const counts: number[] = [];
  for (const { line, cells } of recordsOf(lines, delim)) {
    if (lines[line]!.trim() !== '') counts.push(cells.length);
    if (counts.length === DELIMITER_SAMPLE) break;
  }
  return counts;
}
