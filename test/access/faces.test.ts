// What a checker of accessibility finds on every face of the window.
import { mkdtempSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { run } from 'axe-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { FACES, show, writeFiles } from './faces.ts';

declare const axe: { run: typeof run };

/** Line numbers and the colours of JSON are as faint as they are meant to be. */
const FAINT = '.line-no, .line-body';

/**
 * All tests here draw their pages from this one shared application; only the files are made anew
 * for each.
 */
const app = shareApp();
/**
 * Read as text, because it has to run inside the page and not in the test's process. An ES module
 * has no `require` of its own, so one is made to find the package.
 */
const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
let folder: string;
// A file opens as it was left, and a key that shows a document then shows the lines again: each test has files of its own.
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-faces-'));
  writeFiles(folder);
});
afterEach(() => removeFolder(folder));

// The file is part of the title because two faces are called "hits in it". For a face without a
// file, `join` turns the undefined into nothing.
it.each(FACES.map((face) => [[face.name, face.file].join(' '), face] as const))('%s', async (_, face) => {
  const page = await app.open();
  await show(page, folder, face);
  await page.evaluate(checker);
  // What is still fading in has no contrast yet.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(
        ({ playState, effect }) =>
          playState !== 'running' || effect?.getComputedTiming().endTime === Infinity,
      ),
  );
  // The function runs in the page and can't see this module, so the selector comes in as an
  // argument. `elementRef` is what gives each node its `element`, which `closest` needs. Faint
  // parts are let off for contrast alone: any other violation in them still counts. Elements can't
  // be handed back to the test, so strings are.
  const found = await page.evaluate(async (faint) => {
    const { violations } = await axe.run({ elementRef: true, preload: false, resultTypes: ['violations'] });
    return violations.flatMap(({ id, nodes }) =>
      nodes
        .filter(({ element }) => id !== 'color-contrast' || !element!.closest(faint))
        .map(({ html }) => `${id}: ${html}`),
    );
  }, FAINT);
  // Compared with an empty list, so that a failure prints the rule and the markup of each element.
  expect(found).toEqual([]);
});

it.each([
  ['its contents', 12],
  ['a document', 8],
  ['its style', 12],
])('surrounds whatever has the keyboard with a whole ring of its own: %s', async (name, presses) => {
  const page = await app.open();
  // As on a small screen at twice its size.
  await page.setViewportSize({ width: 640, height: 400 });
  await show(page, folder, FACES.find((face) => face.name === name)!);
  // A set, as Tab may come round to the same element again.
  const faults = new Set<string>();
  for (let press = 0; press < presses; press++) {
    await page.keyboard.press('Tab');
    const fault = await page.evaluate(() => {
      const element = document.activeElement!;
      const { outlineStyle, outlineWidth, outlineOffset } = getComputedStyle(element);
      if (outlineStyle === 'none') return null;
      const { top, bottom } = element.getBoundingClientRect();
      // How far the ring reaches beyond the element: 2px of outline at an offset of 1px take 3px.
      const ring = Number.parseFloat(outlineWidth) + Number.parseFloat(outlineOffset);
      let around = element.parentElement!;
      // The nearest ancestor that doesn't let its content overflow would cut the ring off; failing
      // one, the body is the measure.
      while (getComputedStyle(around).overflowY === 'visible' && around !== document.body)
        around = around.parentElement!;
      const box = around.getBoundingClientRect();
      // One pixel is allowed for fractions: with the element's top at 10, a ring of 3 and a box
      // from 7.5, 7 is still above 6.5.
      const isWhole = top - ring > box.top - 1 && bottom + ring < box.bottom + 1;
      return isWhole && outlineStyle === 'solid' ? null : `${outlineStyle} ${element.outerHTML.slice(0, 80)}`;
    });
    if (fault) faults.add(fault);
  }
  expect([...faults]).toEqual([]);
});

it('tells in high contrast what is found, chosen and pressed from what stands beside it', async () => {
  const page = await app.open();
  await page.emulateMedia({ forcedColors: 'active' });
  // Takes the first face of that name, which is the one of the poem; the selectors below look in
  // its text view.
  await show(page, folder, FACES.find(({ name }) => name === 'hits in it')!);
  const colours = await page.evaluate(() => {
    // Stands inside the callback because the page knows nothing of the test's functions. A
    // selector that finds nothing makes `getComputedStyle` throw, so a missing state can't pass
    // unnoticed.
    const look = (selector: string) => {
      const { color, backgroundColor } = getComputedStyle(document.querySelector(selector)!);
      return { color, backgroundColor };
    };
    return {
      found: look('#text-view mark.hit:not(.cur)'),
      current: look('#text-view mark.cur'),
      chosen: look('.hit-item.on'),
      other: look('.hit-item:not(.on)'),
      pressed: look('.seg-btn.on'),
      released: look('.seg-btn:not(.on)'),
    };
  });
  // First each text against its own ground, then the grounds of each pair against one another.
  for (const { color, backgroundColor } of Object.values(colours)) expect(color).not.toBe(backgroundColor);
  const { found, current, chosen, other, pressed, released } = colours;
  expect(found.backgroundColor).not.toBe(current.backgroundColor);
  expect(chosen.backgroundColor).not.toBe(other.backgroundColor);
  expect(pressed.backgroundColor).not.toBe(released.backgroundColor);
});
