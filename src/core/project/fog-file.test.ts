import { expect, it } from 'vitest';
import { fogText, parseFogFile, serializeFogFile } from './fog-file.ts';
import { storedMap } from './json.ts';

it.each([
  ['{"version":1,"fogs":{}}', 'empty', []],
  ['{"version":1,"fogs":{"a.txt":[]}}', 'ok', ['a.txt']],
  ['{"version":1,"a.txt":[]}', 'ok', ['a.txt']],
  ['{"version":[[1,0,2]]}', 'ok', ['version']],
  ['{"fogs":[]}', 'ok', ['fogs']],
  ['{"version":1}', 'none', []],
  ['[]', 'corrupted', []],
  ['', 'corrupted', []],
])('%s reads as %s', (text, state, keys) => {
  const parsed = parseFogFile(text);
  expect([parsed.state, Object.keys(parsed.map)]).toEqual([state, keys]);
});

it('writes in pieces what the whole map would give at once', () => {
  const rows = Array.from({ length: 30_000 }, (_, i) => [i, 0, 40]);
  for (const fogs of [
    {},
    { 'b"\n.txt': [], 7: [[1, 0, 2]], a: { odd: 'x\ny' } },
    { a: rows, b: rows, c: [] },
  ]) {
    const texts = storedMap<string>();
    for (const [key, blob] of Object.entries(fogs)) texts[key] = fogText(blob);
    expect([...serializeFogFile(texts)].join('')).toBe(`${JSON.stringify({ version: 1, fogs }, null, 2)}\n`);
  }
});
