/** The texts behind the hits, read only for the rows in view: a hit is found without its text, and most are never seen. */

import type { LineMatch } from '../../core/text/query.ts';
import type { Matcher } from '../text-view/matcher.ts';

export interface LineText {
  readonly text: string;
  readonly matches: readonly LineMatch[];
}

export interface HitTexts {
  of(line: number): LineText | undefined;
  /** Reads those that are neither known nor on their way; done when they are, or can't be had. */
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
  let pending = new Set<number>();
  let chars = 0;

  function clear(): void {
    texts = new Map();
    pending = new Set();
    chars = 0;
  }

  return {
    clear,
    of: (line) => texts.get(line),
    async read(lines) {
      const wanted = lines.filter((line) => !texts.has(line) && !pending.has(line));
      if (wanted.length === 0) return;
      if (texts.size > HIT_TEXT_CACHE_MAX || chars > CACHE_CHARS) clear();
      const [askedFor, reading] = [texts, pending];
      for (const line of wanted) reading.add(line);
      await Promise.all(
        wanted.map(async (line) => {
          const text = await readLine(line).catch(() => null);
          const matches = text === null ? [] : await matcher()?.find(text, MOST_MATCHES);
          reading.delete(line);
          if (text === null || askedFor !== texts) return;
          texts.set(line, { text, matches: matches ?? [] });
          chars += text.length;
        }),
      );
    },
  };
}
