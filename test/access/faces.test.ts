// What a checker of accessibility finds on every face of the window.
import { mkdtempSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { AxeResults, run } from 'axe-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { FACES, show, writeFiles } from './faces.ts';

declare const axe: { run: typeof run };

/** Line numbers and the colours of JSON are as faint as they are meant to be. */
const FAINT = ['.line-no', '.line-body'];

const app = shareApp();
const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-faces-'));
  writeFiles(folder);
});
afterAll(() => removeFolder(folder));

const found = ({ violations }: AxeResults) =>
  violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));

it.each(FACES.map((face) => [[face.name, face.file].join(' '), face] as const))('%s', async (_, face) => {
  const page = await app.open();
  await show(page, folder, face);
  await page.evaluate(checker);
  const [all, contrasts] = await page.evaluate(async (faint) => {
    const rules = { 'color-contrast': { enabled: false } };
    return [
      await axe.run(document, { rules }),
      await axe.run({ exclude: faint }, { runOnly: ['color-contrast'] }),
    ];
  }, FAINT);
  expect([...found(all!), ...found(contrasts!)]).toEqual([]);
});
