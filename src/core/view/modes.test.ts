/*
 * Checks which view modes a text can enter, which presets a mode allows, and which row of segments
 * comes out of both. The first cases hand raw mode ids and detected shapes straight to the rules
 * in modes.ts. The later ones start from a page state of domain, mode, preset and detected shape,
 * and read the segments that view-switch.ts builds. Cases share constants but spread them into new
 * objects, so their order doesn't matter.
 */
import { describe, expect, it } from 'vitest';
import {
  availableModes,
  modeLabel,
  nextPresetIn,
  normalizeMode,
  presetAllowedIn,
  suggestsMode,
} from './modes.ts';
import { autoloadModeFor, lensIsSelectable, presetsForView, viewLensSegments } from './view-switch.ts';

const WHOLE = { shape: 'whole', confident: true, valid: true };

it('restores only modes that a person switches to', () => {
  expect(['plain', 'markdown', 'json'].map(normalizeMode)).toEqual(['plain', 'markdown', 'json']);
  // The first four are declared modes with `enabled: false`. "constructor" is found on any plain
  // object, so it passes only a lookup that ignores own keys.
  for (const raw of ['table', 'read', 'canvas', 'diff', 'JSON', 'constructor', '', null, 3]) {
    expect(normalizeMode(raw)).toBe('plain');
  }
  // "table" has a label of its own, but the id is normalized before the lookup and gives that of
  // "plain".
  expect(['json', 'table', 'nope'].map(modeLabel)).toEqual(['JSON', '原文', '原文']);
});

// Available and suggested part ways for fragments: the shape can be entered, but the detection
// isn't confident. JSON lines carry no `valid`, which doesn't count against them.
it.each([
  ['nothing detected', null, false, false],
  ['a JSON document', WHOLE, true, true],
  ['JSON with a trailing comma', { ...WHOLE, valid: false }, false, false],
  ['JSON lines', { shape: 'lines', confident: true }, true, true],
  ['a few fragments', { shape: 'embedded', confident: false }, true, false],
  ['broken JSON', { shape: 'invalid', confident: true, valid: false }, false, false],
  ['no JSON', { shape: 'none', confident: false }, false, false],
])('%s: JSON is available %s, suggested %s', (_, detect, available, suggested) => {
  expect(availableModes(detect).map((mode) => [mode.id, mode.available])).toEqual([
    ['plain', true],
    ['markdown', false],
    ['json', available],
  ]);
  expect(suggestsMode(detect, 'json')).toBe(suggested);
  // "plain" lists no shapes, so it is never suggested although it is always available.
  expect(suggestsMode(detect, 'plain')).toBe(false);
  expect(suggestsMode(detect, 'table')).toBe(false);
});

it('suggests Markdown for the shape that the page passes', () => {
  expect(suggestsMode({ shape: 'markdown', confident: true }, 'markdown')).toBe(true);
});

it('offers the presets that a mode allows', () => {
  expect(presetAllowedIn('json', 'read')).toBe(false);
  // "table" is judged as "plain", whose presets include "read"; its own declaration lists just
  // "plain".
  expect(presetAllowedIn('table', 'read')).toBe(true);
  expect(presetsForView('json')).toEqual([{ id: 'plain', label: '原文' }]);
  expect(presetsForView('markdown')).toEqual([{ id: 'read', label: '阅读' }]);
  expect(presetsForView('table').map(({ id }) => id)).toEqual(['plain', 'read']);
});

// An unknown preset has index -1, so the step lands on index 0; from "read" it is (1 + 1) % 2 = 0.
// Modes with a single preset give null.
it.each([
  ['plain', 'plain', 'read'],
  ['plain', 'read', 'plain'],
  ['plain', 'nope', 'plain'],
  ['json', 'plain', null],
  ['markdown', 'read', null],
])('in %s the preset key goes from %s to %s', (mode, current, next) => {
  expect(nextPresetIn(mode, current)).toBe(next);
});

describe('the row of views', () => {
  const text = { domain: 'text', viewMode: 'plain', preset: 'plain' };
  const labels = (context: object) =>
    viewLensSegments({ ...text, ...context }).map(({ label, active }) => (active ? `[${label}]` : label));

  // Markdown appears through `isMarkdown`, even beside a JSON shape; a detected Markdown shape
  // alone, as in the last row, adds no segment.
  it.each([
    [{}, ['[原文]', '阅读']],
    [{ preset: 'read' }, ['原文', '[阅读]']],
    [{ detect: WHOLE }, ['[原文]', '阅读', 'JSON']],
    [{ detect: WHOLE, viewMode: 'json' }, ['原文', '阅读', '[JSON]']],
    [{ detect: { ...WHOLE, valid: false } }, ['[原文]', '阅读']],
    [{ isMarkdown: true, detect: WHOLE }, ['[原文]', '阅读', 'Markdown', 'JSON']],
    [{ detect: { shape: 'markdown', confident: true } }, ['[原文]', '阅读']],
  ])('of text under %j', (context, expected) => {
    expect(labels(context)).toEqual(expected);
  });

  it('leads to a preset of the plain view or to a mode with its own look', () => {
    expect(viewLensSegments({ ...text, detect: WHOLE }).map(({ intent }) => intent)).toEqual([
      { viewMode: 'plain', preset: 'plain' },
      { viewMode: 'plain', preset: 'read' },
      { viewMode: 'json', preset: null },
    ]);
  });

  // Where no mode loads by itself, the label falls back to that of "plain". The single segment
  // still carries an intent, though it can't be chosen.
  it.each([
    ['table', 'table', '表格'],
    ['epub', 'read', '阅读'],
    ['word', 'read', '阅读'],
    ['pdf', 'canvas', '版面'],
    ['image', null, '原文'],
    [undefined, null, '原文'],
  ])('of %s is one label', (domain, mode, label) => {
    const id = mode ?? 'plain';
    expect(autoloadModeFor(domain)).toBe(mode);
    expect(lensIsSelectable(domain)).toBe(false);
    expect(viewLensSegments({ domain })).toEqual([
      { id, label, kind: 'static', active: true, intent: { viewMode: id, preset: 'plain' } },
    ]);
  });
});
