/** What of a text has changed: all between the characters that are the same at its beginning and those at its end. */

export interface ChangedPart {
  /** Where the change begins, in both texts. */
  readonly from: number;
  /** How many UTF-16 units behind it are the same. */
  readonly after: number;
}

/** Never inside a character that takes two units. */
export function changedPart(before: string, now: string): ChangedPart {
  const shorter = Math.min(before.length, now.length);
  let from = 0;
  while (from < shorter && before.charCodeAt(from) === now.charCodeAt(from)) from++;
  if (from > 0 && isFirstHalf(before.charCodeAt(from - 1))) from--;
  let after = 0;
  while (
    after < shorter - from &&
    before.charCodeAt(before.length - 1 - after) === now.charCodeAt(now.length - 1 - after)
  ) {
    after++;
  }
  if (after > 0 && isSecondHalf(before.charCodeAt(before.length - after))) after--;
  return { from, after };
}

const isFirstHalf = (unit: number) => unit >= 0xd800 && unit < 0xdc00;
const isSecondHalf = (unit: number) => unit >= 0xdc00 && unit < 0xe000;
