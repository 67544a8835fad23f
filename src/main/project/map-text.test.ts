import { expect, it } from 'vitest';
import { fileText, storedMap } from '../../core/project/stored-json.ts';
import { type MapForm, MapText } from './map-text.ts';

const form: MapForm = { name: 'fogs', version: 1, isSorted: false, isValid: (_, value) => value !== 'bad' };
const whole = (fogs: object) => Buffer.from(fileText({ version: 1, fogs }));

/** Each piece takes the place of the one before. */
const textOf = (text: MapText) => Array.from(text.pieces(), String).join('');

const KEYS = ['a.txt', '书"\n.txt', '__proto__', '7', '10', '4294967295', 'b', '第一辑/01.txt'];
const VALUES = [[], [[1, 0, 2]], { odd: ',\n    "b": x', empty: {} }, null, 3, 'a\u2028"}\n  }\n}\n'];

/** The same random steps in every run. */
function* steps(count: number): Generator<readonly [key: string, value: unknown]> {
  let seed = 1;
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  // The last one removes.
  const values = [...VALUES, undefined, undefined];
  for (let step = 0; step < count; step++) yield [KEYS[below(KEYS.length)]!, values[below(values.length)]];
}

it.each([false, true])(
  'changes member by member what a whole writing gives, sorted: %s',
  async (isSorted) => {
    let text = await MapText.of({ ...form, isSorted }, {});
    let kept = storedMap();
    for (const [key, value] of steps(500)) {
      text = text.with(key, value);
      if (value === undefined) delete kept[key];
      else kept[key] = value;
      if (isSorted)
        kept = storedMap(Object.fromEntries(Object.entries(kept).sort(([a], [b]) => (a < b ? -1 : 1))));
      expect(textOf(text)).toBe(whole(kept).toString());
      expect(text.get(key)).toEqual(value);
      expect(text.with(key, value)).toBe(text);
    }
    const again = await MapText.read({ ...form, isSorted }, Buffer.from(textOf(text)));
    expect(KEYS.map((key) => again!.get(key))).toEqual(KEYS.map((key) => kept[key]));
  },
);

it.each<[string, string]>([
  ['in another form', '{"a.txt":[]}'],
  ['that ends early', whole({ a: [] }).toString().trim()],
  ['with two members in one', whole({ a: [] }).toString().replace('[]', '[], "b": []')],
  ['with one member twice', whole({ a: [], b: [] }).toString().replace('"b"', '"a"')],
  ['with a member that may not stay', whole({ a: [], b: 'bad' }).toString()],
  ['in another order', whole({ a: [], 7: [] }).toString().replace('"7"', '"b"').replace('"a"', '"7"')],
  ['without anything', ''],
])('takes no file %s', async (_, text) => {
  expect(await MapText.read(form, Buffer.from(text))).toBeNull();
});

it('writes a map of any size', async () => {
  const fogs = Object.fromEntries(['a', 'b', 'c'].map((key) => [key, key.repeat(300_000)]));
  expect(textOf(await MapText.of(form, fogs)) === whole(fogs).toString()).toBe(true);
});
