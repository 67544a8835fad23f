/**
 * Removed lines with added lines right behind them are one change seen from both sides. Lines that are alike become one
 * changed row, in the order of both files, so that a line put between edited ones doesn't shift all others.
 */

import { type DiffRuns, RunWriter, runsFrom } from './runs.ts';

/** Pairs of removed and added lines of one run that are looked at; in larger runs lines are paired in their order. */
const MAX_PAIR_CANDIDATES = 4_096;
/** The share of words that two lines must have in common to be one changed line. */
const MIN_PAIR_SIMILARITY = 0.3;
/** UTF-16 units of a line. Its beginning tells as well which line it is, in a thousandth of the time. */
export const MAX_PAIR_CHARS = 10_000;

export interface PairingOptions {
  readonly pairing?: 'similarity' | 'position';
  readonly minSimilarity?: number;
  readonly maxPairCandidates?: number;
}

/** The comparison key of a line, by its number. */
type KeyOf = (line: number) => string;

export interface PairedTexts {
  readonly keyOfA: KeyOf;
  readonly keyOfB: KeyOf;
  areEqual(a: number, b: number): boolean;
}

export function pairChanges(runs: DiffRuns, texts: PairedTexts, options: PairingOptions = {}): DiffRuns {
  const write = new RunWriter();
  /** The removed lines right before the run. */
  let removed = NOTHING;
  for (const { status, a, b, count } of runsFrom(runs)) {
    const added = status === 'added' ? { from: b, count } : NOTHING;
    const pairs = options.pairing === 'position' ? null : pairRunBySimilarity(removed, added, texts, options);
    writePairs(write, removed, added, pairs, texts);
    removed = status === 'removed' ? { from: a, count } : NOTHING;
    if (status === 'equal') write.equal(a, b, count);
  }
  write.removed(removed.from, removed.count);
  return write.finish();
}

/** Lines that follow each other. */
interface Lines {
  readonly from: number;
  readonly count: number;
}
const NOTHING: Lines = { from: 0, count: 0 };

type PairedPlaces = readonly (readonly [number, number])[];

function writePairs(
  write: RunWriter,
  removed: Lines,
  added: Lines,
  pairs: PairedPlaces | null,
  { areEqual }: PairedTexts,
): void {
  let [i, j] = [0, 0];
  /** A search that gave up may have left lines that read the same. */
  const pair = () => {
    const [a, b] = [removed.from + i++, added.from + j++];
    if (areEqual(a, b)) write.equal(a, b);
    else write.changed(a, b);
  };
  const leaveUpTo = (toI: number, toJ: number) => {
    write.removed(removed.from + i, toI - i);
    write.added(added.from + j, toJ - j);
    [i, j] = [toI, toJ];
  };
  if (pairs) {
    for (const [a, b] of pairs) {
      leaveUpTo(a, b);
      pair();
    }
  } else {
    // Where nothing is alike, or there are too many to compare, the places decide.
    while (i < removed.count && j < added.count) pair();
  }
  leaveUpTo(removed.count, added.count);
}

/** Places in both runs, rising, whose likeness sums up to the most; null when there are none or too many candidates. */
function pairRunBySimilarity(
  removed: Lines,
  added: Lines,
  { keyOfA, keyOfB, areEqual }: PairedTexts,
  { minSimilarity = MIN_PAIR_SIMILARITY, maxPairCandidates = MAX_PAIR_CANDIDATES }: PairingOptions = {},
): PairedPlaces | null {
  const [n, m] = [removed.count, added.count];
  // One line beside one needs no look at its text.
  if (n * m < 2 || n * m > maxPairCandidates) return null;
  const tokensOf = ({ from, count }: Lines, keyOf: KeyOf) =>
    Array.from({ length: count }, (_, at) => {
      const key = keyOf(from + at);
      return { key, tokens: similarityTokens(key) };
    });
  const inA = tokensOf(removed, keyOfA);
  const inB = tokensOf(added, keyOfB);

  // Row and column 0 stand for "nothing yet".
  const width = m + 1;
  const best = new Float64Array((n + 1) * width);
  const choices = new Uint8Array(best.length);
  const [LEAVE_A, LEAVE_B, PAIR] = [1, 2, 3] as const;
  for (let i = 1; i <= n; i++) {
    for (let j = 1; j <= m; j++) {
      const at = i * width + j;
      const [a, b] = [inA[i - 1]!, inB[j - 1]!];
      let score = best[at - width]!;
      let choice: number = LEAVE_A;
      if (best[at - 1]! > score) {
        score = best[at - 1]!;
        choice = LEAVE_B;
      }
      const isSame = areEqual(removed.from + i - 1, added.from + j - 1);
      // Texts that were not read any more are as good as unlike.
      const isUnread = a.key === '' && b.key === '';
      const likeness = isSame ? 1 : isUnread ? -1 : diceCoefficient(a.tokens, b.tokens);
      const together = best[at - width - 1]! + likeness;
      // Sums of fractions differ in their last bits by the order of adding.
      if (likeness >= minSimilarity && together > score + 1e-9) {
        score = together;
        choice = PAIR;
      }
      best[at] = score;
      choices[at] = choice;
    }
  }

  const pairs: [number, number][] = [];
  for (let i = n, j = m; i > 0 && j > 0; ) {
    const choice = choices[i * width + j];
    if (choice === PAIR) pairs.push([i - 1, j - 1]);
    if (choice !== LEAVE_B) i--;
    if (choice !== LEAVE_A) j--;
  }
  return pairs.length > 0 ? pairs.reverse() : null;
}

/** Words of Latin letters and digits, and single characters of Chinese, Japanese and Korean: never punctuation. */
const TOKENS = /[a-z0-9_]+|[\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\u3040-\u30ff\uac00-\ud7af]/g;

function similarityTokens(text: string): ReadonlySet<string> {
  return new Set(text.slice(0, MAX_PAIR_CHARS).toLowerCase().match(TOKENS));
}

/** From 0 for nothing in common to 1 for the same tokens, none included. */
function diceCoefficient(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  if (a.size + b.size === 0) return 1;
  const [smaller, larger] = a.size < b.size ? [a, b] : [b, a];
  let shared = 0;
  for (const token of smaller) if (larger.has(token)) shared++;
  return (2 * shared) / (a.size + b.size);
}
