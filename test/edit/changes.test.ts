import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { shareApp } from '../harness.ts';
import { comesTo, openIn, type ShellWindow, settled } from '../shell/window.ts';
import { edit, numbered, save, saying, showsLine, temporaryFiles } from './window.ts';

const app = shareApp();
const write = temporaryFiles();

/** The next change that another program has made of the open file. */
const toldOfChange = (page: Page) =>
  page.evaluate(() => new Promise((told) => window.koviReader.on('file:changed', told)));

describe('work that is not saved', () => {
  const answer = (page: Page, button: string) => page.locator(`#unsaved-${button}`).click();

  it('is lost only when a person says so', async () => {
    const file = write('a\nb\n');
    const page = await app.open(file);
    await edit(page);
    await page.keyboard.type('x');
    await page.keyboard.press('Escape');
    expect(await page.locator('#unsaved-reasons').textContent()).toBe('编辑模式有未保存的改动');
    await answer(page, 'cancel');
    await page.keyboard.press('Escape');
    await page.locator('#unsaved-cancel:focus').waitFor();
    await page.keyboard.press('Escape');
    await page.locator('#unsaved-dialog').waitFor({ state: 'hidden' });
    expect(await saying(page, 'dirty-state')).toBe('未保存');
    expect(await page.locator('#edit-input').inputValue()).toBe('xa\nb');
    expect(readFileSync(file, 'utf8')).toBe('a\nb\n');
    await page.keyboard.press('Escape');
    await answer(page, 'discard');
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    expect(readFileSync(file, 'utf8')).toBe('a\nb\n');

    await edit(page, 1);
    await page.keyboard.type('y');
    // Another file takes its place once it is saved.
    const other = write('other\n');
    const opened = page.evaluate((path) => (window as unknown as ShellWindow).__openByPath(path), other);
    await answer(page, 'save');
    await opened;
    expect(readFileSync(file, 'utf8')).toBe('a\nyb\n');
    await comesTo(page, 'other');
    expect(await page.locator('#edit-view').isVisible()).toBe(false);
  });

  it('is kept when another program has changed the file', async () => {
    const file = write(`${numbered(300).join('\n')}\n`);
    const page = await app.open(file);
    await edit(page, 200);
    await page.keyboard.type('mine ');
    const theirs = `${numbered(300).with(10, 'theirs').join('\n')}\n`;
    writeFileSync(file, theirs);
    await page.locator('#file-changed-bar.on').waitFor();
    expect(await saying(page, 'dirty-state')).toBe('磁盘已被其他窗口更新 · 未保存');
    await page.keyboard.press('Control+s');
    await page.locator('.page-dialog').getByText('取消', { exact: true }).click();
    expect(readFileSync(file, 'utf8')).toBe(theirs);
    expect(await page.locator('#edit-input').inputValue()).toContain('mine line 200');
    // Who wants it saved before the file is closed keeps it when that is refused.
    await page.evaluate(() => document.querySelector<HTMLElement>('#btn-close-file')!.click());
    await answer(page, 'save');
    await page.locator('.page-dialog').getByText('取消', { exact: true }).click();
    await page.locator('.page-dialog').waitFor({ state: 'detached' });
    expect(await page.locator('#edit-input').inputValue()).toContain('mine line 200');
    await page.keyboard.press('Control+s');
    await page.locator('.page-dialog .primary').click();
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    await showsLine(page, 'line 200');
  });

  it('is not begun on lines that another program has replaced, and the window goes on saying so', async () => {
    const file = write('old\n');
    const page = await app.open(file);
    await settled(page);
    writeFileSync(file, 'theirs\nand more\n');
    const told = page.locator('#file-changed-bar.on');
    await told.waitFor();
    await page.keyboard.press('Control+e');
    await page.locator('.page-dialog').getByText('已被其他程序修改').waitFor();
    await page.keyboard.press('Escape');
    await told.waitFor();
  });

  it('can be taken along as a whole when it is refused, also what is out of sight', async () => {
    const lines = numbered(20_000);
    const file = write(lines.join('\n'));
    const page = await app.open(file);
    await edit(page, 10);
    await page.keyboard.type('one ');
    await page.keyboard.press('Control+End');
    await page.locator('.page-dialog .primary').click();
    await expect.poll(() => saying(page, 'cursor')).toContain('第 20000 行');
    await page.keyboard.type(' two');
    writeFileSync(file, lines.with(9000, 'theirs').join('\n'));
    await page.keyboard.press('Control+s');
    await page.getByText('复制改动的 2 行').waitFor();
    // Whoever types on at this moment gives nothing up.
    await page.keyboard.press('Enter');
    await page.getByText('已复制 2 行').waitFor();
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('one line 10\nline 19999 two');
    await page.keyboard.press('Escape');
    expect(await page.locator('#edit-input').inputValue()).toContain('line 19999 two');
  });

  it('is saved once the file has its old bytes again, and nothing says any more that it would be refused', async () => {
    const old = 'a\nb\n';
    const file = write(old);
    const page = await app.open(file);
    await edit(page);
    await page.keyboard.type('mine ');
    writeFileSync(file, 'theirs\n');
    await page.locator('#file-changed-bar.on').waitFor();
    writeFileSync(file, old);
    await save(page);
    expect(readFileSync(file, 'utf8')).toBe('mine a\nb\n');
    expect(await page.locator('#file-changed-bar.on').count()).toBe(0);
  });

  it('makes a file again that was deleted, also when nothing was typed since the last save', async () => {
    const file = write('a\nb');
    const page = await app.open(file);
    await edit(page);
    await page.keyboard.press('Control+s');
    expect(await saying(page, 'dirty-state')).toBe('未修改');
    for (const typed of ['', 'x', '']) {
      await page.keyboard.type(typed);
      rmSync(file);
      await page.keyboard.press('Control+s');
      await expect.poll(() => existsSync(file), { message: 'a file after Ctrl+S' }).toBe(true);
      await expect.poll(() => saying(page, 'dirty-state')).toBe('已保存');
    }
    expect(readFileSync(file, 'utf8')).toBe('xa\nb');

    // Once the window knows of it, it says so, and asks before the text is left.
    rmSync(file);
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存');
    await page.keyboard.press('Escape');
    await answer(page, 'save');
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    expect(readFileSync(file, 'utf8')).toBe('xa\nb');

    // Who gives the text up reads it on, and still sees that it stands nowhere else.
    await edit(page);
    rmSync(file);
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存');
    await page.keyboard.press('Escape');
    await answer(page, 'discard');
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    await page.locator('#file-changed-bar.on').getByText('文件已不在原位置').waitFor();
  });

  it('is saved together with what another program has appended', async () => {
    const file = write('a\nb\n', '.log');
    const [page, reader] = [await app.open(file), await app.open()];
    await openIn(reader, file);
    await edit(page, 1);
    await page.keyboard.type('mine ');
    appendFileSync(file, 'c\n');
    // It has noticed that, too.
    await reader.locator('#file-changed-refresh').click();
    await expect.poll(() => reader.locator('#text-pos').textContent()).toMatch(/ 3 行$/);
    await page.waitForTimeout(100);
    expect(await page.locator('#file-changed-bar.on').count()).toBe(0);
    appendFileSync(file, 'd\n');
    await save(page);
    expect(readFileSync(file, 'utf8')).toBe('a\nmine b\nc\nd\n');
    await page.keyboard.type('again ');
    await page.keyboard.press('Control+s');
    await expect.poll(() => readFileSync(file, 'utf8')).toBe('a\nmine again b\nc\nd\n');
  });
});

describe('a window that reads the file', () => {
  it('stays with its text while another one saves', async () => {
    const file = write(`${numbered(5000).join('\n')}\n`);
    const [reader, writer] = [await app.open(file), await app.open()];
    await openIn(writer, file);
    await settled(reader);
    await reader.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(3000));
    await comesTo(reader, 'line 3000');
    await edit(writer, 100);
    await writer.keyboard.type('new\nlines\n');
    await save(writer);
    await expect
      .poll(() => reader.locator('#file-changed-text').textContent())
      .toBe('文件已在外部修改 · 文件已在另一个窗口保存（阅读位置已按行平移）');
    await comesTo(reader, '3003line 3000');

    await reader.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(4002));
    await comesTo(reader, '4003line 4000');
    await reader.locator('#file-changed-refresh').click();
    await reader.locator('#file-changed-bar').waitFor({ state: 'hidden' });
    await comesTo(reader, '4003line 4000');

    await reader.locator('[data-change-mode="auto"]').click();
    await writer.keyboard.type('more\n');
    await save(writer);
    await comesTo(reader, '4004line 4000');
    expect(await reader.locator('#file-changed-bar').isVisible()).toBe(false);
  });

  it('follows the end of a log also where another one does, to the last letter, and what passes a filter', async () => {
    const file = write(`${numbered(500).join('\n')}\n`, '.log');
    const filtered = await app.open();
    const windows = [await app.open(file), filtered];
    await openIn(filtered, file);
    for (const page of windows) {
      await settled(page);
      await page.locator('[data-change-mode="tail"]').click();
    }
    await filtered.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('line 49'));
    const ends = (text: string) =>
      Promise.all(windows.map((page) => page.getByText(text, { exact: true }).waitFor()));
    for (const [added, last] of [
      ['line 49 is', 'line 49 is'],
      [' long', 'line 49 is long'],
      ['\nother\nline 49 again\n', 'line 49 again'],
    ] as const) {
      appendFileSync(file, added);
      await ends(last);
    }
    expect(await filtered.getByText('other').count()).toBe(0);
  });

  it('lets a person read elsewhere while a log that is followed grows', async () => {
    const file = write('line 1\n', '.log');
    const page = await app.open(file);
    await settled(page);
    await page.evaluate(() => (window as unknown as ShellWindow).__setOption('wrap', 'on'));
    await page.locator('[data-change-mode="tail"]').click();
    const status = () => page.textContent('#text-status');
    const resting = '已暂停跟随，回到末尾后继续';
    let lines = 1;
    const grow = async (last: string) => {
      appendFileSync(file, `${numbered(150).join('\n')}\n${last}\n`);
      lines += 151;
      await expect.poll(() => page.textContent('#text-pos')).toContain(`/ ${lines} 行`);
    };
    // Growth takes the end out of sight and lays the text out anew, which is no move of a person.
    await grow('the first end');
    await showsLine(page, 'the first end');
    expect(await status()).not.toBe(resting);

    await page.locator('#text-view').focus();
    await page.keyboard.press('Home');
    await expect.poll(status).toBe(resting);
    await grow('the second end');
    await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
    await expect.poll(status).toBe(resting);
    await grow('the third end');
    expect(await settled(page)).toContain('line 1');

    await page.keyboard.press('End');
    await expect.poll(status).not.toBe(resting);
    await grow('the fourth end');
    await showsLine(page, 'the fourth end');
    await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
    await grow('the fifth end');
    await showsLine(page, 'the fifth end');
    expect(await status()).not.toBe(resting);
  });

  it.each([
    ['', 490],
    ['last ', 497],
  ])('leaves the %slines of a log that is followed under the pointer that marks them', async (_, from) => {
    const file = write(`${numbered(500).join('\n')}\n`, '.log');
    const page = await app.open(file);
    await settled(page);
    await page.locator('[data-change-mode="tail"]').click();
    await showsLine(page, 'line 499');
    const boxOf = async (text: string) => (await page.getByText(text, { exact: true }).boundingBox())!;
    const [first, last] = [await boxOf(`line ${from}`), await boxOf(`line ${from + 2}`)];
    await page.mouse.move(first.x + 1, first.y + 5);
    await page.mouse.down();
    await page.mouse.move(last.x + 20, last.y + 10);
    const isTold = toldOfChange(page);
    appendFileSync(file, `${numbered(20).join('\n')}\n`);
    await isTold;
    // Longer than it takes to look for what was appended.
    await page.waitForTimeout(1200);
    appendFileSync(file, 'the end\n');
    // Let go beside the window.
    await page.mouse.move(5000, last.y + 5);
    await page.mouse.up();
    await showsLine(page, 'the end');
    await page.keyboard.press('Control+c');
    const copied = () => page.evaluate(() => navigator.clipboard.readText());
    await expect.poll(copied).toBe(`line ${from}\nline ${from + 1}\nline ${from + 2}`);
  });

  it('marks no line that comes to a text while it is marked to its end, and shows it then', async () => {
    const file = write(`${numbered(9).join('\n')}\n`, '.log');
    const page = await app.open(file);
    await settled(page);
    await page.locator('[data-change-mode="auto"]').click();
    const { x, y } = (await page.getByText('line 7', { exact: true }).boundingBox())!;
    await page.mouse.move(x + 1, y + 5);
    await page.mouse.down();
    await page.mouse.move(x + 20, y + 200);
    const isTold = toldOfChange(page);
    appendFileSync(file, 'the end\n');
    await isTold;
    await page.waitForTimeout(300);
    await page.mouse.up();
    await showsLine(page, 'the end');
    expect(await page.textContent('#text-pos')).toContain('/ 10 行');
    await page.keyboard.press('Control+c');
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('line 7\nline 8');
  });

  it('shows what is appended to a rendered document that refreshes itself', async () => {
    const file = write('# Title\n', '.md');
    const page = await app.open(file);
    await settled(page);
    await page.keyboard.press('Control+m');
    await page.locator('#markdown-view h1').waitFor();
    await page.locator('[data-change-mode="auto"]').click();
    appendFileSync(file, '\n## Appended\n');
    await page.locator('#markdown-view h2').waitFor();
  });

  it('follows the end of a log as long as it wants to', async () => {
    const file = write(`${numbered(500).join('\n')}\n`, '.log');
    const page = await app.open(file);
    await settled(page);
    await page.locator('[data-change-mode="tail"]').click();
    appendFileSync(file, `${numbered(200).join('\n')}\nthe end\n`);
    await expect.poll(() => page.locator('#text-view').textContent()).toContain('the end');
    // Waved aside once, the changes that it follows anyway are no news any more.
    await page.locator('#file-changed-dismiss').click();
    const isTold = toldOfChange(page);
    appendFileSync(file, 'later\n');
    await expect.poll(() => page.locator('#text-status').textContent()).toMatch(/ 702 行$/);
    await isTold;
    expect(await page.locator('#file-changed-bar.on').count()).toBe(0);
    writeFileSync(file, 'new\n');
    await expect.poll(() => page.locator('#text-status').textContent()).toBe('文件被截断或轮转，请重新打开');
    expect(await page.locator('#change-mode-seg .on').textContent()).toBe('提示');
  });
});
