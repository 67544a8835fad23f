/*
 * Feeds raw file texts to the fog parser and checks the state together with the keys that survive.
 */
import { expect, it } from 'vitest';
import { parseFogFile } from './fog-file.ts';

// A numeric `version` is dropped from a bare map; an array there stays as a key.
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
