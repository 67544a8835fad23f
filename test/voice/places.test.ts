/** Where reading aloud begins, what a step does, and where it goes on. */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import type { ShellWindow } from '../shell/window.ts';
import { appWithVoice, barText, press, pressAt, SOON } from './reader.ts';

const { open, userDataDir } = appWithVoice();

const stored = (page: Page, file: string) =>
  page.evaluate(async (file) => {
    // The time changes with every save, so it is taken out and the rest can be compared as a
    // whole.
    const { updatedAt, ...place } = (await window.koviReader.voices.getPosition(file))!;
    return place;
  }, file);

/** As soon as the file shows. */
async function begin(page: Page): Promise<void> {
  // Waits for the button to lose its `hidden` attribute, not for it to be visible on the screen.
  await page.locator('#btn-narrate:not([hidden])').waitFor({ state: 'attached' });
  await press(page, '#btn-narrate');
}

/**
 * A custom highlight adds no elements to the page, so no selector finds it. The marked text is
 * read from its ranges; without a highlight the list is empty.
 */
const marked = (page: Page) =>
  page.evaluate(() => [...(CSS.highlights.get('narrating') ?? [])].map((range) => `${range}`));

/** Shows another file in between. */
async function openAnew(page: Page, file: string): Promise<void> {
  // Opening another file first makes the second opening a real one, so the place has to come from
  // what was stored.
  const other = path.join(userDataDir, 'other.txt');
  writeFileSync(other, '别的。');
  for (const each of [other, file]) {
    await page.evaluate((path) => (window as unknown as ShellWindow).__openByPath(path), each);
  }
}

// With `\r\n` a line end is two characters long. An offset that counts it as one would move the
// mark further off with each line.
describe.each(['\n', '\r\n'])('in a text whose lines end with %j', (lineEnd) => {
  const name = lineEnd === '\n' ? 'lf' : 'crlf';
  const fileOf = (title: string, lines: readonly string[]) => {
    // Each try has a file that was never heard.
    const file = path.join(userDataDir, `${title} ${name} ${Date.now()}.txt`);
    writeFileSync(file, lines.join(lineEnd));
    return file;
  };

  it('steps go by sentences, and the place is the sentence', async () => {
    const long = '这一句要读上好一会儿才完呢';
    const file = fileOf('steps', [`一${long}。二${long}。三${long}。`, `四${long}。`]);
    const page = await open(file);
    await begin(page);
    for (const [step, expected] of [
      ['next', '一'],
      ['next', '二'],
      ['next', '三'],
      ['prev', '四'],
      ['stop', '四'],
    ]) {
      // Each button is pressed while its sentence is the one announced. The step from the third
      // sentence crosses into the second line.
      await pressAt(page, new RegExp(`: ${expected}这`), `[data-act="${step}"]`);
    }
    // Lines count from 0 here. The sentence opens its line, so the place has no `col`.
    await expect.poll(() => stored(page, file)).toEqual({ domain: 'text', line: 1 });

    // What is marked is the sentence, and nothing of the line before.
    await begin(page);
    await expect.poll(() => marked(page), SOON).toEqual([`四${long}。`]);
    expect(await page.locator('.line.narrating').count()).toBe(1);
  });

  it('a place in the middle of a line is kept', async () => {
    const file = fileOf('middle', ['很短的一句。这里停下来，明天从这一句接着往下听。后面还有。']);
    const page = await open(file);
    await begin(page);
    await pressAt(page, /: 这里停下来/, '[data-act="stop"]');
    // The first sentence has six characters with its full stop, so the second begins at column 6.
    // The start of the sentence is stored, not the point where the voice stopped.
    await expect.poll(() => stored(page, file)).toEqual({ domain: 'text', line: 0, col: 6 });
    await openAnew(page, file);
    await begin(page);
    // Reading takes up the stored sentence from its first character, and the one before it in the
    // line isn't marked.
    await expect.poll(() => marked(page), SOON).toEqual(['这里停下来，明天从这一句接着往下听。']);
  });
});

it('begins with the first sentence on the page, and at the beginning once all was heard', async () => {
  const file = path.join(userDataDir, `in view ${Date.now()}.txt`);
  const lines = Array.from({ length: 300 }, (_, n) => `这是第${n}行，读起来要花一点时间。`);
  writeFileSync(file, lines.join('\n'));
  const page = await open(file);
  const top = () => page.evaluate(() => document.querySelector('#text-view')!.scrollTop);
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(150));
  const before = await top();
  await begin(page);
  // Any line from 150 to 159 will do, since the first sentence that stands whole on the page need
  // not be the line jumped to.
  await expect.poll(() => barText(page), SOON).toMatch(/第15\d行/);
  // Beginning to read must not scroll the text away under the reader.
  expect(await top()).toBe(before);

  await page.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(299));
  await press(page, '[data-act="stop"]');
  // The place is put on the last of the 300 lines by hand, which saves reading all the others
  // aloud.
  await page.evaluate(
    (file) => window.koviReader.voices.recordPosition(file, { domain: 'text', line: 299 }),
    file,
  );
  await openAnew(page, file);
  await begin(page);
  await expect.poll(() => barText(page), SOON).toBe('已读完');
  // Reaching the end sets the place back to the first line, so the next start begins there and not
  // at the last sentence.
  await expect.poll(() => stored(page, file)).toEqual({ domain: 'text', line: 0 });
});
