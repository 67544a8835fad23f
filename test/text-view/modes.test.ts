// Switches between the modes of a text: its lines, formatted JSON, a rendered document.
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type JsonSite, startJsonSite, switchTo, topRow } from './json-site.ts';

/**
 * Set once in beforeAll and shared by the tests below. It stays undefined if the start rejects,
 * hence the optional call in afterAll.
 */
let site: JsonSite;
beforeAll(async () => {
  site = await startJsonSite();
});
afterAll(() => site?.close());

it('a switch to Markdown and back keeps the line; a refused one changes nothing', async () => {
  const page = await site.open('readme');
  await page.evaluate(() => jsonHarness.view.gotoLine(43));
  expect(await switchTo(page, 'markdown')).toMatchObject({
    changed: true,
    mode: 'markdown',
    viewLines: 240,
  });
  // A refusal comes back as a result with an error and the mode that stays, not as a rejection.
  expect(await switchTo(page, 'json')).toMatchObject({
    mode: 'markdown',
    error: '这个文件里没有找到 JSON',
  });
  expect(await page.locator('#markdown-view').isVisible()).toBe(true);
  await switchTo(page, 'plain');
  expect((await topRow(page)).number).toBe('44');
});

it('a switch to and fro leads to the same spot of a paragraph', async () => {
  const page = await site.open('readme');
  await switchTo(page, 'markdown');
  // Without an argument it only reads. With one it returns what the browser made of the value, so
  // the later reading can be compared exactly.
  const scrolled = (top?: number) =>
    page.evaluate((top) => {
      const { host } = jsonHarness.modes.markdown;
      if (top !== undefined) host.scrollTop = top;
      return host.scrollTop;
    }, top);
  const place = await scrolled(1234);
  // Three rounds, because a small drift in each conversion would add up.
  for (let round = 0; round < 3; round++) {
    await switchTo(page, 'plain');
    await switchTo(page, 'markdown');
  }
  expect(await scrolled()).toBe(place);
});

it('a document that is made anew leaves a reader where he has gone on meanwhile', async () => {
  const page = await site.open('readme');
  await switchTo(page, 'markdown');
  const scrolled = await page.evaluate(async () => {
    const { modes } = jsonHarness;
    const { host } = modes.markdown;
    host.scrollTop = 600;
    // The place is taken at 600, then the reader moves to 1234. Handing back the old place must
    // not win over the newer position when the document is rebuilt.
    const before = modes.place();
    host.scrollTop = 1234;
    modes.returnTo(before);
    await modes.setViewMode('markdown', { anew: true });
    return host.scrollTop;
  });
  expect(scrolled).toBe(1234);
});

it('a switch gives way to a newer one, and to another file', async () => {
  const page = await site.open('pretty');
  const results = await page.evaluate(async () => {
    const { modes, open, view } = jsonHarness;
    // Nothing is awaited between these calls, so they overlap: the second cancels the first, and
    // opening another file cancels the third.
    const first = modes.setViewMode('json');
    const second = modes.setViewMode('table');
    const third = modes.setViewMode('json');
    open('readme');
    return [await first, await second, await third, view.viewMode];
  });
  expect(results).toMatchObject([
    { cancelled: true },
    { changed: false, mode: 'plain' },
    { cancelled: true },
    'plain',
  ]);
});

it('a switch says why it is refused', async () => {
  const page = await site.open('pretty');
  const refused = await page.evaluate(async () => {
    const { modes, api, view, open, rest } = jsonHarness;
    // Gives 'shown' for a switch that succeeds, so a missing refusal appears in the compared list.
    const errorOf = async (mode: string) => {
      const result = await modes.setViewMode(mode);
      return 'error' in result ? result.error : 'shown';
    };
    const errors = [await errorOf('markdown')];
    api.failNext = true;
    errors.push(await errorOf('json'));
    open('deep');
    errors.push(await errorOf('json'));
    open('pretty');
    await rest();
    await view.applyFilter('status');
    errors.push(await errorOf('json'));
    // The lint rejects where a switch returns an error, so its message is taken from the catch.
    errors.push((await modes.runJsonLint().catch((fault: Error) => fault.message)) as string);
    return errors;
  });
  expect(refused).toEqual([
    '仅 Markdown 文件可使用此视图',
    '读取失败',
    '嵌套超过 32 层，无法完整展开，已保持原文显示',
    '请先取消原文过滤，再查看完整 JSON',
    '请先取消过滤，再校验完整 JSON',
  ]);
});
