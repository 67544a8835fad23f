/** Files to read on in, and reading on as a person does. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect } from 'vitest';
import { removeFolder } from '../harness.ts';
import { settled } from './window.ts';

export interface ReadingFiles {
  readonly folder: string;
  readonly novel: string;
  readonly notes: string;
}

/** Called once at the top of a test file, they are there while its tests run. */
export function readingFiles(): ReadingFiles {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-place-'));
  const [novel, notes] = [path.join(folder, '长夜.txt'), path.join(folder, '笔记.md')];
  beforeAll(() => {
    const lines = Array.from({ length: 4000 }, (_, i) =>
      i % 50 === 0
        ? `第${i / 50 + 1}章`
        : `　　第${i + 1}句。${'雪下了一夜，灯火未眠。'.repeat((i * 7) % 5)}`,
    );
    writeFileSync(novel, lines.join('\n'));
    writeFileSync(
      notes,
      lines.map((line, i) => (i % 50 === 0 ? `\n## ${line}\n` : `${line.trim()}\n`)).join('\n'),
    );
  });
  afterAll(() => removeFolder(folder));
  return { folder, novel, notes };
}

/** With the wheel over the text. Answers the line at its top then. */
export async function readOn(page: Page, pixels: number): Promise<string> {
  const before = await settled(page);
  await page.mouse.move(400, 400);
  await page.mouse.wheel(0, pixels);
  const line = await settled(page);
  expect(line).not.toBe(before);
  return line;
}
