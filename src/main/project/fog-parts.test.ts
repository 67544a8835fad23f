/*
 * Checks that a fog file put together from single parts reads exactly like the same data written
 * at once, and that it splits back into those parts.
 */
import { expect, it } from 'vitest';
import { storedMap } from '../../core/project/json.ts';
import { type FogPart, fogPart, memberOf, serializeFogFile, splitFogFile } from './fog-parts.ts';

const whole = (fogs: object) => `${JSON.stringify({ version: 1, fogs }, null, 2)}\n`;

// The second case holds a string that imitates the border between two members, which must not be
// taken for one.
it.each([
  { 'a.txt': [[1, 0, 2]] },
  { '书"\n.txt': [], 7: [[1, 0, 2]], a: { odd: ',\n    "b": x', empty: {} }, b: null },
])('writes %j part by part as at once, and takes it apart again', (fogs) => {
  const parts = storedMap<FogPart>();
  for (const [key, blob] of Object.entries(fogs)) parts[key] = fogPart(key, blob);
  const file = Buffer.concat([...serializeFogFile(parts)]);
  expect(file.toString()).toBe(whole(fogs));
  expect([...splitFogFile(file)]).toEqual(Object.values(parts));
  expect(Object.values(parts).map(memberOf)).toEqual(Object.entries(fogs));
});

it('knows a file in another form', () => {
  expect(Buffer.concat([...serializeFogFile({})]).toString()).toBe(whole({}));
  // Even a missing final newline makes it another form, which yields no parts and no error.
  for (const text of [whole({}), whole({ a: [] }).trim(), '{"a.txt":[]}', '']) {
    expect([...splitFogFile(Buffer.from(text))]).toEqual([]);
  }
  // Two members on one line must not pass as one part.
  const twoInOne = whole({ a: [] }).replace('[]', '[], "b": []');
  expect(() => [...splitFogFile(Buffer.from(twoInOne))].map(memberOf)).toThrow();
});
