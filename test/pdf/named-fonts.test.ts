/** PDF files that only name their fonts, on a system that has none of them and none as wide. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it } from 'vitest';
import { launchWithWindow, removeFolder } from '../launch.ts';
import { makePdf } from './make-pdf.ts';

/** Of the system's fonts, only those that a Chinese desktop can't do without. */
const FEW_FONTS = `<?xml version="1.0"?><!DOCTYPE fontconfig SYSTEM "urn:fontconfig:fonts.dtd"><fontconfig>
<include>/etc/fonts/fonts.conf</include>
<selectfont><rejectfont><glob>*</glob></rejectfont>
<acceptfont><glob>*/DejaVu*</glob><glob>*/Noto*</glob></acceptfont></selectfont></fontconfig>`;

it('shows the characters that the file means, none over another', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-fonts-'));
  const fonts = path.join(folder, 'fonts.conf');
  const pdf = path.join(folder, 'contract.pdf');
  writeFileSync(fonts, FEW_FONTS);
  const amount = { font: 'CourierNewPSMT', text: '1350.00 Mai' };
  const latin = [
    { ...amount, y: 700 },
    { ...amount, y: 600, inGlyphs: true },
    { font: 'TimesNewRomanPSMT', text: 'HHHHH', y: 500 },
    { font: 'Arial-BoldMT', text: 'mmmmm', y: 400 },
  ];
  writeFileSync(pdf, makePdf([{ lines: [], latin }]));
  const [app, page] = await launchWithWindow({ args: [pdf], env: { FONTCONFIG_FILE: fonts } });
  try {
    await page.locator('canvas.pdf-page').waitFor();
    const lines = await page.evaluate(() => {
      const canvas = document.querySelector<HTMLCanvasElement>('canvas.pdf-page')!;
      const scale = canvas.height / 842;
      /** Per column of a line, how much ink it has. */
      return [700, 600, 500, 400].map((y) => {
        const [top, height] = [Math.round((842 - y - 60) * scale), Math.round(80 * scale)];
        const { data, width } = canvas.getContext('2d')!.getImageData(0, top, canvas.width, height);
        const ink = new Array<number>(width).fill(0);
        for (let at = 0; at < data.length; at += 4) if (data[at]! < 128) ink[(at / 4) % width]!++;
        return ink;
      });
    });
    const [written, inGlyphs, ...letters] = lines;
    expect(inGlyphs).toEqual(written);
    const apart = letters.map((ink) => ink.filter((dots, x) => dots > 0 && ink[x - 1] === 0).length);
    expect(apart).toEqual([5, 5]);
  } finally {
    await app.stop();
    await removeFolder(folder);
  }
});
