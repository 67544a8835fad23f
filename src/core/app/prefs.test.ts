/*
 * Feeds one raw value after another to `sanitizePrefs` and compares what is left of it: valid keys
 * stay, text becomes a number, and the rest is dropped.
 */
import { expect, it } from 'vitest';
import { sanitizePrefs } from './prefs.ts';

// By `Number` alone, '0x1' would be 1 and ' ' would be 0, so these rows rest on the decimal
// pattern.
it.each([
  [
    { theme: 'anything', size: '' },
    { theme: 'anything', size: '' },
  ],
  [{ theme: 1, size: null, other: 'x' }, {}],
  [
    { narrationSpeed: 0.5, narrationSid: 0 },
    { narrationSpeed: 0.5, narrationSid: 0 },
  ],
  [
    { narrationSpeed: '1.25', narrationSid: '7' },
    { narrationSpeed: 1.25, narrationSid: 7 },
  ],
  [{ narrationSpeed: 2.01, narrationSid: 2.5 }, {}],
  [{ narrationSpeed: 0.49, narrationSid: -1 }, {}],
  [{ narrationSpeed: '', narrationSid: ' ' }, {}],
  [{ narrationSpeed: true, narrationSid: '0x1' }, {}],
  [{ narrationSpeed: Number.NaN, narrationSid: Number.POSITIVE_INFINITY }, {}],
  [['theme'], {}],
  [null, {}],
])('%j counts as %j', (raw, prefs) => {
  expect(sanitizePrefs(raw)).toEqual(prefs);
});
