// Reading: whatever moves the text, no character is skipped and no screen is blank.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { startWindow, type TestWindow } from './browser.ts';

let window: TestWindow;
beforeAll(async () => {
  window = await startWindow();
});
afterAll(() => window.close());

/** Reads on with a step until the text ends or a character was skipped. */
async function readThrough(page: Page, step: 'nextPage' | 'arrows'): Promise<string> {
  return page.evaluate(async (step) => {
    const { view, check, seen, frame, file } = harness;
    const reading = check();
    const last = file().lines - 1;
    for (let steps = 0; steps < 3000; steps++) {
      reading.see(seen());
      if (reading.line === last && reading.isLineDone()) return 'read to the end';
      if (step === 'nextPage') view.nextPage();
      else view.scrollBy(600);
      if (steps % 8 === 0) await frame();
      else await new Promise((resolve) => setTimeout(resolve, 2));
    }
    return `still at ${reading.line}:${reading.offset}`;
  }, step);
}

describe.each([1, 1.25, 2])('at scale %s', (scale) => {
  it('a novel read page by page shows every character in order', async () => {
    const page = await window.open('file=novel&preset=read', scale);
    expect(await readThrough(page, 'nextPage')).toBe('read to the end');
    await page.close();
  });

  it('a novel read with the wheel shows every character in order', async () => {
    const page = await window.open('file=novel&preset=read', scale);
    await page.mouse.move(600, 400);
    // Around the paragraph of fifty screens; with the arrow keys the whole novel is read below.
    const start = await page.evaluate(async () => {
      harness.view.gotoLine(392);
      await harness.frame();
      const reading = harness.check();
      reading.line = 392;
      reading.see(harness.seen());
      Object.assign(globalThis, { reading });
      return reading.line;
    });
    for (let line = start; line < 410; ) {
      await page.mouse.wheel(0, 700);
      line = await page.evaluate(async () => {
        await harness.frame();
        await harness.frame();
        const { reading } = globalThis as unknown as { reading: ReturnType<typeof harness.check> };
        reading.see(harness.seen());
        return reading.line;
      });
    }
    await page.close();
  });

  it('End shows the last line of three million as the last row, and Home the first', async () => {
    const page = await window.open('file=million', scale);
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
    expect(end.last).toBe(2_999_999);
    expect(Math.abs(end.below)).toBeLessThanOrEqual(1);
    expect((await shown('Home')).first).toBe(0);
    // From the end, the wheel leads back to it.
    await shown('End');
    await page.mouse.move(600, 400);
    await page.mouse.wheel(0, -500);
    await page.evaluate(() => harness.frame());
    await page.mouse.wheel(0, 600);
    expect((await shown('Shift')).last).toBe(2_999_999);
    await page.close();
  });
});

it('arrow keys and back pages read a novel without a gap', async () => {
  const page = await window.open('file=novel&preset=read');
  expect(await readThrough(page, 'arrows')).toBe('read to the end');
  const back = await page.evaluate(async () => {
    const { view, seen, frame } = harness;
    view.gotoLine(460);
    await frame();
    for (let pages = 0; pages < 120; pages++) {
      const [before] = seen();
      if (before!.line < 390) return 'read back';
      view.prevPage();
      await frame();
      const last = seen().at(-1)!;
      // The page before ends where this one began, or shows a line of it again.
      const reaches = last.line > before!.line || (last.line === before!.line && last.to >= before!.from);
      const touches = last.line === before!.line - 1 && before!.from === 0;
      if (!reaches && !touches)
        return `gap between ${last.line}:${last.to} and ${before!.line}:${before!.from}`;
    }
    return 'did not arrive';
  });
  expect(back).toBe('read back');
  await page.close();
});

it.each(['sparse', 'oneLine'])('%s: blank stretches and a book in one line are read whole', async (file) => {
  const page = await window.open(`file=${file}&preset=read`);
  expect(await readThrough(page, 'nextPage')).toBe('read to the end');
  await page.close();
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
  for (let turned = 0; turned < pages; turned++) await page.evaluate(() => harness.view.nextPage());
  const before = await top();
  const expectSamePlace = async () => {
    const { line, from } = await top();
    expect(line).toBe(before.line);
    expect(Math.abs(from - before.from)).toBeLessThan(40);
  };
  await page.setViewportSize({ width: 600, height: 700 });
  await page.evaluate(() => harness.view.setFontSize(15));
  await expectSamePlace();
  await page.evaluate(() => harness.view.setFontSize(13));
  await page.setViewportSize({ width: 1280, height: 820 });
  await page.evaluate(() => harness.view.setOptions({ wrap: 'off' }));
  await top();
  await page.evaluate(() => harness.view.setOptions({ wrap: 'on' }));
  await expectSamePlace();
  await page.close();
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
    await page.evaluate(`harness.delays.next = ${delay}`);
    const faults = await page.evaluate(async () => {
      const { host, list } = harness.view;
      const faults: string[] = [];
      const look = () => {
        const { top, bottom } = list.win.getBoundingClientRect();
        if (top > 1 || bottom < host.clientHeight - 1) faults.push(`blank at ${host.scrollTop}`);
        const numbers = Array.from(list.win.children, (row) => Number((row as HTMLElement).dataset.lineNo));
        if (numbers.some((number, index) => number !== numbers[0]! + index)) faults.push(`order ${numbers}`);
      };
      for (const step of [100, 330, 1000, 5000, 40_000, -40_000, -7000, -1000, -330, -90]) {
        for (let repeat = 0; repeat < 8; repeat++) {
          host.scrollTop += step;
          await new Promise(requestAnimationFrame);
          look();
        }
      }
      await new Promise((resolve) => setTimeout(resolve, 300));
      look();
      harness.check().line = harness.seen()[0]!.line;
      return faults;
    });
    expect(faults).toEqual([]);
    await page.close();
  });
});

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
      await page.mouse.move(1275, 15 + share * 775, { steps: 4 });
      expect(Math.abs((await part()) - share)).toBeLessThan(0.03);
    }
    await page.mouse.up();
    expect(Math.abs((await part()) - 0.5)).toBeLessThan(0.03);
  }
  await page.close();
});
