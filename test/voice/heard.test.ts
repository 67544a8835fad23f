/** What comes out of the loudspeaker when a window reads aloud, by the real engine. */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { appWithVoice, barText, markedLine, press, SOON } from './reader.ts';
import { listen, whatWasHeard } from './recorder.ts';

/** Of the page: only functions handed to `evaluate` see it. */
declare const __narration: { readonly audio: { readonly context: AudioContext } };

const { open, textFile } = appWithVoice();

it('lets every sentence be heard whole, and marks the one that is', async () => {
  // In 0.1 s: no two neighbours are equally long.
  const lengths = Array.from({ length: 30 }, (_, n) => 2 + ((n * 3) % 5));
  // The lengths run 2, 5, 3, 6, 4 and then over again, so a sentence that is lost, doubled or out
  // of its turn shifts the list and shows in the comparison.
  const page = await open(
    textFile(
      // Read aloud once, a file goes on at its end.
      `thirty ${Date.now()}.txt`,
      lengths.map((length) => `${'字'.repeat(length)}。`),
    ),
  );
  // The recorder has to be on before the button is pressed, or the start of the first sentence
  // could be missing.
  await listen(page, { first: 800, others: 100 });
  await press(page, '#btn-narrate');
  await expect.poll(() => barText(page)).toBe('已读完');

  await page.waitForTimeout(600);
  const { sounds, marked } = await whatWasHeard(page);
  // Lengths are in seconds and a character takes a tenth of one, so five characters, heard for 0.5
  // s, give 5. Full stops add nothing.
  expect(sounds.map(({ length }) => Math.round(length * 10))).toEqual(lengths);
  for (const [index, { length }] of sounds.entries()) expect(length).toBeCloseTo(lengths[index]! / 10, 1);
  // Lines count from 1 here; entries with 0 stand for no line and are left out.
  const lines = marked.filter(({ line }) => line > 0);
  expect(lines.map(({ line }) => line)).toEqual(lengths.map((_, index) => index + 1));
  // A busy machine may hold up one mark, never half of them.
  const late = lines.map(({ at }, index) => Math.abs(at - sounds[index]!.start)).sort((a, b) => a - b);
  // Entry 15 of the 30 sorted delays, the median. Pairing marks and sounds by index holds because
  // both lists were compared with all the sentences above.
  expect(late[late.length >> 1]).toBeLessThan(0.3);
});

it('frees the loudspeaker while it is paused, goes on within the word, and lets one window speak at a time', async () => {
  const other = await open(textFile('other window.txt', ['别的窗口也想说话。'.repeat(9)]));
  const page = await open(textFile('paused.txt', [`${'字'.repeat(80)}。`]));
  await listen(page, { first: 0, others: 0 });
  await press(page, '#btn-narrate');
  await expect.poll(() => markedLine(page), SOON).toBe(1);
  // Nobody pauses the first window: the start of the second one must do it.
  await press(other, '#btn-narrate');
  const device = () => page.evaluate(() => __narration.audio.context.state);
  // A paused narration has to suspend its audio context, not just play silence.
  await expect.poll(device, SOON).toBe('suspended');
  expect(await page.getAttribute('[data-act="play"]', 'aria-label')).toBe('播放');

  await press(page, '[data-act="play"]');
  await expect.poll(() => other.getAttribute('[data-act="play"]', 'aria-label')).toBe('播放');
  // The second window is silenced for good, so that nothing takes the turn from the first one
  // before its end.
  await press(other, '[data-act="stop"]');
  await expect.poll(() => barText(page), SOON).toBe('已读完');
  await page.waitForTimeout(600);
  const { sounds } = await whatWasHeard(page);
  // The pause cuts the 80 characters into several sounds, so their lengths are added up: 80 times
  // 0.1 s is 8 s. Starting the sentence over would give more, dropping the rest of it less.
  expect(sounds.reduce((sum, { length }) => sum + length, 0)).toBeCloseTo(8, 1);
});

it('lets the later one of two windows speak that begin while the voice loads', async () => {
  const long = Array(30).fill('两个窗口都想说话。');
  const [first, second] = [await open(textFile('first.txt', long)), await open(textFile('second.txt', long))];
  // Both buttons must be ready before the first press, so that the second press follows at once,
  // while the voice still loads.
  for (const page of [first, second]) {
    await page.locator('#btn-narrate:not([hidden])').waitFor({ state: 'attached' });
  }
  await press(first, '#btn-narrate');
  await press(second, '#btn-narrate');
  const offered = (page: Page) => page.getAttribute('[data-act="play"]', 'aria-label');
  // Once the second window is past its second line, a late start of the first one would have had
  // time to show in the labels.
  await expect.poll(() => markedLine(second), SOON).toBeGreaterThan(2);
  expect([await offered(first), await offered(second)]).toEqual(['播放', '暂停']);
});
