/*
 * Drives the reader in a browser and checks its pages, its notes and the reading place by what can
 * be seen. A page is opened before each test, and the code given to `page.evaluate` runs inside
 * it, where the global `book` is the way to the view. Such code can't see the variables of the
 * test, so values are handed over as arguments and come back as copies. Laying out goes on after a
 * book is opened: tests that need the final page count poll for it first, while others act earlier
 * on purpose. Many take a snapshot, disturb the view and compare.
 */
import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, it } from 'vitest';
import type { Chapter } from '../../src/core/book/document.ts';
import { lengthsOfFullLines, seenLines, seenPage } from './seen.ts';
import { bookSite } from './site.ts';

const site = bookSite();
let page: Page;
beforeEach(async () => {
  page = await site.open();
});

/**
 * Each name is the size at which the page draws the picture, from 1400 pixels wide down to 60
 * high.
 */
const PICTURES = ['600x800', '900x500', '300x200', '1400x900', '240x240', '80x60'];

/**
 * `evaluate` passes on one argument, so both values travel as a tuple, and `as const` keeps their
 * types apart.
 */
const openNovel = (characters: number, options = {}) =>
  page.evaluate(([characters, options]) => book.open(book.novel(characters), options), [
    characters,
    options,
  ] as const);
const openManual = (pictures: readonly string[] = PICTURES) =>
  page.evaluate((pictures) => book.open(book.manual(pictures)), pictures);
const allLaidOut = () => expect.poll(() => page.evaluate(() => book.isLaidOut())).toBe(true);
/**
 * The sign gives the direction: 3 goes three pages forward, -10 ten back. All turns run in one
 * call, so nothing that waits for a later task or frame comes between them.
 */
const turn = (pages: number) =>
  page.evaluate((pages) => {
    for (let left = pages; left > 0; left--) book.view.nextPage();
    for (let left = pages; left < 0; left++) book.view.prevPage();
  }, pages);
const place = () => page.evaluate(() => book.view.place());

describe('the page', () => {
  it('has lines of 32 to 38 characters at any width and size, and shows no part of another column', async () => {
    await openNovel(1200);
    for (const size of ['small', 'medium', 'large']) {
      // From 790 to 2560 in steps of 59 makes 31 widths, and 93 layouts over the three sizes. The
      // text is kept short for that reason: each of them is measured anew.
      for (let width = 790; width <= 2560; width += 59) {
        await page.setViewportSize({ width, height: 700 });
        await page.evaluate((size) => {
          book.view.setFontSize(size);
          // Lays out at once instead of waiting for the resize observer, so the lines read next
          // belong to this width and size.
          book.view.relayout();
        }, size);
        const lengths = lengthsOfFullLines(await seenLines(page));
        // Size and width are part of the compared value so that a failure tells at which of them a
        // line was too short or too long.
        expect([size, width, lengths.filter((length) => length < 32 || length > 38)]).toEqual([
          size,
          width,
          [],
        ]);
        expect((await seenPage(page)).cut).toBe(0);
      }
    }
  });

  it('has shorter lines, and none that are cut, where a panel leaves less room', async () => {
    await openNovel(1200);
    await page.setViewportSize({ width: 550, height: 700 });
    await page.evaluate(() => book.view.relayout());
    expect((await seenPage(page)).cut).toBe(0);
    const lengths = lengthsOfFullLines(await seenLines(page));
    // Full lines have 22 to 31 characters here, which is below the 32 that the wider windows keep
    // to.
    expect([Math.min(...lengths) >= 22, Math.max(...lengths) < 32]).toEqual([true, true]);
  });

  it('counts its pages only once where a panel takes none but the room beside the text', async () => {
    await page.setViewportSize({ width: 1280, height: 700 });
    await openNovel(20_000);
    await allLaidOut();
    await page.setViewportSize({ width: 960, height: 700 });
    await page.evaluate(() => book.view.relayout());
    // Asked once and without polling: a relayout that had begun to count again would still be
    // unfinished here and give false.
    expect(await page.evaluate(() => book.isLaidOut())).toBe(true);
  });

  it('holds every character once, from the first page to the last, on a scaled display', async () => {
    // Replaces the page from `beforeEach` with one at a scale of 1.25, where CSS pixels and device
    // pixels no longer coincide and rounding could cut or repeat a line.
    page = await site.open(1.25);
    await openNovel(20_000);
    await allLaidOut();
    const pages = await page.evaluate(() => book.view.pages);
    let text = '';
    for (let number = 1; number <= pages; number++) {
      // `page` counts from 0 and `number` from 1.
      expect(await page.evaluate(() => book.view.page + 1)).toBe(number);
      text += (await seenPage(page)).text;
      // `nextPage` tells whether it turned, so it has to give true on each page but the last.
      expect(await page.evaluate(() => book.view.nextPage())).toBe(number < pages);
    }
    const { chapters } = await page.evaluate(() => book.view.doc!);
    // The pages joined together must equal the paragraphs joined together. A character lost at a
    // page break, or shown on both sides of it, makes the two differ.
    expect(text).toBe(chapters.flatMap(({ paragraphs }) => paragraphs).join(''));
  });

  it('is the same after ten pages forward and ten back, also before the book is laid out', async () => {
    await openNovel(200_000);
    await turn(3);
    const before = await seenPage(page);
    await turn(10);
    // Makes sure that the pages did turn; otherwise the comparison after going back would pass
    // with a view that never moved.
    expect(await seenPage(page)).not.toEqual(before);
    await turn(-10);
    expect(await seenPage(page)).toEqual(before);
  });
});

it('reads on where a chapter is so long that it is laid out in parts, in pages and as a scroll', async () => {
  // Both numbers are the same, so that the text forms one chapter instead of several.
  await page.evaluate(() => book.open(book.novel(250_000, 250_000)));
  await allLaidOut();
  const seam = await page.evaluate(() => {
    // A chapter in parts has several sections under the content. The first paragraph of the second
    // section is the seam, and its index still counts from the start of the chapter.
    const [, part] = document.querySelectorAll('#content > section');
    const seam = Number(part!.querySelector('p')!.dataset.p);
    book.view.revealParagraph(0, seam);
    return seam;
  });
  const { paragraphs } = (await page.evaluate(() => book.view.doc!)).chapters[0]!;
  const after = await seenPage(page);
  await turn(-1);
  const before = await seenPage(page);
  await turn(1);
  expect(await seenPage(page)).toEqual(after);
  // The page before must end with the last nine characters of paragraph `seam - 1`, and the page
  // after must begin with the first nine of `seam`. So nothing is missing or doubled where the
  // parts meet.
  expect([before.text.slice(-9), after.text.slice(0, 9)]).toEqual([
    paragraphs[seam - 1]!.slice(-9),
    paragraphs[seam]!.slice(0, 9),
  ]);

  // In a scroll the parts lie below each other, and the box of one paragraph must end where the
  // next begins. Any margin or padding of a section would show up as a gap.
  const gap = await page.evaluate((seam) => {
    book.view.setOptions({ paging: 'off' });
    book.view.revealParagraph(0, seam - 1);
    const boxOf = (paragraph: number) =>
      document.querySelector(`[data-p="${paragraph}"]`)!.getBoundingClientRect();
    return boxOf(seam).top - boxOf(seam - 1).bottom;
  }, seam);
  expect(gap).toBe(0);
});

it('leaves no character alone on a last line, and breaks lines the same under marks and under fog', async () => {
  await openNovel(8000);
  const lines = await seenLines(page);
  // Paragraphs are lists of lines. A last line of one or two characters counts as left alone, and
  // a paragraph with a single line is exempt.
  expect(lines.filter((paragraph) => paragraph.length > 1 && paragraph.at(-1)!.length <= 2)).toEqual([]);
  await page.evaluate(() => {
    const { paragraphs } = book.view.doc!.chapters[0]!;
    book.view.setAnnotations(
      paragraphs.flatMap((text, paragraph) =>
        [3, 11, 30].map((start) => {
          // The end is cut to the text. A paragraph of 12 characters gets 3 to 10, 11 to 12 and 30
          // to 12, so the view is also given ranges that cover nothing.
          const end = Math.min(start + 7, text.length);
          return { id: '', chapter: 0, paragraph, start, end, type: 'highlight' };
        }),
      ),
    );
  });
  // Shows that the marks were really drawn, without which equal lines would prove nothing.
  expect(await page.locator('mark').count()).toBeGreaterThan(100);
  expect(await seenLines(page)).toEqual(lines);
  await page.evaluate(() => {
    book.view.setOptions({ fog: 'on', fogGrain: 'char' });
    // Clears a few characters in the middle of each paragraph, so that covered and clear text meet
    // within a line.
    for (let paragraph = 0; paragraph < 40; paragraph++) book.view.revealAt(0, paragraph, 5, 12);
  });
  expect(await seenLines(page)).toEqual(lines);
});

it('shows a note beside its number, under marks and under fog too, and turns no page for it', async () => {
  const text = '渡口在县城以南。[1]清末已废，只剩下一座石桥，和桥头的两棵柳树。'.repeat(3);
  await page.evaluate((text) => {
    // Spreading the string makes a paragraph of each of its 99 characters. They follow the
    // paragraph with the number and come before the note, which stands last.
    book.open({ title: '', chapters: [{ title: '一', paragraphs: [text, ...text, '[1] 见县志。'] }] });
    // The mark runs from 9 to 14 and so begins inside "[1]", between the bracket and the digit.
    // The number has to stay one thing to click although a mark splits it.
    const [start, end] = [text.indexOf('1'), text.indexOf('废')];
    book.view.setAnnotations([{ id: 'a', chapter: 0, paragraph: 0, start, end, type: 'underline' }]);
  }, text);
  const lines = await seenLines(page);
  expect(lines[0]!.join('')).toBe(text);
  const shown = () => page.locator('#footnote').textContent();
  for (const fog of ['off', 'on']) {
    await page.evaluate((fog) => {
      book.view.setOptions({ fog, fogGrain: 'char' });
      // Clears the digit alone and leaves its brackets under the fog, the same kind of split as
      // the mark makes.
      book.view.revealAt(0, 0, 9, 10);
    }, fog);
    expect(await seenLines(page)).toEqual(lines);
    await page.locator('.note-number').first().click();
    expect(await shown()).toBe('[1] 见县志。');
    await page.keyboard.press('Escape');
    // Escape has to empty the note, and the page must still be the first one after the click and
    // the key.
    expect([await shown(), await page.evaluate(() => book.view.page)]).toEqual(['', 0]);
  }
});

it('keeps a note beside its number in a window of another size, and takes it away with the page', async () => {
  const text = `${'渡口在县城以南。'.repeat(9)}[1]清末已废。`;
  const note = `[1] ${'见县志。'.repeat(20)}`;
  await page.evaluate(
    ([text, note]) => {
      // The 60 paragraphs between have their number taken out, so the first one holds the only
      // reference, and the note is far from it.
      const paragraphs = [text!, ...Array<string>(60).fill(text!.replace('[1]', '')), note!];
      book.open({ title: '', chapters: [{ title: '一', paragraphs }] });
    },
    [text, note],
  );
  const number = page.locator('.note-number').first();
  await number.click();
  const sheet = page.locator('#footnote');
  for (const width of [700, 1500]) {
    await page.setViewportSize({ width, height: 820 });
    // Polled because the note moves some time after the window does. Its top has to be 8 pixels
    // below the number, its sides inside the window, and its left edge no further right than the
    // end of the number.
    await expect
      .poll(async () => {
        const [at, { x, y, width: room }] = [(await number.boundingBox())!, (await sheet.boundingBox())!];
        return [Math.round(y - at.y - at.height), x >= 0 && x + room <= width && x <= at.x + at.width];
      })
      .toEqual([8, true]);
  }
  // As the voice does, without a key or a press.
  await page.evaluate(() => book.view.nextPage());
  await expect.poll(() => sheet.isVisible()).toBe(false);
});

it('leads to the note that the book means, and draws a mark where the text has none', async () => {
  const text = '渡口在县城以南，清末已废。';
  await page.evaluate((text) => {
    // `to` is exclusive: 1 to 3 means the paragraphs "注一" and "又一段" of the second chapter.
    const note = { chapter: 1, from: 1, to: 3 };
    // An empty range, 7 to 7, is a place between two characters: after the seventh, just before
    // the comma.
    const look = { references: [{ start: 7, end: 7, note }] };
    // The first entry starts with the same number that is drawn in the text, as does "[1] 别的" in
    // the first chapter. A search by number would end at one of them, and only the reference leads
    // to the right note.
    const notes = ['1 别的', '注一', '又一段', '2 别的'];
    // Hides the first character of "注一", which is why the note is expected to begin with "一".
    const hidden = { spans: [{ start: 0, end: 1, kind: 'hidden' as const }] };
    book.open({
      title: '',
      chapters: [
        { title: '一', paragraphs: [text, '[1] 别的'], looks: [look, null] },
        { title: '注', paragraphs: notes, looks: [null, hidden, null, null] },
      ],
    });
  }, text);
  for (const fog of ['off', 'on']) {
    await page.evaluate((fog) => book.view.setOptions({ fog }), fog);
    const number = page.locator('.on .note-number');
    // The number is drawn by a pseudo-element, so the text of the paragraph, and with it the
    // offsets of marks and places, stays unchanged. The computed content includes its quotation
    // marks.
    const mark = await number.evaluate((each) => getComputedStyle(each, '::after').content);
    expect([mark, await page.locator('.on p').first().textContent()]).toEqual(['"1"', text]);
    await number.click();
    const note = await page.locator('#footnote').innerText();
    expect(note).toBe('一\n又一段');
    await page.keyboard.press('Escape');
  }
});

it('shows a note also where the press itself clears the fog around its number', async () => {
  await page.evaluate(() => {
    const text = `${'渡口在县城以南。'.repeat(9)}[1]${'清末已废。'.repeat(9)}`;
    book.open({ title: '', chapters: [{ title: '一', paragraphs: [text, '[1] 见县志。'] }] }, { fog: 'on' });
  });
  const { x, y } = (await page.locator('.note-number').first().boundingBox())!;
  await page.mouse.move(x + 3, y + 3);
  await page.mouse.down();
  // Draws the pressed pointer 60 pixels away and back to where it started, with a frame after each
  // move, so the fog can change under it before the button is released on the number.
  for (const reach of [60, 3]) {
    await page.mouse.move(x + reach, y + 3);
    await page.evaluate(() => book.frame());
  }
  await page.mouse.up();
  expect(await page.locator('#footnote').textContent()).toBe('[1] 见县志。');
});

describe('the place', () => {
  it('stays on its character through every look, and comes back to the same page', async () => {
    await openNovel(60_000);
    await turn(12);
    const [start, first] = [await place(), await seenPage(page)];
    // Two checks: the place must be equal to the character, and its paragraph must really be on
    // the screen.
    const isShown = async () => {
      expect(await place()).toEqual(start);
      const { chapter, paragraph } = start;
      expect(
        await page.evaluate(([c, p]) => book.view.isParagraphOnScreen(c, p), [chapter, paragraph] as const),
      ).toBe(true);
    };
    for (const width of [2100, 900, 1500]) {
      await page.setViewportSize({ width, height: 820 });
      // Nothing calls for a relayout here; the frame gives the resize observer time to do it.
      await page.evaluate(() => book.frame());
      await isShown();
    }
    // Each set is laid over the ones before, so the scroll and the fog are tried with one column
    // still set.
    for (const options of [
      { columns: 'one' },
      { paging: 'off' },
      { fog: 'on' },
      { paging: 'on' },
      { fog: 'off' },
    ]) {
      await page.evaluate((options) => book.view.setOptions(options), options);
      await isShown();
    }
    await page.evaluate(() => book.view.setFontSize('large'));
    await isShown();
    // Size, columns and window are put back before the comparison, as the same page can be
    // expected only in the same look.
    await page.evaluate(() => {
      book.view.setFontSize('medium');
      book.view.setOptions({ columns: 'auto' });
    });
    await page.setViewportSize({ width: 1280, height: 820 });
    await page.evaluate(() => book.frame());
    expect(await seenPage(page)).toEqual(first);
  });

  // The steps are functions because this table is built before `beforeEach` has set `page`.
  it.each([
    ['on', () => turn(2)],
    ['off', () => page.mouse.wheel(0, 1000)],
  ] as const)('stays while the rest of the book is laid out (paging %s)', async (paging, readOn) => {
    // So long that it isn't laid out yet when somebody has read on, however busy the machine is.
    await openNovel(800_000, { paging });
    /** What stands first on the page, and where. */
    const top = () =>
      page.evaluate(() => {
        // The place and the state of the layout are read in one call, so they belong to the same
        // moment.
        const { chapter, paragraph } = book.view.currentPosition();
        const first = document.querySelector(`p[data-ch="${chapter}"][data-p="${paragraph}"]`)!;
        const place = { chapter, paragraph, y: first.getBoundingClientRect().y };
        return { place, isLaidOut: book.isLaidOut() };
      });
    // The wheel acts on what lies under the pointer, so the pointer has to be over the text first.
    await page.mouse.move(600, 300);
    await page.evaluate(() => book.view.restoreProgress(0.5));
    const { place: start } = await top();
    await readOn();
    // A wheel event scrolls a little later than it is sent, so this waits until the place has
    // moved from where it was restored.
    await expect.poll(async () => (await top()).place, { interval: 5 }).not.toEqual(start);
    const { place: read, isLaidOut } = await top();
    // The test means something only if laying out is still going on at this point.
    expect(isLaidOut).toBe(false);
    await allLaidOut();
    // A precision of -1 lets the height differ by less than 5 pixels, while chapter and paragraph
    // must be equal.
    const same = { ...read, y: expect.closeTo(read.y, -1) };
    expect((await top()).place, 'the page of a book that is laid out late').toEqual(same);
  });

  it('is the share of the book that was asked for, once its length is known', async () => {
    await openNovel(300_000);
    await page.evaluate(() => book.view.restoreProgress(0.7));
    await allLaidOut();
    const [shown, pages] = await page.evaluate(() => [book.view.page, book.view.pages]);
    // Pages count from 0, so the share applies to the last index: with 101 pages, 0.7 leads to
    // page 70.
    expect(shown, 'the page of a book that is laid out late').toBe(Math.round(0.7 * (pages - 1)));
  });

  it('that was read is found again after the contents and a search have led away', async () => {
    await openNovel(60_000);
    await turn(5);
    const [start, reading] = [await place(), await seenPage(page)];
    const goBack = () => page.evaluate(() => book.view.goBack());
    await page.evaluate(() => {
      // Three jumps without reading in between. The first `goBack` must skip the stops and return
      // to the page that was read, and the second must lead forward again to the last find.
      book.view.gotoChapter(4);
      book.view.showFound({ chapter: 5, paragraph: 9, start: 3, end: 6 });
      book.view.showFound({ chapter: 6, paragraph: 9, start: 3, end: 6 });
    });
    const found = await seenPage(page);
    await goBack();
    expect([await place(), await seenPage(page)]).toEqual([start, reading]);
    await goBack();
    expect(await seenPage(page)).toEqual(found);
    // Turning a page counts as reading, so the next jump has to remember this page and not the
    // older ones.
    await turn(1);
    const next = await seenPage(page);
    await page.evaluate(() => book.view.gotoPage(1));
    await goBack();
    expect(await seenPage(page)).toEqual(next);
  });

  it('is the start of the book, heading and all, where a scroll opens it again', async () => {
    await openNovel(8000);
    const start = await place();
    await page.evaluate((start) => {
      book.view.setOptions({ paging: 'off' });
      // Moves away first, so that `reveal` has something to do. A scroll to the first character
      // alone would leave the heading above the edge, and `scrollTop` would not be 0.
      book.view.nextPage();
      book.view.reveal(start);
    }, start);
    expect(await page.evaluate(() => book.view.viewport.scrollTop)).toBe(0);
    expect(await place()).toEqual(start);
  });

  it('is the heading of a chapter whose first picture finds no room below it, until a person turns on', async () => {
    await page.evaluate(() => {
      const [first, { title, paragraphs }] = book.novel(4000, 2000).chapters as [Chapter, Chapter];
      // Texts, kinds and assets are parallel lists. The picture takes index 0 in each of them,
      // with an empty text.
      const assets = ['700x900', ...paragraphs.map(() => null)];
      const kinds = assets.map((asset) => (asset ? ('fig' as const) : ('p' as const)));
      const pictured = { title, paragraphs: ['', ...paragraphs], kinds, assets };
      // The pictured chapter stands both at the start and at the end, so the rule is tried with
      // and without pages before it.
      book.open({ title: '', chapters: [pictured, first, pictured] });
    });
    await page.setViewportSize({ width: 800, height: 600 });
    const isOnPage = (selector: string) =>
      page.evaluate((selector) => {
        // Pages lie side by side, so left and right decide whether something is shown. One pixel
        // is allowed for rounding.
        const { left, right } = document.querySelector('#content')!.getBoundingClientRect();
        const box = document.querySelector(`#content .on ${selector}`)!.getBoundingClientRect();
        return box.left >= left - 1 && box.right <= right + 1;
      }, selector);
    for (const chapter of [0, 2]) {
      await page.evaluate((chapter) => book.view.revealParagraph(chapter, 0), chapter);
      await page.locator('.on img[src]').waitFor({ state: 'attached' });
      await allLaidOut();
      expect([await isOnPage('h2'), await isOnPage('img')]).toEqual([true, false]);
      await turn(1);
      // After the turn the picture is the place, so another size, or a way to page 5 and back,
      // must not fall back to the heading.
      await page.evaluate(() => book.view.setFontSize('large'));
      expect([await isOnPage('h2'), await isOnPage('img')]).toEqual([false, true]);
      await page.evaluate(() => book.view.setFontSize('medium'));
      await page.evaluate(() => book.view.gotoPage(5));
      await page.evaluate(() => book.view.goBack());
      expect(await isOnPage('img')).toBe(true);
    }
  });

  it('is kept while pictures come, and when a paragraph is marked among them', async () => {
    // Thirty different sizes, from 300x200 to 329x461.
    await openManual(Array.from({ length: 30 }, (_, index) => `${300 + index}x${200 + 9 * index}`));
    await allLaidOut();
    await page.evaluate(() => book.view.restoreProgress(0.5));
    const start = await place();
    await page.evaluate(({ chapter, paragraph }) => {
      const text = document.querySelector(`p[data-ch="${chapter}"][data-p="${paragraph}"]`)!;
      document.getSelection()!.selectAllChildren(text);
      book.mark('highlight');
    }, start);
    const first = () => page.evaluate(() => book.view.currentPosition());
    const { chapter, paragraph } = start;
    expect(await first()).toEqual({ chapter, paragraph });
    // Gives late pictures time to push the text about; the check before it covers just the effect
    // of marking.
    await page.waitForTimeout(1000);
    expect(await first()).toEqual({ chapter, paragraph });
  });

  it('is the same page in a book that is opened again, though its pictures come later', async () => {
    await page.evaluate(() => {
      const [{ title, paragraphs }] = book.novel(4000).chapters as [Chapter];
      // The third paragraph becomes the picture, and the other lists are built to match it.
      const isPicture = (_: string, index: number) => index === 2;
      book.open({
        title: '',
        chapters: [
          {
            title,
            paragraphs: paragraphs.map((text, index) => (isPicture(text, index) ? '' : text)),
            kinds: paragraphs.map((text, index) => (isPicture(text, index) ? 'fig' : 'p')),
            assets: paragraphs.map((text, index) => (isPicture(text, index) ? '80x60' : null)),
          },
        ],
      });
    });
    await page.locator('img[src]').waitFor({ state: 'attached' });
    await turn(1);
    const [start, seen] = [await place(), await seenPage(page)];
    await page.evaluate((start) => {
      // The new title makes a new source. The place is revealed in the same task, before any
      // picture can have come, so the page has to be right without waiting for one.
      book.open({ ...book.view.doc!, title: 'another place on the disk' });
      book.view.reveal(start);
    }, start);
    await page.locator('img[src]').waitFor({ state: 'attached' });
    expect(await seenPage(page)).toEqual(seen);
  });
});
