/*
 * Follows options through the preset layers both ways: a preset is laid over the defaults, the
 * differences are taken out for storage, and the full set is rebuilt from them. The sets at the
 * top are only read or spread into copies, so the tests need no order. The ids passed along limit
 * a result to what a domain offers.
 */
import { describe, expect, it } from 'vitest';
import { allDomains, specOf } from '../text/domains.ts';
import { defaults } from './option-rules.ts';
import {
  applyPreset,
  diffFromPreset,
  isDeviated,
  matchPreset,
  PRESET_IDS,
  PRESETS,
  presetLabel,
  resolve,
} from './presets.ts';

const TEXT = specOf('text').options;
const TABLE = specOf('table').options;
const EPUB = specOf('epub');
const read = applyPreset('read', TEXT);

it('applies a preset over the defaults, within the options offered', () => {
  expect(applyPreset('read')).toEqual({ ...defaults(), ...PRESETS.read });
  expect(applyPreset('read', TABLE)).toEqual({
    ...defaults(TABLE),
    gutter: 'off',
    wrap: 'on',
    density: 'loose',
    typeface: 'serif',
    accent: 'off',
  });
  // Each ends at the empty patch. "constructor" would be found through the prototype chain, so
  // `isPreset` asks for own keys; null already fails its string check.
  for (const id of ['plain', 'nope', 'constructor', null])
    expect(applyPreset(id, TEXT)).toEqual(defaults(TEXT));
});

describe('a stored entry', () => {
  it('gives back the options it was made from, against either preset', () => {
    const options = { ...read, gutter: 'on', fogRadius: '2.43', jsonLint: 'on' };
    for (const preset of PRESET_IDS) {
      expect(resolve({ preset, diff: diffFromPreset(options, preset, TEXT) }, TEXT)).toEqual(options);
    }
    expect(diffFromPreset(options, 'read', TEXT)).toEqual({
      gutter: 'on',
      fogRadius: '2.43',
      jsonLint: 'on',
    });
  });

  it('keeps the preset where a stored value is bad', () => {
    // One value of the wrong type, one that isn't offered and one unknown option. They are dropped
    // singly, so wrap and density fall back to the preset's values and gutter still counts.
    const diff = { gutter: 'on', wrap: 42, density: 'huge', nope: 'x' };
    expect(resolve({ preset: 'read', diff }, TEXT)).toEqual({ ...read, gutter: 'on' });
  });

  it('may be missing in whole or in part', () => {
    for (const entry of [null, undefined, {}, { preset: 'nope', diff: null }]) {
      expect(resolve(entry, TEXT)).toEqual(defaults(TEXT));
    }
  });

  it("beats the domain's own defaults, which beat the preset", () => {
    const options = (diff: object) =>
      resolve({ preset: 'read', diff: { ...diff } }, EPUB.options, EPUB.defaults);
    expect(options({}).paging).toBe('on');
    // The bad value has to go before the layers are merged: spread over them, it would hide the
    // domain's "on" from the final `normalize`.
    expect(options({ paging: 'maybe' }).paging).toBe('on');
    expect(options({ paging: 'off' }).paging).toBe('off');
  });
});

it('recognises the preset that options amount to', () => {
  expect(matchPreset(defaults(TEXT), TEXT)).toBe('plain');
  expect(matchPreset({ ...read, jsonLint: 'on' }, TEXT)).toBe('read');
  expect(matchPreset({ ...read, gutter: 'on' }, TEXT)).toBeNull();
  // No option of a picture belongs to a preset: both match.
  for (const domain of allDomains()) {
    expect(matchPreset(defaults(specOf(domain).options), specOf(domain).options)).toBe('plain');
  }
});

it('does not call a check an adjustment, but stores it', () => {
  // `isDeviated` compares style options only, while the stored diff runs over all ids given.
  const options = { ...defaults(TABLE), cellLint: 'on' };
  expect(isDeviated(options, 'plain', TABLE)).toBe(false);
  expect(diffFromPreset(options, 'plain', TABLE)).toEqual({ cellLint: 'on' });
});

it('names presets', () => {
  expect(['read', 'plain', 'x'].map(presetLabel)).toEqual(['阅读', '原文', 'x']);
});
