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
/**
 * Presses a button while a sentence is heard, which is named like "3: 雪落。" by its line and its words. A driver on a busy
 * machine might hear of it only when the next one has begun.
 */
export const pressAt = (page: Page, sentence: RegExp, selector: string) =>
  page.evaluate(
    async ([sentence, selector]) => {
      const now = () => {
        const line = document.querySelector<HTMLElement>('.line.narrating')?.dataset.line;
        return `${line}: ${document.querySelector('#narration-current')?.textContent}`;
      };
      while (!new RegExp(sentence!).test(now())) await new Promise(requestAnimationFrame);
      document.querySelector<HTMLElement>(selector!)!.click();
    },
    [sentence.source, selector],
  );
/** Until the bar has shown these words, however soon it shows others. To be called before what leads there. */
export const willSay = (page: Page, words: string) =>
  page.evaluate(async (words) => {
    while (!document.querySelector('#narration-current')?.textContent.includes(words)) {
      await new Promise(requestAnimationFrame);
    }
  }, words);
export const markedLine = (page: Page) =>
  page.evaluate(() => Number(document.querySelector<HTMLElement>('.line.narrating')?.dataset.line ?? 0));
export const barText = (page: Page) => page.textContent('#narration-current');
