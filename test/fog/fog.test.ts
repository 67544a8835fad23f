/*
 * Drives the fog in a real browser and compares what it clears with what the page's layout says
 * the circle touched. A text test usually takes the expected marks from `touched`, moves the
 * pointer, and lets `expectCleared` read the stored progress; the picture is judged by the alpha
 * of its canvas. One site serves all groups, and each group shares one page among its tests, so
 * whatever a test adds to the page beyond what `openAt` resets stays there for the next. `touched`
 * measures the current layout, so it has to be called after any change of class or scroll position
 * that the stroke will meet.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import {
  cleared,
  type FogSite,
  type Marks,
  type Spot,
  settled,
  settleRim,
  startFogSite,
  sweep,
  touched,
} from './browser.ts';
import type { FogPage } from './page.ts';
import { LONG_LINE } from './passage.ts';

/**
 * Exists inside the page only, so it may be used in callbacks given to `evaluate`, not in the test
 * process itself.
 */
declare const fogPage: FogPage;

/**
 * In px, for the `medium` radius that `openAt` sets: twice the page's font size of 17 px.
 */
const TEXT_RADIUS = 34;
/** The radius as stored, in whole steps of 1/512 of the width. */
const PICTURE = { width: 420, height: 560, radius: (26 / 512) * 420 };

let site: FogSite;
let page: Page;
beforeAll(async () => {
  site = await startFogSite();
});
afterAll(() => site.close());

/**
 * Registers hooks for the group that calls it. The outer `beforeAll` runs first, so `site` is set
 * by the time a page is opened.
 */
const openAt = (scale: number) => {
  beforeAll(async () => {
    page = await site.open(scale);
  });
  beforeEach(async () => {
    // Parks the pointer away from the strokes, so that the next one does not go on from where the
    // last test stopped.
    await page.mouse.move(5, 5);
    await page.evaluate(() => {
      // Changes the options in place, because the page's own functions read this same object. The
      // reset comes last and repaints with them.
      Object.assign(fogPage.options, { fogGrain: 'char', fogRadius: 'medium' });
      document.querySelector('#text')!.className = '';
      document.querySelector('#text')!.scrollTo(0, 0);
      fogPage.reset();
    });
  });
};

async function expectCleared(expected: Marks): Promise<void> {
  const actual = await cleared(page);
  // Without a touched character, the comparison would also hold for a sweep that did nothing.
  expect(expected.join('')).toContain('x');
  // A "?" takes the letter found, so only characters clear of the rim are compared: expected
  // "..?xx" against actual "..xxx" becomes "..xxx" and passes.
  expect(actual).toEqual(settleRim(expected, actual));
}

describe.each([1, 1.5])('at device scale %s', (scale) => {
  openAt(scale);

  // The number is the count of pointer moves. With 1, the pointer jumps 600 px at once, and
  // everything between must still be cleared.
  it.each<[string, Spot, Spot, number]>([
    ['a slow sweep', [100, 140], [500, 240], 40],
    ['one jump between two frames', [80, 400], [680, 400], 1],
    ['an upright sweep', [300, 100], [300, 600], 10],
  ])('%s clears exactly the text that the circle touched', async (_, from, to, steps) => {
    const expected = await touched(page, from, to, TEXT_RADIUS);
    await sweep(page, from, to, steps);
    await expectCleared(expected);
  });

  it('a sweep clears exactly the part of the picture that the circle touched', async () => {
    const { x, y } = (await page.locator('#picture img').boundingBox())!;
    // Offsets count from the picture's corner, the same coordinates in which the loop below walks
    // the canvas.
    await sweep(page, [x + 60, y + 100], [x + 360, y + 300], 50);
    const wrong = await page.evaluate(({ width, height, radius }) => {
      const canvas = document.querySelector<HTMLCanvasElement>('canvas.image-fog')!;
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, height);
      const found = { open: 0, leftVeiled: 0, clearedBeyond: 0 };
      for (let i = 0; i < width * height; i++) {
        // Takes the middle of each pixel: with a width of 420, index 421 is the point (1.5, 1.5).
        const [px, py] = [(i % width) + 0.5, Math.floor(i / width) + 0.5];
        // Projects the pixel on the stroke from (60, 100) to (360, 300), whose direction is 100 ×
        // (3, 2); the division by 1300 is what remains after cancelling. The point (210, 200)
        // gives 650 / 1300 = 0.5, the middle. Clamping gives the stroke its round ends.
        const along = Math.min(1, Math.max(0, ((px - 60) * 3 + (py - 100) * 2) / 1300));
        const distance = Math.hypot(px - 60 - along * 300, py - 100 - along * 200);
        const alpha = data[i * 4 + 3]!;
        if (alpha === 0) found.open++;
        // The radius is about 21.3 px. Within 17.7 px of the stroke a pixel must be fully open,
        // beyond 22.8 px fully veiled; the soft rim between them is not judged.
        if (distance < radius * 0.9 - 1.5 && alpha > 0) found.leftVeiled++;
        if (distance > radius + 1.5 && alpha < 255) found.clearedBeyond++;
      }
      return found;
    }, PICTURE);
    expect(wrong).toMatchObject({ leftVeiled: 0, clearedBeyond: 0 });
    // The stroke is some 361 px long and must be open over at least 35 px of width, which makes
    // more than 12,000 pixels. This shows that the zeros above come from a real stroke.
    expect(wrong.open).toBeGreaterThan(10_000);
  });

  it('saved progress restores the same ranges and the same view', async () => {
    const { x, y } = (await page.locator('#picture img').boundingBox())!;
    await sweep(page, [100, 140], [500, 240]);
    await sweep(page, [x + 60, y + 100], [x + 360, y + 300]);
    // The point lies on the stroke just made. Holding the right button there for 400 ms covers
    // part of it again, so the saved progress holds covering as well as clearing.
    await page.mouse.move(x + 200, y + 200);
    await page.mouse.down({ button: 'right' });
    await page.waitForTimeout(400);
    await page.mouse.up({ button: 'right' });
    await page.mouse.move(5, 5);
    // Takes the alpha of every seventh pixel: 28 bytes are seven pixels of four bytes.
    const look = () =>
      page.evaluate(() => {
        const canvas = document.querySelector<HTMLCanvasElement>('canvas.image-fog')!;
        const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
        return {
          text: document.querySelector('#text')!.innerHTML,
          veil: Array.from({ length: data.length / 28 }, (_, i) => data[i * 28 + 3]!),
        };
      });
    const [blob, before] = [await page.evaluate(() => fogPage.save()), await look()];
    // Rows of text are keyed by line number, from 0 up, so a negative head proves that the blob
    // holds more than those.
    expect(blob.some(([head]) => head! < 0)).toBe(true);

    await page.reload();
    await page.waitForSelector('canvas.image-fog');
    // The reload starts with empty progress, so all that is compared below comes from the blob.
    expect(await page.evaluate(() => fogPage.save())).toEqual([]);
    const restored = await page.evaluate((stored) => {
      fogPage.load(stored);
      return fogPage.save();
    }, blob);
    expect(restored).toEqual(blob);
    const after = await look();
    expect(after.text).toBe(before.text);
    // Circles are painted in another order, which rounds differently where their rims overlap.
    expect(Math.max(...after.veil.map((alpha, i) => Math.abs(alpha - before.veil[i]!)))).toBeLessThan(8);
  });
});

describe('sweeping text', () => {
  openAt(1);

  it('clears long lines up to the edge of the window, also when they are scrolled', async () => {
    const y = await page.evaluate((line) => {
      // Class and scroll position are set before the line is measured, because both move its
      // characters.
      document.querySelector('#text')!.className = 'unwrapped';
      document.querySelector('#text')!.scrollLeft = 150;
      const { top, height } = fogPage.lines[line]!.body.getBoundingClientRect();
      return Math.round(top + height / 2);
    }, LONG_LINE);
    // Characters outside the view get "?", so those that the scrolling hides are left out of the
    // comparison.
    const expected = await touched(page, [900, y], [1255, y], TEXT_RADIUS);
    await sweep(page, [900, y], [1255, y], 1);
    await expectCleared(expected);
  });

  it('settles a stroke that leaves the view before its frame came', async () => {
    const { x, width } = (await page.locator('#text').boundingBox())!;
    const expected = await touched(page, [500, 150], [x + width, 150], TEXT_RADIUS);
    // No frame is awaited between the two moves, so the second, 10 px outside the text, can come
    // while the first is still pending. The stroke must count up to the edge.
    await page.mouse.move(500, 150);
    await page.mouse.move(x + width + 10, 150);
    await settled(page);
    await expectCleared(expected);
  });

  it('draws no line across what scrolled by under a resting pointer', async () => {
    // Start and end are the same, so this marks a single circle.
    const first = await touched(page, [300, 300], [300, 300], TEXT_RADIUS);
    await sweep(page, [300, 300], [300, 300]);
    await page.mouse.wheel(0, 300);
    await page.waitForFunction(() => document.querySelector('#text')!.scrollTop === 300);
    // Measured after the scroll, when other lines lie under the same spot.
    const second = await touched(page, [300, 300], [301, 300], TEXT_RADIUS);
    await page.mouse.move(301, 300);
    await settled(page);
    // Joins both circles: where the first left a ".", the second decides. A line between the two
    // places would show up as cleared characters that neither circle touched.
    await expectCleared(
      first.map((marks, line) => marks.replace(/\./g, (_, at: number) => second[line]![at]!)),
    );
  });

  it('leaves the text selected that the same drag cleared', async () => {
    await page.mouse.move(200, 60);
    await page.mouse.down();
    await page.mouse.move(500, 290, { steps: 15 });
    // The repaint happens while the button is still down. It replaces the text nodes of the
    // changed lines, and the selection has to survive that.
    await settled(page);
    await page.mouse.up();
    const selected = await page.evaluate(() => {
      // Finds the character at the spot where the drag began, which must be the first one
      // selected.
      const { offsetNode, offset } = document.caretPositionFromPoint(200, 60)!;
      return { first: offsetNode.textContent![offset], text: document.getSelection()!.toString() };
    });
    expect(selected.text.length).toBeGreaterThan(150);
    expect(selected.text[0]).toBe(selected.first);
    await page.evaluate(() => document.getSelection()!.empty());
  });

  it('reaches through transparent layers, which then take the pointer as before, but not through a panel', async () => {
    const layer = (count: number) =>
      page.evaluate((layers) => {
        // Old layers go first, so a count of 0 only removes them.
        for (const old of document.querySelectorAll('.layer')) old.remove();
        for (let i = 0; i < layers; i++) {
          const zone = document.querySelector('#text')!.appendChild(document.createElement('div'));
          zone.className = 'layer';
          zone.style.cssText = 'position: absolute; inset: 0';
        }
      }, count);
    await layer(4);
    const expected = await touched(page, [300, 300], [400, 300], TEXT_RADIUS);
    await sweep(page, [300, 300], [400, 300]);
    await expectCleared(expected);
    const settings = () =>
      page
        .locator('.layer')
        .evaluateAll((all) => all.map((zone) => (zone as HTMLElement).style.pointerEvents));
    // An empty value means that no inline setting is left behind on a layer after the sweep.
    expect(await settings()).toEqual(['', '', '', '']);
    await page.evaluate(() => fogPage.reset());
    // One layer more than before is no longer reached through. The reset above makes sure that
    // empty progress speaks for this sweep alone.
    await layer(5);
    await sweep(page, [300, 300], [400, 300]);
    expect(await page.evaluate(() => fogPage.save())).toEqual([]);
    await layer(0);
  });
});

describe('gestures', () => {
  openAt(1);

  /** Counts the context menus that get past the fog, as a view's own right-click action would see them. */
  const countMenus = () =>
    page.evaluate(() => {
      const seen = { menus: 0, whileDown: 0 };
      let down = false;
      // Listens in the capture phase on the window, ahead of handlers further down, so `down` is
      // already right when a menu event arrives.
      window.addEventListener('pointerdown', () => (down = true), true);
      window.addEventListener('pointerup', () => (down = false), true);
      document.querySelector('#text')!.addEventListener('contextmenu', (event) => {
        event.preventDefault();
        seen.menus++;
        if (down) seen.whileDown++;
      });
      // Each call puts a new object here, so a second test on the same page counts from zero.
      Object.assign(window, { seen });
    });
  const menus = () => page.evaluate(() => (window as unknown as { seen: unknown }).seen);

  it('a right press clears nothing on its way: held, it covers and opens no menu; short, it is a click', async () => {
    await countMenus();
    await sweep(page, [200, 300], [500, 300]);
    const before = await cleared(page);
    await page.mouse.move(350, 300);
    await settled(page);

    // A short press that moves 120 px down and back. It must leave the progress as it was and give
    // one menu, after the release.
    await page.mouse.down({ button: 'right' });
    await page.mouse.move(350, 420);
    await page.mouse.move(350, 300);
    await page.mouse.up({ button: 'right' });
    await settled(page);
    expect(await cleared(page)).toEqual(before);
    expect(await menus()).toEqual({ menus: 1, whileDown: 0 });

    const covered = await touched(page, [350, 300], [350, 300], TEXT_RADIUS);
    await page.mouse.down({ button: 'right' });
    // Waits for the ring to show the covering mode instead of for a fixed time.
    await page.waitForSelector('#fog-ring[data-mode="cover"]');
    await settled(page);
    await page.mouse.up({ button: 'right' });
    await settled(page);
    // Of the characters cleared before, those inside the covering circle become ".", those outside
    // stay "x", and those at its rim become "?".
    await expectCleared(
      before.map((marks, line) =>
        marks.replace(/x/g, (_, at: number) => ({ x: '.', '.': 'x' })[covered[line]![at]!] ?? '?'),
      ),
    );
    expect(await menus()).toEqual({ menus: 1, whileDown: 0 });
  });

  it('where the menu comes after the release, it is dropped for a press that covered, and for no other', async () => {
    await countMenus();
    // The events are sent by hand, so that the menu follows the release whatever the platform's
    // own order is.
    const press = (heldMs: number) =>
      page.evaluate(async (ms) => {
        const host = document.querySelector('#text')!;
        const send = (type: string) =>
          host.dispatchEvent(
            new PointerEvent(type, {
              button: 2,
              bubbles: true,
              cancelable: true,
              clientX: 300,
              clientY: 300,
            }),
          );
        send('pointerdown');
        await new Promise((done) => setTimeout(done, ms));
        send('pointerup');
        send('contextmenu');
      }, heldMs);
    // 400 ms is long enough to cover, 50 ms is a click. The second press also shows that dropping
    // one menu does not drop the next.
    await press(400);
    expect(await menus()).toMatchObject({ menus: 0 });
    await press(50);
    expect(await menus()).toMatchObject({ menus: 1 });
  });

  it('the wheel sizes the circle under the left button, and scrolls without it', async () => {
    const state = () =>
      page.evaluate(() => [fogPage.options.fogRadius, document.querySelector('#text')!.scrollTop]);
    await page.mouse.move(300, 300);
    await page.mouse.down();
    for (let notch = 0; notch < 3; notch++) await page.mouse.wheel(0, 100);
    // The ring's width is the diameter, 2 × 1.7 × 17 = 57.8 px, so whole widths from 55 to 60
    // pass.
    await page.waitForFunction(
      () => Math.abs(document.querySelector('#fog-ring')!.clientWidth - 2 * 1.7 * 17) < 3,
    );
    await page.mouse.up();
    expect(await state()).toEqual(['1.7', 0]);
    // A press without the wheel must keep the radius; after it, the wheel scrolls again.
    await page.mouse.down();
    await page.mouse.up();
    await page.mouse.wheel(0, 100);
    await page.waitForFunction(() => document.querySelector('#text')!.scrollTop === 100);
    expect(await state()).toEqual(['1.7', 100]);
  });
});
