// Lines: which are read, which are kept, and what an answer is worth that comes too late.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { startWindow, type TestWindow } from './browser.ts';

/**
 * One window and one page serve all tests of the file, so whatever a test changes on the page is
 * still there for the next one unless it is put back.
 */
let window: TestWindow;
let page: Page;
beforeAll(async () => {
  window = await startWindow();
  page = await window.open('file=log');
});
beforeEach(() =>
  page.evaluate(() => {
    // Undoes what a test may have left: slow answers, short replies and another file. The list of
    // reads is emptied last, so that requests made by the opening itself are not counted.
    const { api, delays, open } = harness;
    delays.next = () => 0.7;
    api.replyLines = 2000;
    open('log');
    api.reads.length = 0;
  }),
);
afterAll(() => window.close());

describe('opening', () => {
  it('shows the first screen at once and without a read, from the top, whatever was shown before', async () => {
    const shown = await page.evaluate(async () => {
      const { view, open, api, seen } = harness;
      // Leaves the view far down in another file, so that a position carried over would show up as
      // a wrong first line.
      view.gotoLine(50_000);
      await harness.frame();
      api.reads.length = 0;
      open('million', 'plain', {}, 3_100_000);
      const { host, list } = view;
      // No frame is awaited after `open`: the rows have to be there in the same turn. The total is
      // the estimate handed in, and its seven digits set the width of the gutter.
      return {
        first: seen()[0]!.line,
        reads: api.reads.length,
        digits: host.style.getPropertyValue('--gutter-digits'),
        total: list.totalLines,
        scrollTop: host.scrollTop,
      };
    });
    expect(shown).toEqual({ first: 0, reads: 0, digits: '7', total: 3_100_000, scrollTop: 0 });
  });

  it('reads a first line again of which the first screen holds only the start', async () => {
    const lengths = await page.evaluate(async () => {
      const { view, open } = harness;
      open('oneLine');
      // Null means that the text at hand is not the whole line, so a caller can't take the start
      // for all of it.
      const before = view.lineTextOf(0);
      await new Promise((resolve) => setTimeout(resolve, 60));
      return [before, view.lineTextOf(0)?.length, harness.file().lineAt(0).length];
    });
    expect(lengths[0]).toBeNull();
    expect(lengths[1]).toBe(lengths[2]);
  });

  it('shows the few lines before a very long one while the others are read', async () => {
    const texts = await page.evaluate(() => {
      // Answers take far longer than the test looks, so what is seen can only come from what the
      // opening brought along.
      harness.delays.next = () => 200;
      harness.open('long');
      return harness.seen().map(({ text }) => text);
    });
    expect(texts).toEqual(['short 1', 'short 2', 'short 3', 'short 4', 'short 5']);
  });

  it('stays at the paragraph that is gone to before the first paint', async () => {
    const lines = await page.evaluate(async () => {
      const { view, open, write, frame, seen } = harness;
      // Between 80 and 99 repeats per paragraph give differing heights, so a place reckoned from
      // an average height would miss.
      write(
        Array.from({ length: 400 }, (_, i) => `${i}段。${'雪下了一夜，灯火未眠。'.repeat(80 + (i % 20))}`),
      );
      view.host.style.removeProperty('--gutter-digits');
      open('written', 'read');
      // Called in the same turn as `open`, before any height has been measured. The frames after
      // it give the view time to measure and correct itself.
      view.gotoFileLine(170);
      for (let frames = 0; frames < 8; frames++) await frame();
      const restored = seen()[0]!.line;
      // The column of line numbers becomes wider in the same turn.
      view.host.style.setProperty('--gutter-digits', '7');
      view.gotoLine(30);
      for (let frames = 0; frames < 8; frames++) await frame();
      return [restored, seen()[0]!.line];
    });
    expect(lines).toEqual([170, 30]);
  });

  it('drops the lines of the file before that come late', async () => {
    const texts = await page.evaluate(async () => {
      const { view, open, delays, file } = harness;
      // The read for the log is slow and those for the novel are quick, so the old answer arrives
      // last, within the 80 ms waited below.
      delays.next = () => 40;
      view.gotoLine(20_000);
      delays.next = () => 1;
      open('novel');
      await new Promise((resolve) => setTimeout(resolve, 80));
      return [view.lineTextOf(20_000), view.lineTextOf(3) === file().lineAt(3)];
    });
    // The novel has 1200 lines, so a text at 20,000 could only come from the log.
    expect(texts).toEqual([null, true]);
  });
});

it('reads the missing lines in one request, and goes on where a reply was cut', async () => {
  const reads = await page.evaluate(async () => {
    const { view, api } = harness;
    await view.fetchLinesFor(1000, 30);
    await view.fetchLinesFor(1040, 1);
    api.reads.length = 0;
    await view.fetchLinesFor(1000, 60);
    const once = [...api.reads];
    api.reads.length = 0;
    // With 25 lines to a reply, 60 lines take three requests, each asking for all that is left
    // from where the last reply stopped.
    api.replyLines = 25;
    const lines = await view.fetchLinesFor(2000, 60);
    return {
      once,
      cut: [...api.reads],
      lines: lines?.length,
      atHand: Array.isArray(view.fetchLinesFor(2000, 60)),
    };
  });
  expect(reads).toEqual({
    once: [[1030, 30]],
    cut: [
      [2000, 60],
      [2025, 35],
      [2050, 10],
    ],
    lines: 60,
    atHand: true,
  });
});

it('keeps 4,000 lines, always those on the screen, and more while a selection needs them', async () => {
  const sizes = await page.evaluate(async () => {
    const { view } = harness;
    const { lines } = view.surface.rows;
    view.gotoLine(700);
    await harness.frame();
    // Ten reads of 1000 lines bring in far more than may stay. The lines around 700 are the oldest
    // by then and would go first if being on the screen did not protect them.
    for (let line = 5000; line < 15_000; line += 1000) await view.fetchLinesFor(line, 1000);
    const read = lines.size;
    const onScreen = harness.seen().every(({ line }) => lines.textOnDisk(line) !== null);
    // The selection needs 5904 lines at once, more than the usual limit, which therefore is lifted
    // until `releaseCache`.
    const filled = await view.fillCache(Array.from({ length: 5904 }, (_, index) => 30_000 + index));
    const full = lines.size;
    view.releaseCache();
    return { read, onScreen, filled, full: full > 9000, released: lines.size };
  });
  expect(sizes).toEqual({ read: 4000, onScreen: true, filled: 5904, full: true, released: 4000 });
});

it('corrects an estimate that is too high, and moves only a reader who looks beyond the end', async () => {
  const shown = await page.evaluate(async () => {
    const { view, open, seen, frame } = harness;
    // The log has 60,000 lines, so this estimate is 700 too high.
    open('log', 'plain', {}, 60_700);
    view.gotoLine(30_000);
    await frame();
    // More than one reply holds: its end is not the end of the file.
    const many = (await view.fetchLinesFor(10_000, 3000))?.length;
    const estimate = view.list.totalLines;
    // This read lies wholly beyond the end; the next one starts ten lines before it and gets only
    // those ten, which gives the exact end.
    await view.fetchLinesFor(60_100, 40);
    await view.fetchLinesFor(59_990, 40);
    await frame();
    // The reader at 30,000 is far from the lines that vanished and must not be moved.
    const stayed = view.list.currentLine;
    const total = view.list.totalLines;
    open('log', 'plain', {}, 60_700);
    // Here the reader stands on a line that does not exist and has to be brought back to the last
    // real one.
    view.gotoLine(60_699);
    for (let frames = 0; frames < 10; frames++) await frame();
    const last = seen().at(-1)!.line;
    return { many, estimate, stayed, total, last, corrected: view.list.totalLines };
  });
  expect(shown).toEqual({
    many: 3000,
    estimate: 60_700,
    stayed: 30_000,
    total: 60_000,
    last: 59_999,
    corrected: 60_000,
  });
});

describe('End, pressed while the lines are counted', () => {
  /** What shows once they are: the lines missing below, and whether the text still scrolls. */
  const afterCount = (name: string, preset: string, estimated: number, movesOn = false) =>
    page.evaluate(
      async ([name, preset, estimated, movesOn]) => {
        const { view, open, seen, frame } = harness;
        const settle = async () => {
          for (let frames = 0; frames < 8; frames++) await frame();
        };
        // The estimate is too high in some cases and too low in others. End goes to the last line
        // as it is known then, and the exact count comes later and has to carry the reader along.
        open(name, preset, {}, estimated);
        view.gotoEnd();
        await settle();
        // Scrolling away before the count arrives gives up the wish to be at the end.
        if (movesOn) view.scrollBy(-2000);
        await settle();
        const { lines } = harness.file();
        view.setExactLineCount(lines);
        await settle();
        const { line } = seen().at(-1)!;
        // Scrolling up must bring earlier lines, which shows that the position is a real one and
        // not stuck past the end.
        view.scrollBy(-2000);
        await settle();
        return { missing: lines - 1 - line, scrolls: seen().at(-1)!.line < line };
      },
      [name, preset, estimated, movesOn] as const,
    );

  // The last two cases use the reading preset on a text of 1200 lines.
  it.each([
    ['log', 'plain', 60_300],
    ['log', 'plain', 50_000],
    ['million', 'plain', 3_000_300],
    ['million', 'plain', 2_900_000],
    ['novel', 'read', 1500],
    ['novel', 'read', 900],
  ])('leads to the last line: %s, %s, taken for %i lines', async (name, preset, estimated) => {
    expect(await afterCount(name, preset, estimated)).toEqual({ missing: 0, scrolls: true });
  });

  it('leaves a reader alone who has moved on', async () => {
    // Taken for 50,000 lines, End stops near there. A reader who then scrolls up must stay over
    // 10,000 lines short of the real 60,000.
    expect((await afterCount('log', 'plain', 50_000, true)).missing).toBeGreaterThan(10_000);
  });
});

it('End shows the last words of a paragraph taller than the screen', async () => {
  const text = await page.evaluate(async () => {
    const { view, open, write, frame } = harness;
    write([`${'雪下了一夜，灯火未眠。'.repeat(400)}完。`]);
    open('written', 'read');
    view.gotoEnd();
    await frame();
    const { bottom, left } = view.host.getBoundingClientRect();
    const words = document.createRange();
    const last = document.querySelector('.line-body')!.lastChild!;
    // Marks the last two characters, so that their place on the screen can be measured, not just
    // that of the whole paragraph.
    words.setStart(last, last.textContent!.length - 2);
    words.setEnd(last, last.textContent!.length);
    const box = words.getBoundingClientRect();
    // Seen means above the lower edge, at most 80 pixels from it, and not hidden to the left.
    return {
      words: words.toString(),
      isSeen: box.bottom <= bottom && box.top > bottom - 80 && box.left > left,
    };
  });
  expect(text).toEqual({ words: '完。', isSeen: true });
});

it('unwrapped text ends with its last line and leads back page by page without a gap, its paragraphs indented', async () => {
  const shown = await page.evaluate(async () => {
    const { view, open, seen, frame } = harness;
    open('log', 'plain', { para: 'indent', paging: 'on' });
    view.gotoEnd();
    await frame();
    const [end, top] = [seen().at(-1)!.line, seen()[0]!.line];
    view.prevPage();
    await frame();
    // An overlap of the two pages is allowed and counts as 0; only lines that neither page shows
    // are a gap. `cut` is 0 when the page starts at a multiple of its length.
    return {
      end,
      gap: Math.max(0, top - seen().at(-1)!.line - 1),
      cut: view.list.currentLine % view.list.linesPerPage,
    };
  });
  expect(shown).toEqual({ end: 59_999, gap: 0, cut: 0 });
});

it('keeps the indents of a configuration where its lines wrap', async () => {
  const indent = await page.evaluate(async () => {
    const { write, open, frame } = harness;
    write(['server:', '    port: 8080']);
    open('written', 'plain', { wrap: 'on' });
    await frame();
    const range = document.createRange();
    const [outer, inner] = [...document.querySelectorAll('.line-body')].map((body) => {
      // Setting the start behind the old end moves the end along, so the range is empty and its
      // box is the place just before the first visible character.
      range.setStart(body.firstChild!, body.textContent.search(/\S/));
      return range.getBoundingClientRect().left;
    });
    // Divided by the width of one character, the indent of four spaces must come out as 4.
    return (inner! - outer!) / harness.view.chPixels()!;
  });
  expect(indent).toBeCloseTo(4, 1);
});

it('has no bar across under short rows in a window that becomes narrower', async () => {
  const viewport = page.viewportSize()!;
  await page.evaluate(() => harness.open('million'));
  // The width changes after the rows were drawn, so a content width kept from the wider window
  // would leave a bar.
  await page.setViewportSize({ ...viewport, width: 700 });
  const beyond = await page.evaluate(async () => {
    await harness.frame();
    const { scrollWidth, clientWidth } = harness.view.host;
    return scrollWidth - clientWidth;
  });
  // Put back before the check, so that a failure does not leave the narrow window to the tests
  // that follow.
  await page.setViewportSize(viewport);
  expect(beyond).toBe(0);
});

it('keeps the rows when a read fails, and asks again with the next step', async () => {
  const shown = await page.evaluate(async () => {
    const { view, api, seen, frame } = harness;
    api.failNext = true;
    view.gotoLine(40_000);
    await frame();
    await frame();
    // The read has failed by now; the rows of the earlier place must stand instead of an empty
    // page.
    const kept = document.querySelectorAll('.line').length > 40;
    // Only a new step asks again, and this call is that step. The goal of 40,000 must have been
    // remembered.
    await view.list.render();
    await frame();
    return { kept, line: seen()[0]!.line };
  });
  expect(shown).toEqual({ kept: true, line: 40_000 });
});

it('shows a followed log growing, its last line completed', async () => {
  const shown = await page.evaluate(async () => {
    const { view, grow, seen, frame } = harness;
    // The file ends in a line that is only partly written. It is shown and thus held in memory
    // before the file grows.
    grow(5000, '未写完');
    view.setExactLineCount(5000);
    view.gotoLine(4999);
    await frame();
    const before = seen().at(-1)!.text;
    grow(5030);
    view.setExactLineCount(5030);
    await frame();
    await frame();
    return {
      before,
      after: view.lineTextOf(4999) === harness.file().lineAt(4999),
      total: view.list.totalLines,
    };
  });
  expect(shown).toEqual({ before: '未写完', after: true, total: 5030 });
});

describe('a line of characters without a width', () => {
  // Such characters add nothing to the width, so a limit on what is drawn can't rest on the width
  // alone.
  const cases = [
    ['marks over one letter', `a${'\u0301'.repeat(13_000)}`],
    ['spaces without a width', '\u200b'.repeat(20_000)],
    ['a million joiners', '\u200d'.repeat(1_000_000)],
  ] as const;
  // Each case runs with both presets. The text comes last, since the title takes only the first
  // two values.
  it.each(cases.flatMap(([name, text]) => ['plain', 'read'].map((preset) => [name, preset, text] as const)))(
    'is drawn at once, and what stands behind it can be reached: %s, %s',
    async (_, preset, text) => {
      const shown = await page.evaluate(
        async ([preset, text]) => {
          const { view, write, open, frame } = harness;
          write([`${text}之后`, 'next']);
          open('written', preset);
          await frame();
          const drawn = view.host.querySelector('.line-body')!.textContent.length;
          // The two characters at the end of the line are the first with a width of their own, so
          // finding them in the page means that the end was reached.
          const isAfterShown = () => view.host.textContent.includes('之后');
          // The line comes a moment after its first screen.
          for (let frames = 0; frames < 100 && !isAfterShown(); frames++) {
            // Wrapped text is reached by going to the next line, unwrapped text by scrolling
            // sideways. The step is repeated because the scroll width can grow as more is drawn.
            if (view.list.flow) view.gotoLine(1);
            else view.host.scrollLeft = view.host.scrollWidth;
            await frame();
          }
          // The second and third lines are longer than 20,000 characters, so drawing them whole in
          // the first go would fail here.
          return { few: drawn < 20_000, after: isAfterShown() };
        },
        [preset, text] as const,
      );
      expect(shown).toEqual({ few: true, after: true });
    },
  );
});

describe('a filter', () => {
  it('shows the next matching line, with its number in the file, and gives the place back', async () => {
    const shown = await page.evaluate(async () => {
      const { view, seen, frame } = harness;
      view.gotoLine(500);
      await frame();
      await view.applyFilter('[ERROR]');
      await frame();
      const row = seen()[0]!.line;
      const element = document.querySelector<HTMLElement>(`[data-line-no="${row}"]`)!;
      const filtered = {
        file: view.originalLineOf(row),
        label: element.dataset.line,
        unread: view.originalLineOf(8000),
        hidden: view.viewLineOf(501),
        digits: view.host.style.getPropertyValue('--gutter-digits'),
      };
      // The exact count of the file must not replace the number of matches, which stays at 8571.
      view.setExactLineCount(60_000);
      const total = view.list.totalLines;
      await view.applyFilter('');
      await frame();
      return { filtered, total, back: seen()[0]!.line };
    });
    expect(shown).toEqual({
      filtered: { file: 503, label: '504', unread: null, hidden: -1, digits: '5' },
      total: 8571,
      back: 503,
    });
  });

  it('leads to what stands around the line that was clicked in it', async () => {
    await page.evaluate(async () => {
      harness.open('log');
      await harness.view.applyFilter('[ERROR]');
      await harness.frame();
    });
    await page.locator('[data-line-no="20"] .line-body').click();
    const shown = await page.evaluate(async () => {
      const { view, seen, frame } = harness;
      const line = view.originalLineOf(20)!;
      await view.applyFilter('');
      await frame();
      const rows = seen().map((run) => run.line);
      // Gives the share of the screen above the clicked line; near 0.5 means that it stands in the
      // middle with text on both sides of it.
      return rows.indexOf(line) / rows.length;
    });
    expect(shown).toBeCloseTo(0.5, 1);
  });

  it('that finds nothing empties the page, however far a long line was scrolled sideways', async () => {
    const shown = await page.evaluate(async () => {
      const { view, open, write, frame } = harness;
      // The scroll position is returned to prove that the page really was far to the side; without
      // that the empty results would say little.
      const scrollSideways = async () => {
        open('long');
        await new Promise((resolve) => setTimeout(resolve, 60));
        view.host.scrollLeft = 20_000;
        await frame();
        return view.host.scrollLeft;
      };
      const before = await scrollSideways();
      await view.applyFilter('没有这一行');
      const filtered = view.list.totalLines;
      await scrollSideways();
      // A file without lines must empty the page just as a filter without matches does, so no row
      // may be left in the window.
      write([]);
      open('written');
      return [before, filtered, view.list.totalLines, view.list.win.childElementCount];
    });
    expect(shown).toEqual([20_000, 0, 0, 0]);
  });

  it('that answers after another file was opened changes nothing there', async () => {
    const shown = await page.evaluate(async () => {
      const { view, open, delays, frame } = harness;
      delays.next = () => 30;
      // Not awaited yet: the novel is opened while the answer for the log is still on its way.
      const filtering = view.applyFilter('[ERROR]');
      open('novel');
      await filtering;
      await frame();
      // The late answer must neither switch the filter on nor put its number of matches in place
      // of the 1200 lines.
      return { filtered: view.filterActive, total: view.list.totalLines };
    });
    expect(shown).toEqual({ filtered: false, total: 1200 });
  });

  it('shows its lines also where all are to show until then, and that comes late', async () => {
    const active = await page.evaluate(async () => {
      const { view, delays } = harness;
      // With 50 ms for an answer, the call at 75 ms falls after the first answer and before one
      // that was asked for at that point.
      delays.next = () => 50;
      const filtering = view.applyFilter('[ERROR]');
      // They are chosen by now, and on their way.
      setTimeout(() => view.showAllMeanwhile(), 75);
      await filtering;
      return view.filterActive;
    });
    expect(active).toBe(true);
  });
});

it('lays unsaved lines over the text on disk', async () => {
  const texts = await page.evaluate(() => {
    const { view } = harness;
    // The keys are file lines counted from 0. The new text is looked for without waiting for a
    // frame, so the row has to be redrawn in the same turn.
    view.setPendingLines(new Map([[2, '改过的一行']]));
    const body = document.querySelector('[data-line-no="2"] .line-body')!.textContent;
    // `lineTextOf` gives the changed text, `originalTextOf` still what is on disk, so the two can
    // be compared.
    return [body, view.lineTextOf(2), view.originalTextOf(2) === harness.file().lineAt(2)];
  });
  expect(texts).toEqual(['改过的一行', '改过的一行', true]);
});
