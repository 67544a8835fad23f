/** The texts behind the hits, read only for the rows in view: a hit is found without its text, and most are never seen. */

import { mayFail } from '../../core/app/faults.ts';
import type { LineMatch } from '../../core/text/query.ts';
import type { Matcher } from '../text-view/matcher.ts';

export interface LineText {
  readonly text: string;
  readonly matches: readonly LineMatch[];
}

export interface HitTexts {
  of(line: number): LineText | undefined;
  /** Done when they are known, or can't be had. */
  read(lines: readonly number[]): Promise<void>;
  /** Another query, another file, another encoding. */
  clear(): void;
}

const HIT_TEXT_CACHE_MAX = 4000;
/** Single lines may hold many megabytes. */
const CACHE_CHARS = 64 * 1024 * 1024;
/** A line may be one long list of matches, each with a row of its own. */
const MOST_MATCHES = 100_000;

export function createHitTexts(
  readLine: (line: number) => Promise<string | null>,
  matcher: () => Matcher | null,
): HitTexts {
  let texts = new Map<number, LineText>();
  let pending = new Map<number, Promise<void>>();
  let chars = 0;

  function clear(): void {
    texts = new Map();
    pending = new Map();
    chars = 0;
  }

  async function readOne(line: number): Promise<void> {
    const [askedFor, reading] = [texts, pending];
    const text = await readLine(line).catch(mayFail);
    const matches = text === null ? [] : await matcher()?.find(text, MOST_MATCHES);
    reading.delete(line);
    if (text === null || askedFor !== texts) return;
    texts.set(line, { text, matches: matches ?? [] });
    chars += text.length;
  }

  return {
    clear,
    of: (line) => texts.get(line),
    async read(lines) {
      const isFull = texts.size > HIT_TEXT_CACHE_MAX || chars > CACHE_CHARS;
      if (isFull && lines.some((line) => !texts.has(line))) clear();
      for (const line of lines) {
        if (!texts.has(line) && !pending.has(line)) pending.set(line, readOne(line));
      }
      await Promise.all(lines.map((line) => pending.get(line)));
    },
  };
}
