// Moving: whatever scrolls, and however late the lines come, the screen is full and the reader knows where he is.
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { startWindow, type TestWindow } from './browser.ts';

/**
 * In this module the name hides the global window. Callbacks given to page.evaluate run in the
 * browser and cannot reach this variable.
 */
let window: TestWindow;
beforeAll(async () => {
  window = await startWindow();
});
afterAll(() => window.close());

it.each([1, 1.25, 2])(
  'End shows the last line of three million as the last row, and Home the first, at scale %s',
  async (scale) => {
    const page = await window.open('file=million', scale);
    // Waits two frames after the key so that the scrolling and the layout it causes are done.
    // "below" is how far the last row's bottom lies under the window's edge, 0 when flush.
    const shown = async (key: string) => {
      await page.keyboard.press(key);
      return page.evaluate(async () => {
        await harness.frame();
        await harness.frame();
        const runs = harness.seen();
        const last = document.querySelector('.line:last-child')!.getBoundingClientRect();
        return { first: runs[0]?.line, last: runs.at(-1)?.line, below: last.bottom - innerHeight };
      });
    };
    const end = await shown('End');
    // Lines count from zero, so the last of three million is 2,999,999.
    expect(end.last).toBe(2_999_999);
    expect(Math.abs(end.below)).toBeLessThanOrEqual(1);
    expect((await shown('Home')).first).toBe(0);
    // From the end, the wheel leads back to it.
    await shown('End');
    // Wheel events go to what lies under the pointer, so it has to be over the text first.
    await page.mouse.move(600, 400);
    await page.mouse.wheel(0, -500);
    await page.evaluate(() => harness.frame());
    // 100 pixels more than the way up, so the wheel runs against the end.
    await page.mouse.wheel(0, 600);
    // Shift has no branch in the page's key handler; it is pressed only to measure again without
    // moving.
    expect((await shown('Shift')).last).toBe(2_999_999);
  },
);

it('whole lines stand on a page that was turned; those at its edges come back with the wheel', async () => {
  const page = await window.open('file=novel&preset=read', 1.25);
  /** Lines of text of which a part shows. */
  const cutLines = () =>
    page.evaluate(async () => {
      for (let frames = 0; frames < 3; frames++) await harness.frame();
      const { host, list } = harness.view;
      const [view, rows] = [host.getBoundingClientRect(), list.win.getBoundingClientRect()];
      // The numbers of the clip path in the order top, right, bottom; the second is skipped.
      // Without a clip there is no match and both values are 0.
      const [above = 0, , below = 0] = (list.win.style.clipPath.match(/-?[\d.]+/g) ?? []).map(Number);
      // The strip in which text can be seen. With a view from 0 to 800, rows from -20 to 830 and
      // clips of 30 and 50, the edges are 10 and 780.
      const edges = [Math.max(view.top, rows.top + above), Math.min(view.bottom, rows.bottom - below)];
      const texts = document.createTreeWalker(list.win, NodeFilter.SHOW_TEXT);
      const range = document.createRange();
      let cut = 0;
      while (texts.nextNode()) {
        range.selectNode(texts.currentNode);
        for (const { top, bottom } of range.getClientRects()) {
          // An edge must lie more than a pixel inside a box to cut it. At the edge 780, a box from
          // 770 to 800 counts and one from 779.5 to 800 does not, which leaves room for fractions
          // at scale 1.25.
          if (edges.some((edge) => top < edge - 1 && bottom > edge + 1)) cut++;
        }
      }
      return cut;
    });
  // The order matters: End leaves the text at its end, so that the last entry has pages to turn
  // back to.
  const turns = {
    'next page': () => page.evaluate(() => void harness.view.nextPage()),
    'arrow key': () => page.keyboard.press('ArrowDown'),
    end: () => page.keyboard.press('End'),
    'page before': () => page.evaluate(() => void harness.view.prevPage()),
  };
  for (const [name, turn] of Object.entries(turns)) {
    for (let times = 0; times < 3; times++) {
      await turn();
      expect(await cutLines(), name).toBe(0);
    }
  }
  await page.mouse.move(600, 400);
  // The wheel moves by pixels, not whole lines. This also proves that cutLines can find a cut
  // line, as a counter stuck at 0 would pass the checks above.
  await page.mouse.wheel(0, -45);
  expect(await cutLines()).toBeGreaterThan(0);
});

it.each([
  ['in a paragraph of fifty screens', 400, 20],
  ['in an ordinary one', 120, 1],
  ['near the end', 1194, 0],
])('the text at the top stays there in any look, %s', async (_name, line, pages) => {
  const page = await window.open('file=novel&preset=read');
  const top = () =>
    page.evaluate(async () => {
      for (let frames = 0; frames < 3; frames++) await harness.frame();
      return harness.seen()[0]!;
    });
  await page.evaluate((line) => harness.view.gotoLine(line), line);
  // Twenty turns put the top deep inside one long paragraph, so the offset within the line is
  // tested and not only its number.
  for (let turned = 0; turned < pages; turned++) await page.evaluate(() => harness.view.nextPage());
  const before = await top();
  const expectSamePlace = async () => {
    const { line, from } = await top();
    expect(line).toBe(before.line);
    // Another width breaks the lines elsewhere, so the first visible character may shift by part
    // of a row. The offset is compared with the first one, so drift over several changes counts
    // too.
    expect(Math.abs(from - before.from)).toBeLessThan(40);
  };
  await page.setViewportSize({ width: 600, height: 700 });
  await page.evaluate(() => harness.view.setFontSize(15));
  await expectSamePlace();
  await page.evaluate(() => harness.view.setFontSize(13));
  await page.setViewportSize({ width: 1280, height: 820 });
  await page.evaluate(() => harness.view.setOptions({ wrap: 'off' }));
  // Called only for its frames: the unwrapped text gets laid out before wrapping returns.
  await top();
  await page.evaluate(() => harness.view.setOptions({ wrap: 'on' }));
  await expectSamePlace();
});

describe.each([
  ['at once', () => 0.5],
  ['late and out of order', () => Math.random() * 50],
])('with replies %s', (_name, delay) => {
  it.each([
    ['log', 'plain'],
    ['huge', 'plain'],
    ['novel', 'read'],
  ])('%s scrolls in any step without a blank, a missing or a repeated row', async (file, preset) => {
    const page = await window.open(`file=${file}&preset=${preset}`);
    // A function cannot be passed as an argument to the page, so its source is written into the
    // script. That works as long as the delays use nothing from outside themselves.
    await page.evaluate(`harness.delays.next = ${delay}`);
    const faults = await page.evaluate(async () => {
      const { host, list } = harness.view;
      const faults: string[] = [];
      const look = () => {
        const { top, bottom } = list.win.getBoundingClientRect();
        if (top > 1 || bottom < host.clientHeight - 1) faults.push(`blank at ${host.scrollTop}`);
        const numbers = Array.from(list.win.children, (row) => Number((row as HTMLElement).dataset.lineNo));
        // Each number must be the first plus its index: 7, 8, 9 passes, while 7, 9 (missing) and
        // 7, 7 (repeated) are faults.
        if (numbers.some((number, index) => number !== numbers[0]! + index)) faults.push(`order ${numbers}`);
      };
      // From less than a screen to far beyond one. The steps back add up to more than those
      // forward (48,420 against 46,430 a round), so the run also pushes against the top.
      for (const step of [100, 330, 1000, 5000, 40_000, -40_000, -7000, -1000, -330, -90]) {
        for (let repeat = 0; repeat < 8; repeat++) {
          host.scrollTop += step;
          await new Promise(requestAnimationFrame);
          look();
        }
      }
      // Well past the late replies, whose delays stay below 50, so the last look sees the text at
      // rest.
      await new Promise((resolve) => setTimeout(resolve, 300));
      look();
      harness.check().line = harness.seen()[0]!.line;
      return faults;
    });
    expect(faults).toEqual([]);
  });
});

it.each([
  ['log', 'plain'],
  ['endless', 'plain'],
  ['novel', 'read'],
])(
  'the lines of %s stay where they are until those around a hit stand in their place',
  async (file, preset) => {
    const page = await window.open(`file=${file}&preset=${preset}`);
    const pictures = await page.evaluate(async () => {
      const { view, delays, frame, file } = harness;
      const { host, list } = view;
      // A fixed delay leaves several frames between the jump and its lines, in which a blank or
      // half-filled screen would show.
      delays.next = () => 60;
      // The visible rows with their rounded tops as one string, so a row that moves by a pixel or
      // is replaced gives another picture.
      const picture = () =>
        [...list.win.children]
          .flatMap((row) => {
            const { top, bottom } = row.getBoundingClientRect();
            const isSeen = bottom > 0 && top < host.clientHeight;
            return isSeen ? `${(row as HTMLElement).dataset.line} ${Math.round(top)}` : [];
          })
          .join();
      const counts: number[] = [];
      // Far jumps, a near one (0.7 to 0.699), and both ends of the file: 1 gives the last line, 0
      // the first.
      for (const share of [0.3, 0.7, 0.699, 0.2, 1, 0]) {
        // Begins with the picture before the jump. Two in the set at the end means the old and the
        // final one; a third would be a state in between.
        const seen = new Set([picture()]);
        view.gotoLine(Math.floor(share * (file().lines - 1)), 'center');
        for (let frames = 0; frames < 15; frames++) {
          await frame();
          seen.add(picture());
        }
        counts.push(seen.size);
      }
      return counts;
    });
    expect(pictures).toEqual([2, 2, 2, 2, 2, 2]);
  },
);

it('the thumb of the scroll bar leads to the same part of the text, also of 120 million lines', async () => {
  const page = await window.open('file=endless');
  for (const [file, preset] of [
    ['endless', 'plain'],
    ['novel', 'read'],
  ] as const) {
    await page.evaluate(([file, preset]) => harness.open(file, preset), [file, preset] as const);
    const part = () =>
      page.evaluate(async () => {
        await harness.frame();
        await harness.frame();
        return harness.view.list.currentLine / harness.file().lines;
      });
    await page.mouse.move(1275, 15);
    await page.mouse.down();
    for (const share of [0.3, 0.8, 0.5]) {
      // The track is taken as 775 pixels from 15 down: a share of 0.3 is at 247.5.
      await page.mouse.move(1275, 15 + share * 775, { steps: 4 });
      expect(Math.abs((await part()) - share)).toBeLessThan(0.03);
    }
    await page.mouse.up();
    // Asked again after the release, since letting go of the thumb must not move the text.
    expect(Math.abs((await part()) - 0.5)).toBeLessThan(0.03);
  }
});
