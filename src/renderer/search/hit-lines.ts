/** The texts behind the hits, read only for the rows in view: a hit is found without its text, and most are never seen. */

import { mayFail } from '../../core/app/faults.ts';
import type { HitPlace } from '../../core/search/hits.ts';
import type { KnownMatches } from '../text-view/current-hit.ts';
import type { Matcher } from '../text-view/matcher.ts';

/** A line with its matches; of very many only those around the hit that was asked for. */
export interface LineText extends KnownMatches {
  readonly text: string;
}

export interface HitTexts {
  of(hit: HitPlace): LineText | undefined;
  /** Done when they are known, or can't be had. */
  read(hits: readonly HitPlace[]): Promise<void>;
  /** From this line on they may say more by now. */
  forgetFrom(line: number): void;
  /** Another query, another file, another encoding. */
  clear(): void;
}

const HIT_TEXT_CACHE_MAX = 4000;
/** Single lines may hold many megabytes. */
const CACHE_CHARS = 64 * 1024 * 1024;
/** A line may be one long list of matches, each with a row of its own. */
const MOST_MATCHES = 10_000;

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

  function of({ line, ordinal }: HitPlace): LineText | undefined {
    const known = texts.get(line);
    if (!known) return undefined;
    const { first, matches } = known;
    const isAround = ordinal >= first && (ordinal < first + matches.length || matches.length < MOST_MATCHES);
    return isAround ? known : undefined;
  }

  async function readOne({ line, ordinal }: HitPlace, isAwaited: () => boolean): Promise<void> {
    const known = texts.get(line)?.text;
    const text = known ?? (await readLine(line).catch(mayFail));
    const first = Math.max(0, ordinal - MOST_MATCHES / 2);
    const matches = text === null ? [] : await matcher()?.find(text, MOST_MATCHES, first);
    if (!isAwaited()) return;
    pending.delete(line);
    if (text === null) return;
    texts.set(line, { text, matches: matches ?? [], first });
    if (known === undefined) chars += text.length;
  }

  return {
    clear,
    forgetFrom(line) {
      for (const [known, { text }] of texts) {
        if (known < line) continue;
        chars -= text.length;
        texts.delete(known);
      }
      // What is being read is the old text.
      for (const read of pending.keys()) if (read >= line) pending.delete(read);
    },
    of,
    async read(hits) {
      const isFull = texts.size > HIT_TEXT_CACHE_MAX || chars > CACHE_CHARS;
      if (isFull && hits.some((hit) => !texts.has(hit.line))) clear();
      for (const hit of hits) {
        if (of(hit) || pending.has(hit.line)) continue;
        const reading: Promise<void> = readOne(hit, () => pending.get(hit.line) === reading);
        pending.set(hit.line, reading);
      }
      await Promise.all(hits.map(({ line }) => pending.get(line)));
    },
  };
}
