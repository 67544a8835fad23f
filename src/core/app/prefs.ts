/** The preferences that all windows share, and what is accepted as one. */

import { isRecord } from '../project/stored-json.ts';

/** An absent key leaves the choice to the page. */
export interface AppPrefs {
  readonly theme?: string;
  readonly size?: string;
  /** From 0.5 to 2. */
  readonly narrationSpeed?: number;
  readonly narrationSid?: number;
}

const SLOWEST = 0.5;
const FASTEST = 2;

const DECIMAL = /^\s*[+-]?(\d+\.?\d*|\.\d+)\s*$/;

/** A new record of the known keys whose values are valid; anything else is dropped without a word. */
export function sanitizePrefs(raw: unknown): AppPrefs {
  if (!isRecord(raw)) return {};
  const speed = numberOf(raw.narrationSpeed);
  const sid = numberOf(raw.narrationSid);
  return {
    ...(typeof raw.theme === 'string' && { theme: raw.theme }),
    ...(typeof raw.size === 'string' && { size: raw.size }),
    ...(speed >= SLOWEST && speed <= FASTEST && { narrationSpeed: speed }),
    ...(Number.isInteger(sid) && sid >= 0 && { narrationSid: sid }),
  };
}

export function samePrefs(a: AppPrefs, b: AppPrefs): boolean {
  return (
    a.theme === b.theme &&
    a.size === b.size &&
    a.narrationSpeed === b.narrationSpeed &&
    a.narrationSid === b.narrationSid
  );
}

/** NaN for what is neither a number nor its decimal text. */
function numberOf(value: unknown): number {
  if (typeof value === 'string') return DECIMAL.test(value) ? Number(value) : Number.NaN;
  return typeof value === 'number' ? value : Number.NaN;
}
