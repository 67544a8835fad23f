// What a reader does with the hand: clicks, selections, the wheel, and the pointer in the fog.
import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, it } from 'vitest';
import type { AnnotationType } from '../../src/core/book/annotation.ts';
import { settled, sweep } from '../fog/browser.ts';
import { bookSite } from './site.ts';

const site = bookSite();
let page: Page;
beforeEach(async () => {
  page = await site.open();
  await page.evaluate(() => book.open(book.novel(30_000)));
});

const pageNumber = () => page.evaluate(() => book.view.page);
/** Marks what is selected, as the notes do. */
const mark = (type: AnnotationType, note = '') =>
  page.evaluate(([type, note]) => book.mark(type, note), [type, note] as const);
const marks = () =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('mark')].map(({ className, textContent, title }) => [
      className,
      textContent,
      title,
    ]),
  );
/** Of a paragraph of the first chapter. */
const textBox = (paragraph: number) =>
  page.evaluate((paragraph) => {
    // The rest of it may stand on the next page.
    const { left, top, right } = document
      .querySelector(`[data-ch="0"][data-p="${paragraph}"]`)!
      .getClientRects()[0]!;
    return { left, top, right };
  }, paragraph);
const drag = async (from: readonly [number, number], to: readonly [number, number]) => {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 5 });
  await page.mouse.up();
};
const select = (paragraph: number, from: number, to: number) =>
  page.evaluate(
    ([paragraph, from, to]) => {
      const range = document.createRange();
      const text = document.querySelector(`[data-ch="0"][data-p="${paragraph}"]`)!.firstChild!;
      range.setStart(text, from);
      range.setEnd(text, to);
      document.getSelection()!.removeAllRanges();
      document.getSelection()!.addRange(range);
    },
    [paragraph, from, to] as const,
  );

describe('turning', () => {
  it('takes a click beside the text, and none that selects or meets a note', async () => {
    const { left, top, right } = await textBox(0);
    await page.mouse.click(right + 100, 400, { clickCount: 2 });
    expect(await pageNumber()).toBe(2);
    // What is selected otherwise afterwards has nothing to do with the pointer.
    const isWhole = await page.evaluate(async () => {
      book.view.selectChapter();
      await new Promise((resolve) => setTimeout(resolve, 50));
      const isWhole = String(getSelection()).endsWith(book.view.doc!.chapters[0]!.paragraphs.at(-1)!);
      getSelection()!.removeAllRanges();
      return isWhole;
    });
    expect(isWhole).toBe(true);
    await page.mouse.click(left - 100, 400);
    await page.mouse.click(left - 100, 400);
    expect(await pageNumber()).toBe(0);
    await drag([right - 100, top + 16], [right - 20, top + 16]);
    await page.mouse.click(right + 100, 400);
    expect(await pageNumber()).toBe(0);
    await select(0, 0, 8);
    await mark('highlight');
    await page.mouse.click(left + 60, top + 16);
    expect(await pageNumber()).toBe(0);
  });

  it('takes one page for a notch of the wheel, however many events it sends', async () => {
    const notch = (deltaY: number) =>
      page.evaluate((deltaY) => {
        const text = document.querySelector('.on p')!;
        for (let event = 0; event < 4; event++) {
          text.dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true }));
        }
      }, deltaY);
    await notch(30);
    expect(await pageNumber()).toBe(1);
    await page.waitForTimeout(200);
    await notch(-30);
    expect(await pageNumber()).toBe(0);
  });
});

it('shows a picture as large as the window, until a key that turns no page', async () => {
  await page.evaluate(() => book.open(book.manual(['1400x900'])));
  await page.locator('.on .fig-image[src]').click();
  const { width } = (await page.locator('#closer-look img').boundingBox())!;
  expect(width).toBeGreaterThan(1100);
  await page.keyboard.press('Space');
  expect([await page.locator('#closer-look').isVisible(), await pageNumber()]).toEqual([false, 0]);
});

it('shows a picture large also after many others have come', async () => {
  await page.evaluate(async () => {
    book.open(book.manual(Array.from({ length: 70 }, (_, index) => `${200 + index}x60`)));
    const loaded = () => document.querySelectorAll('.fig-image[src]').length;
    book.view.nextPage();
    for (let turns = 0; turns < 200 && loaded() < 70; turns++) {
      book.view.nextPage();
      await book.frame();
    }
    book.view.gotoChapter(0);
  });
  await page.locator('.on .fig-image[src]').first().click();
  const width = () =>
    page.locator('#closer-look img').evaluate((picture: HTMLImageElement) => picture.naturalWidth);
  await expect.poll(width).toBe(200);
});

describe('notes', () => {
  it('stand on what was selected, also by a drag beside the column and by a triple click', async () => {
    const { left, top, right } = await textBox(1);
    await drag([left + 120, top + 16], [right + 80, top + 16]);
    const line = await mark('highlight');
    expect(line!.start).toBeGreaterThan(0);
    await page.mouse.click(left + 200, (await textBox(2)).top + 48, { clickCount: 3 });
    await mark('note', '“引号”与 <尖括号>');
    const { paragraphs } = await page.evaluate(() => book.view.doc!.chapters[0]!);
    expect(await marks()).toEqual([
      ['mark-highlight', paragraphs[1]!.slice(line!.start, line!.end), ''],
      ['mark-note', paragraphs[2], '“引号”与 <尖括号>'],
    ]);
  });

  it('stand on the page also where a drag leaves its text, on any page of a chapter', async () => {
    await page.evaluate(() => {
      book.view.gotoChapter(1);
      book.view.nextPage();
    });
    for (const isLast of [false, true]) {
      if (isLast) {
        await page.evaluate(() => {
          book.view.gotoChapter(2);
          book.view.prevPage();
        });
      }
      const { left, right, top, bottom } = await page.evaluate(() => {
        const { left, right, top, bottom } = document.querySelector('#content')!.getBoundingClientRect();
        return { left, right, top, bottom };
      });
      for (const [x, y] of [
        [right - 4, top + 50],
        [right + 80, top + 50],
        [left + 300, bottom - 20],
        [left + 300, bottom + 20],
      ] as const) {
        // Whoever is quick presses again before all is done that the last release has asked for.
        await page.evaluate(() => {
          const release = () => dispatchEvent(new PointerEvent('pointerup'));
          addEventListener('pointerdown', release, { capture: true, once: true });
        });
        await drag([left + 200, top + 16], [x, y]);
        const { text, box } = await page.evaluate(() => {
          const selection = document.getSelection()!;
          return { text: String(selection), box: selection.getRangeAt(0).getBoundingClientRect().toJSON() };
        });
        expect([isLast, x, y, text !== '', box.left >= left]).toEqual([isLast, x, y, true, true]);
        await page.evaluate(() => document.getSelection()!.removeAllRanges());
      }
    }
  });

  it('end with what is in sight where a drag leaves a scrolled book', async () => {
    await page.evaluate(() => {
      book.view.setOptions({ paging: 'off' });
      // Room for a bar below it.
      document.querySelector<HTMLElement>('#viewport')!.style.height = '500px';
    });
    const { left, top } = await textBox(1);
    await drag([left + 120, top + 16], [left + 300, 700]);
    const bottom = () => document.getSelection()!.getRangeAt(0).getBoundingClientRect().bottom;
    const end = await page.evaluate(bottom);
    await page.evaluate(() => document.querySelector('#viewport')!.removeAttribute('style'));
    expect(end).toBeGreaterThan(400);
    expect(end).toBeLessThan(560);
  });

  it('draw each character once where they overlap, and never on other words', async () => {
    const ranges = [
      ['highlight', 2, 8],
      ['highlight', 6, 12],
      ['underline', 10, 16],
    ] as const;
    for (const [type, from, to] of ranges) {
      await page.evaluate(() => book.view.setAnnotations(book.view.annotations));
      await page.evaluate(
        ([type, start, end]) => {
          const text = book.view.doc!.chapters[0]!.paragraphs[0]!.slice(start, end);
          const id = `${type}-${start}`;
          const place = { chapter: 0, paragraph: 0, start, end };
          const fresh = { id, ...place, type, text, note: '', createdAt: '' };
          const stale = { ...fresh, id: 'stale', text: '别的书里的话' };
          book.view.setAnnotations([...book.view.annotations, fresh, stale]);
        },
        [type, from, to] as const,
      );
    }
    const [text] = await page.evaluate(() => book.view.doc!.chapters[0]!.paragraphs);
    expect(await marks()).toEqual([
      ['mark-highlight', text!.slice(2, 12), ''],
      ['mark-underline', text!.slice(12, 16), ''],
    ]);
    expect(await page.locator('[data-ch="0"][data-p="0"]').textContent()).toBe(text);
    // The second highlight has no mark of its own, but can be found.
    await page.evaluate(() => book.view.gotoPage(5));
    expect(await page.evaluate(() => book.view.revealAnnotation('highlight-6'))).toBe(true);
    expect(await pageNumber()).toBe(0);
  });
});

it('shows a note of an older version where its words stand now', async () => {
  await page.evaluate(() => {
    const text = book.view.doc!.chapters[2]!.paragraphs[4]!.slice(2, 40);
    const place = { chapter: 0, paragraph: 3, start: 0, end: text.length };
    book.open({ title: '', chapters: [{ title: '一', paragraphs: ['字', `甲${text}`] }] });
    book.view.setAnnotations([{ id: 'a', ...place, type: 'highlight', text }]);
  });
  const [[, words] = []] = await marks();
  expect(words).toHaveLength(38);
  expect(await page.evaluate(() => book.view.revealAnnotation('a'))).toBe(true);
});

describe('fog', () => {
  const cleared = () => page.evaluate(() => book.view.fogUnlockedChars);

  it('clears where the pointer passes, and covers again under the right button', async () => {
    await page.evaluate(() => book.view.setOptions({ fog: 'on', fogGrain: 'char' }));
    const { left, top } = await textBox(1);
    await sweep(page, [left + 100, top + 16], [left + 400, top + 16]);
    const swept = await cleared();
    expect(swept).toBeGreaterThan(15);
    const pointer = () => page.evaluate(() => getComputedStyle(document.querySelector('.on p')!).cursor);
    expect(await pointer()).toBe('none');
    await page.mouse.down({ button: 'right' });
    await page.waitForTimeout(400);
    await sweep(page, [left + 400, top + 16], [left + 100, top + 16]);
    await page.mouse.up({ button: 'right' });
    expect(await cleared()).toBeLessThan(swept / 4);
    expect(await page.evaluate(() => book.view.revealAt(0, 4, 2, 6))).toBe(true);
    expect(await page.locator('mark').count()).toBe(0);
  });

  it('sizes the circle with the wheel and turns no page with it', async () => {
    await page.evaluate(() => book.view.setOptions({ fog: 'on' }));
    await page.mouse.move(1240, 400);
    await page.mouse.down();
    await page.mouse.wheel(0, 100);
    await settled(page);
    await page.mouse.up();
    expect(await page.evaluate(() => [book.view.options.fogRadius, book.view.page])).toEqual(['1.9', 0]);
    await page.mouse.click(1240, 400);
    expect(await pageNumber()).toBe(1);
  });

  it('clears pictures in circles that stay on them at any size', async () => {
    await page.evaluate(() => {
      book.open(book.manual(['400x300']), { fog: 'on' });
    });
    const picture = page.locator('.on .fig-image');
    await page.locator('.on .fig-fog').waitFor();
    const { x, y, width, height } = (await picture.boundingBox())!;
    await sweep(page, [x + width / 4, y + height / 2], [x + width / 2, y + height / 2]);
    const veil = () =>
      page.evaluate(() => {
        const canvas = document.querySelector<HTMLCanvasElement>('.on .fig-fog')!;
        const { width, height } = canvas;
        const alphaAt = (across: number) =>
          canvas.getContext('2d')!.getImageData(width * across, height / 2, 1, 1).data[3]! > 128;
        return [alphaAt(0.4), alphaAt(0.9)];
      });
    expect(await veil()).toEqual([false, true]);
    await page.setViewportSize({ width: 900, height: 500 });
    await page.evaluate(() => book.frame());
    expect(await veil()).toEqual([false, true]);
  });
});
