/**
 * Proves, before a whole text is shown formatted, that the formatted lines read back to the value of the source.
 * Values are compared, not bytes: formatting exists to change white space.
 */

import { messageOf } from '../app/faults.ts';

export interface RoundtripResult {
  readonly ok: boolean;
  /** Why not, for a person to read; empty when equal. */
  readonly reason: string;
}

export function verifyRoundtrip(sourceText: string, formattedLines: readonly string[]): RoundtripResult {
  try {
    const equal = deepEqual(JSON.parse(sourceText), JSON.parse(formattedLines.join('\n')));
    return equal ? { ok: true, reason: '' } : { ok: false, reason: '格式化前后的值不相等' };
  } catch (fault) {
    return { ok: false, reason: `往返校验无法完成：${messageOf(fault)}` };
  }
}

/** Equality of plain values as the platform's JSON reader gives them; the order of keys does not count. */
function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((item, i) => deepEqual(item, b[i]));
  }
  if (!isRecord(a) || !isRecord(b) || Array.isArray(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && deepEqual(a[key], b[key]))
  );
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
