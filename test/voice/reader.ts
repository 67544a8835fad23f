/** Windows that read aloud with a tiny voice, and what they show of it. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { registerInstalled } from '../../src/main/voice/voice-store.ts';
import { removeFolder, type SharedApp, shareApp } from '../harness.ts';
import { makeTinyVoice, TINY_PACKAGE } from './tiny-voice.ts';

export interface AppWithVoice extends SharedApp {
  readonly userDataDir: string;
  textFile(name: string, lines: readonly string[]): string;
}

/** Called once at the top of a test file. */
export function appWithVoice(): AppWithVoice {
  const userDataDir = mkdtempSync(path.join(tmpdir(), 'kovi-voice-'));
  beforeAll(async () => {
    makeTinyVoice(path.join(userDataDir, 'voices/tiny'));
    await registerInstalled(path.join(userDataDir, 'voices'), TINY_PACKAGE, new Date());
  });
  const app = shareApp({ userDataDir });
  afterAll(() => removeFolder(userDataDir));
  return {
    ...app,
    userDataDir,
    textFile(name, lines) {
      const file = path.join(userDataDir, name);
      writeFileSync(file, lines.join('\n'));
      return file;
    },
  };
}

export const SOON = { interval: 20 };

export const press = (page: Page, selector: string) =>
  page.evaluate((selector) => document.querySelector<HTMLElement>(selector)!.click(), selector);
export const markedLine = (page: Page) =>
  page.evaluate(() => Number(document.querySelector<HTMLElement>('.line.narrating')?.dataset.line ?? 0));
export const barText = (page: Page) => page.textContent('#narration-current');
