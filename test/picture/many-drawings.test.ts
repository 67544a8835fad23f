// Documents full of ordinary drawings (SVG), as programs write them: each shows, however many there are and whatever else runs.
import { spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { LONGEST_WAIT_MS } from '../patience.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-plots-'));
});
afterAll(() => removeFolder(folder));

const count = <T>(length: number, make: (i: number) => T) => Array.from({ length }, (_, i) => make(i));

function plot(n: number): string {
  const ticks = count(8, (i) => `<text class="tick" x="${60 + 50 * i}" y="268">${100 * i}</text>`);
  // 400 points one unit apart, from x = 60 to 459. With n + 1 even plot 0 has a wave.
  const line = count(400, (i) => `${60 + i} ${(130 + 100 * Math.sin((i * (n + 1)) / 99)).toFixed(3)}`);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="138pt" height="104pt" viewBox="0 0 460 345">
    <style>*{stroke-linejoin: round} .tick{font: 10px 'Some Sans', sans-serif; text-anchor: middle} .line{fill: none; stroke: #17b}</style>
    <text x="200" y="20" font-weight="bold">Series ${n}</text>${ticks.join('')}<path class="line" d="M${line.join('L')}"/></svg>`;
}
const check =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="24"><style>path{fill:none;stroke:#2a2}</style><path d="M4 12l5 6L20 5"/></svg>';

/** They end by themselves. */
function keepProcessorsBusy(ms: number): void {
  // The child reckons the end when it starts, so a slow start of the process does not shorten its
  // load.
  const loop = `for (const end = Date.now() + ${ms}; Date.now() < end; );`;
  // Two loops for each processor, so that the application has to share them.
  for (let i = 0; i < 2 * availableParallelism(); i++) spawn(process.execPath, ['-e', loop]);
}

it('shows 300 plots and 60 times the same sign, on a busy machine too', async () => {
  writeFileSync(path.join(folder, 'check.svg'), check);
  const plots = count(300, (n) => {
    writeFileSync(path.join(folder, `${n}.svg`), plot(n));
    // Every fifth plot, from 0 to 295, is followed by the sign: 60 times the same file, which
    // makes 300 + 60 = 360 pictures.
    return `![${n}](${n}.svg)${n % 5 === 0 ? ' ![yes](check.svg)' : ''}`;
  });
  writeFileSync(path.join(folder, 'plots.md'), plots.join('\n\n'));
  const page = await app.open(path.join(folder, 'plots.md'));
  // After the page is open and before the view is switched, so that the drawings load while the
  // processors are taken.
  keepProcessorsBusy(3000);
  await page.locator('#view-mode-seg [data-mode="markdown"]').click();
  // An image that has not loaded yet, or has failed, has a natural width of 0 and is not counted.
  const drawn = () =>
    page
      .locator('#markdown-view img')
      .evaluateAll((images) => images.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length);
  await expect.poll(drawn, { timeout: 2 * LONGEST_WAIT_MS, interval: 200 }).toBe(360);
});

it('counts what each large one takes, also after others like it', async () => {
  const page = await app.open();
  const bytes = await page.evaluate(async () => {
    // The factor n moves the rectangles: y is 0 throughout for n = 0, but 0, 5, 10 and so on for n
    // = 5. So the twelve drawings are alike in size, yet none repeats another.
    const rectangles = (n: number) =>
      Array.from(
        { length: 8000 },
        (_, i) => `<rect x="${i % 99}" y="${(i * n) % 97}" width="5" height="5"/>`,
      );
    const tried = Array.from({ length: 12 }, (_, n) => {
      const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="99" height="99">${rectangles(n).join('')}</svg>`;
      return window.koviReader.tryDrawing(new TextEncoder().encode(drawing));
    });
    // A drawing without facts counts as 0 bytes, which the lower bound below rejects.
    return (await Promise.all(tried)).map((facts) => facts?.bytes ?? 0);
  });
  // Smallest and largest together bind all twelve to between 15 and 60 MiB, the last ones as well
  // as the first.
  expect(Math.min(...bytes)).toBeGreaterThan(15 * 2 ** 20);
  expect(Math.max(...bytes)).toBeLessThan(60 * 2 ** 20);
});
