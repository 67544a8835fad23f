// Search hits, selections and the rows' marks, on rows that are rebuilt with every paint.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { startWindow, type TestWindow } from './browser.ts';

let window: TestWindow;
let page: Page;
beforeAll(async () => {
  window = await startWindow();
  page = await window.open('file=novel');
  // For the copy of a whole file, which is read back from the real clipboard.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
});
afterAll(() => window.close());

/**
 * What the page puts on the clipboard of a copy event, by lines. The event is made by hand, so the
 * answer is there as soon as it was dispatched.
 */
const copied = () =>
  page.evaluate(() => {
    const clipboardData = new DataTransfer();
    document.body.dispatchEvent(
      new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }),
    );
    return clipboardData.getData('text/plain').split('\n');
  });

describe('the current hit is in the viewport, and copied as the word it is', () => {
  it.each([
    ['in a paragraph of fifty screens', 'novel', 'read', '第999句', 400, 0],
    ['in a paragraph of two million characters', 'long', 'read', '"id":41234,', 5, 0],
    ['far to the right of an unwrapped line', 'long', 'plain', '"id":41234,', 105, 0],
    ['at the end of such a line, ten million px away', 'long', 'plain', '"id":59999,', 105, 0],
    ['as the third of its line', 'log', 'plain', '3', 33_333, 2],
  ] as const)('%s', async (_name, file, preset, text, line, ordinal) => {
    const hit = await page.evaluate(
      async ([file, preset, text, line, ordinal]) => {
        const { view, open, frame } = harness;
        open(file, preset);
        await view.search(text);
        // Brings the line to the middle first, so `setCurrentHit` still has to find the place
        // within the line, which may be screens or millions of pixels away.
        view.gotoLine(line, 'center');
        await frame();
        view.setCurrentHit(line, ordinal);
        for (let frames = 0; frames < 4; frames++) await frame();
        const marks = [...document.querySelectorAll('mark.cur')];
        const box = marks[0]?.getBoundingClientRect();
        const { clientWidth, clientHeight } = view.host;
        const row = marks[0]?.closest<HTMLElement>('.line');
        // Checked for the log alone: in the other cases the text occurs once in its line.
        const inRow = [...(row?.querySelectorAll('mark') ?? [])].indexOf(marks[0] as HTMLElement);
        return {
          marks: marks.length,
          text: marks[0]?.textContent,
          line: Number(row?.dataset.lineNo),
          inRow: file === 'log' ? inRow : 0,
          visible:
            !!box && box.top >= 0 && box.bottom <= clientHeight && box.left >= 0 && box.right <= clientWidth,
        };
      },
      [file, preset, text, line, ordinal] as const,
    );
    expect(hit).toEqual({ marks: 1, text, line, inRow: file === 'log' ? ordinal : 0, visible: true });
    // A double click marks a word inside the line. The copy must be that word alone, not the whole
    // line that holds it; the digit shows that something of the hit was marked.
    await page.locator('mark.cur').dblclick();
    const marked = await page.evaluate(() => String(getSelection()));
    expect(marked).toMatch(/\d/);
    expect(await copied(), 'a word marked within a line, copied').toEqual([marked]);
  });
});

it.each(['plain', 'read'])(
  'a hit behind the thousand that are marked is the current one, and the wheel leads on from it (%s)',
  async (preset) => {
    const { hits, steps } = await page.evaluate(async (preset) => {
      const { view, open, write, frame, seen } = harness;
      // The letters become wider on the way, so no estimate of what stands between holds.
      const items = Array.from({ length: 60_000 }, (_, n) => `"id":${n},${'宽'.repeat(n / 4000)}`);
      write(['short', items.join('')]);
      open('written', preset);
      await view.search('"id":');
      for (let frames = 0; frames < 4; frames++) await frame();
      const hits: string[] = [];
      // The end first, then back: 999 is the last of the first thousand hits and 1000 the first
      // behind them.
      for (const ordinal of [59_999, 41_234, 999, 1000]) {
        view.setCurrentHit(1, ordinal);
        for (let frames = 0; frames < 4; frames++) await frame();
        const mark = document.querySelector('mark.cur');
        // Without a mark both become -1, which counts as out of sight.
        const { top = -1, left = -1 } = mark?.getBoundingClientRect() ?? {};
        const isInSight = top >= 0 && top < innerHeight && left >= 0 && left < innerWidth;
        // The mark covers `"id":`, so the text behind it begins with the item's number, and
        // `parseInt` stops at the comma. As items are numbered like their hits, this number tells
        // which hit was marked.
        hits.push(`${parseInt(mark?.nextSibling?.textContent ?? '', 10)} ${isInSight}`);
      }
      view.setCurrentHit(1, 41_234);
      const steps: number[] = [];
      // Scrolls up 200 px at a time and notes how many characters the first one shown moved back.
      // The first two rounds are left out: one has nothing to compare with, the other leads away
      // from the jump to the hit.
      for (let step = 0, from = Number.NaN; step < 40; step++) {
        for (let frames = 0; frames < 2; frames++) await frame();
        const first = seen()[0]!.from;
        if (step > 1) steps.push(from - first);
        from = first;
        view.host.scrollTop -= 200;
      }
      return { hits, steps };
    }, preset);
    expect(hits).toEqual(['59999 true', '41234 true', '999 true', '1000 true']);
    // A negative step would be text running the wrong way, one above 800 a leap over text that was
    // never shown.
    expect(steps.filter((step) => step < 0 || step > 800)).toEqual([]);
  },
);

it.each(['plain', 'read'])(
  'a hit is marked whole and in sight wherever a long line is cut (%s)',
  async (preset) => {
    const lost = await page.evaluate(async (preset) => {
      const { view, open, write, frame } = harness;
      // 56 characters, followed by 80 others: hit n begins at n × 136 of the 13,600, so wherever
      // the line is cut for display, some of the hits are likely to lie across a cut.
      const word = '夜里下过一场雨'.repeat(8);
      write(['short', `${word}${'后来天晴了'.repeat(16)}`.repeat(100)]);
      open('written', preset);
      await view.search(word);
      const { host } = view;
      const lost: string[] = [];
      // 37 and 100 share no factor, so the hundred steps take each hit once: 0, 37, 74, 11 and so
      // on.
      for (let step = 0; step < 100; step++) {
        // Far from the one before, which has brought its own part of the line.
        const ordinal = (step * 37) % 100;
        view.setCurrentHit(1, ordinal);
        for (let frames = 0; frames < 2; frames++) await frame();
        // A hit across a cut consists of several marks, so their texts are joined before they are
        // compared. With no mark at all `every` is true, but the joined text is empty and the hit
        // counts as lost.
        const marks = [...host.querySelectorAll('mark.cur')];
        const isInSight = marks.every((mark) => {
          const { left, right, top, bottom } = mark.getBoundingClientRect();
          return left >= 0 && right <= host.clientWidth && top >= 0 && bottom <= host.clientHeight;
        });
        const text = marks.map(({ textContent }) => textContent).join('');
        if (text !== word || !isInSight) lost.push(`${ordinal}: ${text}`);
      }
      return lost;
    }, preset);
    expect(lost).toEqual([]);
  },
);

it('says where a hit is that no scrolling sideways reaches', async () => {
  const told = await page.evaluate(async () => {
    const { view, open, write } = harness;
    // Six million digits stand before the word, so it begins at character 6,000,001, counted from
    // one as in the notice.
    write(['short', `${'0123456789'.repeat(600_000)}end`]);
    open('written');
    await view.fetchLinesFor(0, 2);
    await view.search('end');
    // Listens before the hit is set, so that a notice given at once is not missed.
    const notice = new Promise((resolve) => view.onNotice(resolve));
    view.setCurrentHit(1, 0);
    return notice;
  });
  expect(told).toMatch(/^这处匹配在第 2 行第 6,000,001 个字符，横向滚动到不了那么远/);
});

describe('a selection', () => {
  beforeEach(() => page.evaluate(() => harness.open('log')));

  const scroll = async (pixels: number) => {
    await page.mouse.wheel(0, pixels);
    await page.evaluate(async () => {
      await harness.frame();
      await harness.frame();
    });
  };

  it('reaches from a click to a click with Shift, whatever was scrolled between, and survives more of it', async () => {
    await page.mouse.click(200, 33);
    await scroll(2200);
    await page.keyboard.down('Shift');
    await page.mouse.click(250, 33);
    await page.keyboard.up('Shift');
    await scroll(4000);
    const lines = await copied();
    const lineAt = (line: number) => page.evaluate((line) => harness.file().lineAt(line), line);
    expect(lines.length).toBe(101);
    expect(await lineAt(1)).toContain(lines[0]);
    expect(lines[50]).toBe(await lineAt(51));
    // Back by 2200 + 4000 px to where it began: the browser's own selection must again cover the
    // rows that were rebuilt there.
    await scroll(-6200);
    expect(await page.evaluate(() => String(getSelection()).length)).toBeGreaterThan(500);
  });

  it('begins where it was begun, although wrapped and blank lines passed the top while it was dragged', async () => {
    await page.evaluate(() => harness.open('novel', 'read'));
    // Pressed at the very left of the line, so that the copy holds it from its first letter.
    await page.locator('[data-line-no="2"] .line-body').hover({ position: { x: 1, y: 5 } });
    await page.mouse.down();
    // A pointer move before each 150 px of wheel keeps the drag going, over 3000 px in all.
    for (let step = 0; step < 20; step++) {
      await page.mouse.move(600, 400 + step);
      await scroll(150);
    }
    await page.mouse.up();
    const lines = await copied();
    const expected = await page.evaluate(() => [2, 3, 4, 5, 6, 7, 8, 9].map(harness.file().lineAt));
    await page.evaluate(() => harness.open('log'));
    expect(lines.slice(0, 8)).toEqual(expected);
  });

  it('of everything takes the whole file, not the rows in the page', async () => {
    await page.keyboard.press('Control+a');
    // The answer of the event is not used here: the text of the whole file reaches the real
    // clipboard later, so that is asked until it holds all 60,000 lines.
    await copied();
    const lines = () => page.evaluate(async () => (await navigator.clipboard.readText()).split('\n').length);
    await expect.poll(lines).toBe(60_000);
  });
});

it('rows carry their marks, levels and numbers', async () => {
  const rows = await page.evaluate(async () => {
    const { view, open, write } = harness;
    // Each line tries one rule: an error outranks a warning wherever it stands, `ERRORS` and
    // `error` are no levels, escape codes stay in the text, a line of wide spaces counts as blank,
    // and the carriage return at the end is not shown.
    write([
      'ERROR and WARN',
      '[WARN] 警告ERROR了',
      'ERRORS, error',
      '12:30 \u001b[31mERROR\u001b[0m',
      '',
      '\u3000\u3000',
      '\t缩进',
      'abcabc\r',
    ]);
    open('written');
    await view.search({ text: 'abc', mode: 'plain', ignoreCase: false });
    return Array.from(document.querySelectorAll<HTMLElement>('.line'), (row) => {
      const [number, body] = row.children as unknown as [HTMLElement, HTMLElement];
      return [row.className, number.textContent, body.className, body.innerHTML];
    });
  });
  expect(rows).toEqual([
    ['line', '1', 'line-body lv-error', 'ERROR and WARN'],
    ['line', '2', 'line-body lv-error', '[WARN] 警告ERROR了'],
    ['line', '3', 'line-body', 'ERRORS, error'],
    ['line', '4', 'line-body lv-error', '12:30 \u001b[31mERROR\u001b[0m'],
    ['line blank', '5', 'line-body', ''],
    ['line blank pre-indented', '6', 'line-body', '\u3000\u3000'],
    ['line pre-indented blanks-first', '7', 'line-body', '\t缩进'],
    ['line', '8', 'line-body', '<mark class="hit">abc</mark><mark class="hit">abc</mark>'],
  ]);
});

it('a paragraph begins two characters in, whatever stands before its first word', async () => {
  const indents = await page.evaluate(() => {
    const { open, write } = harness;
    write(['', '\u3000\u3000', '    ', '\t'].map((before) => `${before}雪下了一夜。`));
    open('written', 'read');
    return Array.from(document.querySelectorAll('.line-body'), (body) => {
      const text = body.firstChild as Text;
      const first = document.createRange();
      first.setStart(text, text.data.indexOf('雪'));
      first.setEnd(text, first.startOffset + 1);
      const { left, width } = first.getBoundingClientRect();
      // The distance is measured in widths of the first letter, so it holds at any font size; 2.0
      // means that spaces or a tab in the text add nothing to the indent.
      return (left - body.getBoundingClientRect().left) / width;
    });
  });
  expect(indents.map((characters) => characters.toFixed(1))).toEqual(Array(4).fill('2.0'));
});

it('options change the look without a read, and keep the line', async () => {
  const result = await page.evaluate(async () => {
    const { view, open, api, frame, seen } = harness;
    open('novel', 'plain');
    view.gotoLine(600);
    await frame();
    api.reads.length = 0;
    // The preset has wrapping off already, so nothing changes and no time is counted.
    const none = view.setOptions({ wrap: 'off' });
    // The accent is a matter of look alone: no row changes its size or place, and `geometry` stays
    // false.
    const accent = view.setOptions({ accent: 'off' });
    const wrap = view.setOptions({ wrap: 'on', typeface: 'serif', density: 'loose' });
    view.setFontSize(15);
    await frame();
    return {
      none: [none.changed, none.ms],
      accent: accent.geometry,
      wrap: [wrap.changed, wrap.geometry, wrap.line],
      line: seen()[0]!.line,
      attribute: view.host.dataset.wrap,
      font: view.host.style.fontSize,
    };
  });
  expect(result).toEqual({
    none: [[], 0],
    accent: false,
    wrap: [['wrap', 'density', 'typeface'], true, 600],
    line: 600,
    attribute: 'on',
    font: '22px',
  });
});
