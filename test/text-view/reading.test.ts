// Reading: whatever moves the text, no character is skipped and no screen is blank.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startWindow, type TestWindow } from './browser.ts';

/** At which positions are read back off by a fraction of a pixel. */
const SCALE = 1.25;

/**
 * Hides the global window in this module; the callbacks run in the page and use its own.
 */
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
    // The limit ends the run when the reading stands still; the position returned at the end then
    // tells where.
    for (let steps = 0; steps < 3000; steps++) {
      // Looks before each step, so the first screen counts and none is passed unread.
      reading.see(seen());
      // The last line alone is not enough, as it may go on below the screen.
      if (reading.line === last && reading.isLineDone()) return 'read to the end';
      if (step === 'nextPage') view.nextPage();
      else view.scrollBy(600);
      // Most steps wait only 2 ms, so they can outrun the drawing. Every eighth, beginning with
      // the first, waits for a whole frame.
      if (steps % 8 === 0) await frame();
      else await new Promise((resolve) => setTimeout(resolve, 2));
    }
    return `still at ${reading.line}:${reading.offset}`;
  }, step);
}

it('a novel read page by page shows every character in order', async () => {
  const page = await window.open('file=novel&preset=read', SCALE);
  expect(await readThrough(page, 'nextPage')).toBe('read to the end');
});

it('a novel read with the wheel shows every character in order', async () => {
  const page = await window.open('file=novel&preset=read', SCALE);
  await page.mouse.move(600, 400);
  // Around the paragraph of fifty screens; with the arrow keys the whole novel is read below.
  const start = await page.evaluate(async () => {
    harness.view.gotoLine(392);
    await harness.frame();
    const reading = harness.check();
    // Set before the first look, so that the reading begins at this line and not at the start of
    // the novel.
    reading.line = 392;
    reading.see(harness.seen());
    // The check has methods and state that cannot be passed out of the page, so it is kept there
    // for the calls in the loop below.
    Object.assign(globalThis, { reading });
    return reading.line;
  });
  // There is no limit on steps: a reading that no longer advances ends in the test's timeout.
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
      // If the page before began at the start of a line, ending in the line above leaves no gap.
      // Within a line the ends must meet: before 400:120, an end at 400:130 passes and one at
      // 400:110 is a gap.
      const touches = last.line === before!.line - 1 && before!.from === 0;
      if (!reaches && !touches)
        return `gap between ${last.line}:${last.to} and ${before!.line}:${before!.from}`;
    }
    return 'did not arrive';
  });
  expect(back).toBe('read back');
});

it.each(['sparse', 'oneLine'])('%s: blank stretches and a book in one line are read whole', async (file) => {
  const page = await window.open(`file=${file}&preset=read`);
  expect(await readThrough(page, 'nextPage')).toBe('read to the end');
});

it('each turned page has the next number, or the one before, and none is beyond the last', async () => {
  const page = await window.open('file=novel&preset=read');
  const { on, back, end } = await page.evaluate(async () => {
    const { view, frame } = harness;
    // Gives the page number after each turn, or -1 where it exceeds the number of pages, which
    // then fails the comparison.
    const turn = async (turn: () => boolean) => {
      const seen: number[] = [];
      // Also through the paragraph of fifty screens.
      for (let turned = 0; turned < 150; turned++) {
        turn();
        // Four of five numbers are asked for at once, without waiting for the text to be drawn.
        if (turned % 5 === 0) await frame();
        const { page, pages } = view.pagination();
        seen.push(page <= pages ? page : -1);
      }
      return seen;
    };
    const on = await turn(() => view.nextPage());
    const back = await turn(() => view.prevPage());
    view.gotoEnd();
    await frame();
    return { on, back, end: view.pagination() };
  });
  // The first turn leads from page 1 to 2, so 150 turns end on page 151.
  expect(on).toEqual(Array.from({ length: 150 }, (_, turned) => turned + 2));
  // Back from 151 the numbers are 150 down to 2, which is the way there without its last entry,
  // reversed; the last turn reaches 1.
  expect(back).toEqual([...on.slice(0, -1).reverse(), 1]);
  expect(end.page).toBe(end.pages);
});

it('a page has its number again once the window is as wide as before, the reader is back, and all lines are shown', async () => {
  const page = await window.open('file=novel&preset=read');
  const number = () =>
    page.evaluate(async () => {
      for (let frames = 0; frames < 3; frames++) await harness.frame();
      return harness.view.pagination().page;
    });
  await page.evaluate(async () => {
    const { view, frame } = harness;
    for (const line of [500, 900, 700]) {
      view.gotoLine(line);
      await frame();
    }
    for (let turned = 0; turned < 5; turned++) view.nextPage();
  });
  const before = await number();
  const { width, height } = page.viewportSize()!;
  await page.setViewportSize({ width: 430, height });
  // A narrower page holds less text, so the same place must come much later in the count.
  expect(await number()).toBeGreaterThan(1.3 * before);
  await page.setViewportSize({ width, height });
  expect(await number()).toBe(before);

  await page.evaluate(async () => {
    const { view, frame } = harness;
    const line = view.list.currentLine;
    // Visits places before and behind the reader and ends at his line. Asking for the number at
    // each stop must not change the one he had.
    for (const hit of [20, 60, 100, 140, 180, 1500, 1800, line]) {
      view.gotoLine(hit);
      await frame();
      view.pagination();
    }
  });
  expect(await number()).toBe(before);

  await page.evaluate(async () => {
    const { view } = harness;
    const line = view.list.currentLine;
    await view.applyFilter('信');
    await view.applyFilter('');
    // Returns to the beginning of the line, not to the spot within it, so the number may differ by
    // up to two pages.
    view.gotoLine(line);
  });
  expect(Math.abs((await number()) - before)).toBeLessThan(3);
});

it('a line that was looked at early has the number that follows from the pages before it', async () => {
  const page = await window.open('file=novel&preset=read');
  const [early, led, turned] = await page.evaluate(async () => {
    const { view, frame, write, open } = harness;
    // Takes a jump or a turn alike and gives the number once three frames have passed.
    const numberAfter = async (step: () => unknown) => {
      step();
      for (let frames = 0; frames < 3; frames++) await frame();
      return view.pagination().page;
    };
    const readTo = async (line: number) => {
      let number = 0;
      // Turns until the line is reached and gives the last number, or 0 if the text already stands
      // there.
      while (view.list.currentLine < line) number = await numberAfter(() => view.nextPage());
      return number;
    };
    const contents = Array<string>(60).fill('第一章');
    // 60 very short lines, then 200 of 16 × 9 = 144 characters, so the beginning is a poor measure
    // for the length of what follows.
    write([...contents, ...Array<string>(200).fill('山雨欲来，檐下的风铃先响了一声。'.repeat(9))]);
    open('written', 'read');
    // Asked before the pages between were turned, so this number can only be estimated.
    const early = await numberAfter(() => view.gotoLine(160));
    view.gotoLine(0);
    await readTo(120);
    const near = view.list.currentLine;
    const led = await numberAfter(() => view.gotoLine(160));
    view.gotoLine(near);
    return [early, led, await readTo(160)];
  });
  // The early number is more than three pages too high; after reading, the jump is at most one
  // page off.
  expect(early).toBeGreaterThan(turned! + 3);
  expect(Math.abs(led! - turned!)).toBeLessThan(2);
});
