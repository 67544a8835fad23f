/**
 * Finds the matches to be marked. Words are found at once. An expression may run for ever on some line, and nothing could
 * stop it in the page: a worker tries it, so its marks come a moment after the text, and one that runs away is given up.
 */

import {
  type CompiledQuery,
  findMatches,
  type LineMatch,
  MAX_MATCHES_PER_LINE,
} from '../../core/text/query.ts';
import type { MatchReply, MatchRequest } from './matches.worker.ts';

export interface Matcher {
  /** The matches in a text, as far as they are known: `found` tells that there are more. */
  matchesOf(text: string): readonly LineMatch[];
  /** So many matches from number `first` on. None when the expression is given up, or nobody looks for it any more. */
  find(text: string, limit: number, first?: number): Promise<readonly LineMatch[]>;
  end(): void;
}

export interface MatcherEvents {
  readonly found: () => void;
  readonly ranAway: () => void;
}

/** So long the expression may be busy with the texts of a screen, and once more for every so many characters. */
const STALL_MS = 10_000;
const CHARS_PER_STALL = 20_000_000;

/** Texts whose matches are kept, and what an entry takes beside its text. */
const KNOWN_CHARS = 16 * 1024 * 1024;
const ENTRY_CHARS = 100;

const NONE: readonly LineMatch[] = [];

export function createMatcher(query: CompiledQuery, events: MatcherEvents): Matcher {
  if (query.mode === 'regex') return createExpressionMatcher(query, events);
  return {
    matchesOf: (text) => findMatches(text, query),
    find: async (text, limit, first) => findMatches(text, query, limit, first),
    end() {},
  };
}

function createExpressionMatcher(query: CompiledQuery, { found, ranAway }: MatcherEvents): Matcher {
  const tries = startTries(query, ranAway);
  let waiting: string[] = [];
  /** What is no longer asked for leaves with `older`. */
  let known = new Map<string, readonly LineMatch[]>();
  let older = known;
  let chars = 0;

  async function tryWaiting(): Promise<void> {
    const texts = waiting;
    waiting = [];
    const matches = await tries.run(texts, MAX_MATCHES_PER_LINE);
    if (chars > KNOWN_CHARS) {
      older = known;
      known = new Map();
      chars = 0;
    }
    texts.forEach((text, index) => {
      known.set(text, matches[index] ?? NONE);
      chars += text.length + ENTRY_CHARS;
    });
    if (matches.some(({ length }) => length > 0)) found();
  }

  return {
    matchesOf(text) {
      const there = known.get(text) ?? older.get(text);
      // A paint asks for all its rows in one go.
      if (!there && waiting.push(text) === 1) queueMicrotask(() => void tryWaiting());
      const matches = there ?? NONE;
      known.set(text, matches);
      return matches;
    },
    find: async (text, limit, first) => (await tries.run([text], limit, first))[0] ?? NONE,
    end: tries.end,
  };
}

interface Tries {
  /** One after the other. Nothing when it was ended. */
  run(texts: readonly string[], limit: number, first?: number): Promise<MatchReply>;
  end(): void;
}

function startTries({ text, mode, ignoreCase }: CompiledQuery, ranAway: () => void): Tries {
  const worker = new Worker(new URL('./matches.worker.js', import.meta.url), { type: 'module' });
  let last: Promise<MatchReply> = Promise.resolve([]);
  let finish: (reply: MatchReply) => void = () => {};
  let isEnded = false;
  worker.addEventListener('message', ({ data }: MessageEvent<MatchReply>) => finish(data));

  function end(): void {
    isEnded = true;
    worker.terminate();
    finish([]);
  }

  async function ask(texts: readonly string[], limit: number, first: number): Promise<MatchReply> {
    if (isEnded) return [];
    const chars = texts.reduce((sum, each) => sum + each.length, 0);
    const stall = setTimeout(
      () => {
        end();
        ranAway();
      },
      STALL_MS * (1 + chars / CHARS_PER_STALL),
    );
    const reply = await new Promise<MatchReply>((resolve) => {
      finish = resolve;
      const request: MatchRequest = { query: { text, mode, ignoreCase }, texts, limit, first };
      worker.postMessage(request);
    });
    clearTimeout(stall);
    return reply;
  }

  return {
    end,
    run(texts, limit, first = 0) {
      last = last.then(() => ask(texts, limit, first));
      return last;
    },
  };
}
