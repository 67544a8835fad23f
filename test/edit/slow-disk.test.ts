/*
 * Tests what the page does while answers from the app are slow to come. Most tests halt the app's
 * process with SIGSTOP, press keys in the page, which goes on running, and let the process
 * continue with SIGCONT. One holds back a single call instead. Every test starts an app of its
 * own, because halting it holds up whatever its windows ask for. Afterwards the file on the disk
 * shows which edits were saved, and the page whether it has asked, closed or stayed with the right
 * cell.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { startApp } from '../harness.ts';
import { makePdf } from '../pdf/make-pdf.ts';
import { closeWindow, editCell, openIn, type ShellWindow, settled } from '../shell/window.ts';
import { edit, saying } from './window.ts';

it('leaves nothing on the screen of editing that was left before the disk had answered', async () => {
  const app = await startApp();
  const file = path.join(app.userDataDir, 'a.txt');
  writeFileSync(file, 'one\ntwo\n');
  const page = await app.nextPage();
  // A file opened this way gets a window of its own, which is the next page the app hands out.
  await page.evaluate((file) => window.koviReader.window.open({ kind: 'file', path: file }), file);
  const reader = await app.nextPage();
  await settled(reader);
  // What edits is there from now on.
  await reader.keyboard.press('Control+e');
  await reader.locator('#edit-input:focus:read-write').waitFor();
  await reader.keyboard.press('Escape');
  await reader.locator('#edit-view').waitFor({ state: 'hidden' });
  await settled(reader);
  // From here on the file can not be read, so editing is asked for and left before its text can
  // come.
  app.process.kill('SIGSTOP');
  try {
    await reader.keyboard.press('Control+e');
    await reader.keyboard.press('Escape');
    // Time enough for a field that would show up late. `isVisible` does not wait but tells how
    // things are at that moment.
    await reader.waitForTimeout(600);
    expect(await reader.locator('#edit-view').isVisible()).toBe(false);
  } finally {
    // In `finally`, since a halted process would stay halted after a failed check and could not be
    // ended in the usual way.
    app.process.kill('SIGCONT');
  }
});

it('asks again when something was typed while the question before leaving was carried out', async () => {
  const app = await startApp();
  const first = await app.nextPage();
  const write = (name: string, content: string) => {
    const file = path.join(app.userDataDir, name);
    writeFileSync(file, content);
    return file;
  };
  const open = async (file: string) => {
    await first.evaluate((file) => window.koviReader.window.open({ kind: 'file', path: file }), file);
    const page = await app.nextPage();
    await settled(page);
    return page;
  };
  // The first answer begins a save that can not end while the process is halted. What is typed
  // then is not part of it, so the question has to come up again, and the second click answers
  // that one.
  const saveTwice = async (page: Page, typeMore: () => Promise<void>) => {
    const answer = page.locator('#unsaved-save');
    await answer.waitFor();
    app.process.kill('SIGSTOP');
    try {
      await answer.click();
      await typeMore();
    } finally {
      app.process.kill('SIGCONT');
    }
    // Waits until the button can be clicked. If the page left without asking again, this would
    // fail.
    await answer.click();
  };

  // Three ways to leave that all have to ask first: the editing, the file and the window.
  const ways: readonly [string, (page: Page) => unknown][] = [
    ['editing', (page) => page.keyboard.press('Escape')],
    [
      'the file',
      (page) => page.evaluate(() => document.querySelector<HTMLElement>('#btn-close-file')!.click()),
    ],
    ['the window', closeWindow],
  ];
  for (const [what, leave] of ways) {
    const file = write(`${what}.txt`, 'a\n');
    const page = await open(file);
    await edit(page);
    await page.keyboard.type('x');
    await leave(page);
    await saveTwice(page, async () => {
      // On a busy machine the key may overtake the answer.
      await expect.poll(() => saying(page, 'dirty-state')).toBe('保存中…');
      await page.keyboard.type('y');
    });
    // `x` comes from the first save and `y` from the second. `xa` alone would mean that the later
    // key was lost.
    await expect.poll(() => readFileSync(file, 'utf8'), { message: `leaving ${what}` }).toBe('xya\n');
    // A closed page can not be asked for its elements, so this way is checked by the closing
    // itself.
    if (what === 'the window') await expect.poll(() => page.isClosed()).toBe(true);
    else await page.locator('#edit-view').waitFor({ state: 'hidden' });
  }

  const table = write('a.csv', 'id,a\n1,\n2,\n');
  const page = await open(table);
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
  const change = async (line: number, value: string) => {
    await editCell(page.locator(`.line[data-line="${line}"] .cell[data-col="1"]`));
    await page.keyboard.type(value);
    await page.keyboard.press('Enter');
  };
  await change(2, 'x');
  await closeWindow(page);
  // The same for a table: the second cell is filled in while the first is being saved, and both
  // values have to reach the disk.
  await saveTwice(page, () => change(3, 'y'));
  await expect.poll(() => readFileSync(table, 'utf8')).toBe('id,a\n1,x\n2,y\n');
  await expect.poll(() => page.isClosed()).toBe(true);
});

it('saves what was typed during a save with the next one, and closes then without a question', async () => {
  const app = await startApp();
  const first = await app.nextPage();
  const open = async (name: string, content: string) => {
    const file = path.join(app.userDataDir, name);
    writeFileSync(file, content);
    await first.evaluate((file) => window.koviReader.window.open({ kind: 'file', path: file }), file);
    const page = await app.nextPage();
    await settled(page);
    return { file, page };
  };
  /** The disk takes as long as the keys are pressed. */
  const whileSaving = async (page: Page, press: () => Promise<void>) => {
    app.process.kill('SIGSTOP');
    try {
      await page.keyboard.press('Control+s');
      // Typed after the first save was asked for, so a later one has to carry it. The third
      // Control+s and the closing come while nothing has been answered yet.
      await press();
      await page.keyboard.press('Control+s');
      await page.keyboard.press('Control+s');
      await closeWindow(page);
    } finally {
      app.process.kill('SIGCONT');
    }
    // Nobody answers a question here, so the window closes by itself just when nothing is left
    // unsaved.
    await expect.poll(() => page.isClosed()).toBe(true);
  };

  const text = await open('a.txt', 'a\n');
  await edit(text.page);
  await text.page.keyboard.type('x');
  await whileSaving(text.page, () => text.page.keyboard.type('y'));
  expect(readFileSync(text.file, 'utf8')).toBe('xya\n');

  const table = await open('a.csv', 'id,a\n1,\n2,\n');
  await table.page.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
  const change = async (line: number, value: string) => {
    await editCell(table.page.locator(`.line[data-line="${line}"] .cell[data-col="1"]`));
    await table.page.keyboard.type(value);
    await table.page.keyboard.press('Enter');
  };
  await change(2, 'x');
  await whileSaving(table.page, () => change(3, 'y'));
  expect(readFileSync(table.file, 'utf8')).toBe('id,a\n1,x\n2,y\n');
});

/** `whileSlow`: the disk takes as long as the keys are pressed. */
async function startWithTable(content: string) {
  const app = await startApp();
  const page = await app.nextPage();
  const file = path.join(app.userDataDir, 'a.csv');
  writeFileSync(file, content);
  await openIn(page, file);
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
  // Returns when the keys are pressed, not when the save is done. Whoever calls it has to wait for
  // a sign of that, such as the status text.
  async function whileSlow(press: () => Promise<void>): Promise<void> {
    app.process.kill('SIGSTOP');
    await press().finally(() => app.process.kill('SIGCONT'));
  }
  return { page, file, whileSlow };
}

it('saves twice in a row what was taken back between, and lets the next cell be typed to its end', async () => {
  const { page, file, whileSlow } = await startWithTable('id,a\n1,\n2,\n3,\n');
  const type = async (line: number, value: string) => {
    await editCell(page.locator(`.line[data-line="${line}"] .cell[data-col="1"]`));
    await page.keyboard.type(value);
  };
  await type(2, 'x');
  // Not confirmed with Enter: going on to another cell or saving has to take over what was typed.
  await type(3, 'y');
  await whileSlow(async () => {
    for (const key of ['s', 'z', 's']) await page.keyboard.press(`Control+${key}`);
    await type(4, 'cit');
  });
  // The first save changes two lines and the second just one, so these words belong to the second.
  await page.locator('#text-status', { hasText: '已保存 1 行' }).waitFor();
  expect(readFileSync(file, 'utf8')).toBe('id,a\n1,x\n2,\n3,\n');
  // Goes into the cell that has been open all along. `city` comes out whole only if neither save
  // took away its text, its focus or the place of the caret.
  await page.keyboard.type('y');
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('id,a\n1,x\n2,\n3,city\n');
});

it('carries the cell that is being typed in to its place when a save ends the order of the rows', async () => {
  // The second column falls from 1000 to 701, so sorting by it turns the rows around and puts row
  // 299 on top.
  const rows = Array.from({ length: 300 }, (_, n) => `${n},${1000 - n}`);
  const { page, file, whileSlow } = await startWithTable(['id,a', ...rows, ''].join('\n'));
  await page.locator('#table-head .col-sort[data-col="1"]').click();
  const cell = (row: number) => page.locator(`.line[data-line="${row + 2}"] .cell[data-col="1"]`);
  await editCell(cell(299));
  await page.keyboard.type('x');
  await whileSlow(async () => {
    await page.keyboard.press('Control+s');
    await editCell(cell(298));
    await page.keyboard.type('cit');
  });
  // The save puts the rows back in the order of the file, so row 298 moves from near the top to
  // near the end while its cell is still open.
  await page.locator('#text-status', { hasText: '已回到原始行序' }).waitFor();
  await page.keyboard.type('y');
  // The input has to lie over its own cell at the new place. Less than 3 px apart leaves room for
  // borders.
  const [box, place] = [await page.locator('#ce-input').boundingBox(), await cell(298).boundingBox()];
  expect(Math.abs(box!.y - place!.y)).toBeLessThan(3);
  await page.keyboard.press('Control+s');
  // Replaces the last two rows. The empty string at the end of the joined list stands for the
  // final line break.
  rows.splice(298, 2, '298,city', '299,x');
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(['id,a', ...rows, ''].join('\n'));
});

it('stays with the cell that was chosen while a save ended the order of the rows', async () => {
  const { page, file, whileSlow } = await startWithTable('id,a\n1,3\n2,2\n3,1\n');
  await page.locator('#table-head .col-sort[data-col="1"]').click();
  const lines = page.locator('#text-view .line .cell[data-col="0"]');
  await expect.poll(() => lines.allTextContents()).toEqual(['3', '2', '1']);
  await editCell(page.locator('.line[data-line="4"] .cell[data-col="1"]'));
  await page.keyboard.type('x');
  await whileSlow(async () => {
    for (const key of ['Control+s', 'ArrowDown']) await page.keyboard.press(key);
  });
  await page.locator('#text-status', { hasText: '已回到原始行序' }).waitFor();
  // Opens the chosen cell without naming it, so the `y` shows which one the page has stayed with.
  await page.keyboard.press('Enter');
  await page.locator('#ce-input:focus').waitFor();
  for (const key of ['y', 'Control+s']) await page.keyboard.press(key);
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('id,a\n1,3\n2,y\n3,x\n');
});

it('stays with the cell that is chosen just before the rows get their places', async () => {
  const { page, file } = await startWithTable('id,a,b\n1,4,\n2,3,\n3,2,\n4,1,\n');
  await page.locator('#table-head .col-sort[data-col="1"]').click();
  await expect.poll(() => page.locator('#text-view .line').first().textContent()).toContain('4');
  await editCell(page.locator('.line[data-line="5"] .cell[data-col="2"]'));
  await page.keyboard.type('x');
  // Holds back the last question before the rows get their places. Whether the old ones still have their texts by then is luck.
  const isAsked = page.evaluate(
    () =>
      new Promise<void>((told) => {
        const { bigfile } = window.koviReader;
        // The real function has to be taken out before it is replaced, otherwise `hold` would call
        // itself.
        const { lineCount } = bigfile;
        const hold: typeof lineCount = async (...args) => {
          told();
          // One event lets the held question pass, and it then gets its real answer with the same
          // arguments.
          await new Promise((letPass) => addEventListener('let-pass', letPass, { once: true }));
          return lineCount(...args);
        };
        Object.assign(bigfile, { lineCount: hold });
      }),
  );
  await page.keyboard.press('Control+s');
  await isAsked;
  // The rows are still sorted, so this goes from row 4 to row 3. The choice has to outlast the new
  // order, and the file shows it: `y` in row 3, `x` in row 4.
  await page.keyboard.press('ArrowDown');
  await page.evaluate(() => dispatchEvent(new Event('let-pass')));
  await page.locator('#text-status', { hasText: '已回到原始行序' }).waitFor();
  await page.keyboard.press('F2');
  await page.locator('#ce-input:focus').waitFor();
  for (const key of ['y', 'Control+s']) await page.keyboard.press(key);
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('id,a,b\n1,4,\n2,3,\n3,2,y\n4,1,x\n');
});

it('says which file is on its way also where menus, tools and a search leave no room for it', async () => {
  const app = await startApp();
  const page = await app.nextPage();
  const write = (name: string, content: string | Uint8Array) => {
    const file = path.join(app.userDataDir, name);
    writeFileSync(file, content);
    return file;
  };
  const openByPath = (file: string) =>
    page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), file);
  const next = write('next.txt', 'next\n');
  // A narrow window, so that the title has to compete with the tools for room.
  await page.setViewportSize({ width: 560, height: 500 });
  const title = page.locator('#tb-title', { hasText: '正在打开「next.txt」…' });
  const tools = page.locator('#tb-tools');
  for (const file of [write('a.txt', 'a\n'), write('a.pdf', makePdf([{ lines: ['a'] }]))]) {
    await openByPath(file);
    await page.keyboard.press('Control+f');
    await page.mouse.move(300, 10);
    await tools.waitFor();
    app.process.kill('SIGSTOP');
    // Begun while the process is halted, so it can not end yet and the title stays to be measured.
    // It is awaited after the process goes on.
    const opened = openByPath(next);
    try {
      await title.waitFor();
      const [said, beside] = [(await title.boundingBox())!, (await tools.boundingBox())!];
      expect(said.x > 0 && said.x + said.width < 560).toBe(true);
      // Either below the tools, with one pixel for rounding, or wholly to the left of them. In
      // both cases the two do not overlap.
      expect(said.y + 1 >= beside.y + beside.height || said.x + said.width <= beside.x).toBe(true);
    } finally {
      app.process.kill('SIGCONT');
    }
    await opened;
  }
});
