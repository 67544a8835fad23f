/*
 * Edits texts in a running page by keys, wheel and buttons, and compares what the field shows,
 * what the page says about it and what ends up on the disk. The tests share one app, but every
 * test writes files of its own. The usual way is to open a file, enter editing, type, save and
 * read the file back. The field may hold just a part of a long file, so several tests move that
 * part about and check that edits outside it survive. Calls and arrays count lines from 0, the
 * cursor display from 1. What comes later than a key is polled for.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { encode } from '../../src/bigfile/decoder.ts';
import { shareApp } from '../harness.ts';
import { closeWindow, comesTo, openIn, type ShellWindow, settled } from '../shell/window.ts';
import { edit, editMode, goTo, numbered, save, saying, showsLine, temporaryFiles } from './window.ts';

const app = shareApp();
const write = temporaryFiles();

/** The first line that shows in the field, by what stands there. */
const topOfField = (page: Page) =>
  page.evaluate(() => {
    const field = document.querySelector<HTMLTextAreaElement>('#edit-input')!;
    // Height divided by row height gives the row: scrolled by 240 px at 24 px a row, it is row 10.
    // This holds as long as no line above is wrapped, for a wrapped one takes several rows but is
    // one entry of the split text. The row counts from the beginning of the field, not of the
    // file.
    const row = Math.round(field.scrollTop / Number.parseFloat(getComputedStyle(field).lineHeight));
    return field.value.split('\n')[row];
  });

async function giveUpTyping(page: Page): Promise<void> {
  await page.keyboard.insertText('new\n'.repeat(400));
  await page.keyboard.press('Escape');
  await page.locator('#unsaved-discard').click();
  // Without this wait the next step could still meet the field instead of the page.
  await page.locator('#edit-view').waitFor({ state: 'hidden' });
}

describe('a text that is edited', () => {
  it('stays on the screen as it was, and on the disk but for the edits', async () => {
    const lines = Array.from({ length: 40_000 }, (_, i) => `第 ${i} 行：春眠不觉晓`);
    // GBK, CRLF and a last line without a break: three things that a careless save would change,
    // so the bytes are compared as a whole further down.
    const novel = write(encode(lines.join('\r\n'), 'gbk').bytes);
    const page = await app.open(novel);
    await settled(page);
    await page.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(35_000));
    await comesTo(page, '第 35000 行');

    await page.keyboard.press('Control+e');
    // The selector matches once the field has the focus and is no longer read-only. Keys pressed
    // before that could be lost.
    await page.locator('#edit-input:focus:read-write').waitFor();
    expect(await topOfField(page)).toBe(lines[35_000]);
    expect(await saying(page, 'cursor')).toBe('第 35001 行 第 1 列');
    expect(await saying(page, 'meta')).toBe('GBK · 末尾无换行');

    await page.keyboard.press('Control+g');
    // The dialog counts from 1, so 20002 is `lines[20_001]`.
    await page.locator('.page-dialog input').fill('20002');
    await page.keyboard.press('Enter');
    await expect.poll(() => saying(page, 'cursor')).toBe('第 20002 行 第 1 列');
    // Two line breaks and the beginning of a third line go in before the old text, so one line
    // becomes three and what follows moves down by two.
    await page.keyboard.type('新的一行\n又一行\n改：');
    await save(page);
    const expected = lines.toSpliced(20_001, 1, '新的一行', '又一行', `改：${lines[20_001]}`);
    expect(readFileSync(novel).equals(encode(expected.join('\r\n'), 'gbk').bytes)).toBe(true);
    const kept = await page.evaluate((file) => window.koviReader.project.loadPosition(file), novel);
    expect(kept).toMatchObject({ line: 35_002 });

    // What was saved can still be undone.
    await page.keyboard.press('Control+z');
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存');
    // Redoing leads back to the very state that was saved, so it counts as saved again, without
    // another save.
    await page.keyboard.press('Control+Shift+z');
    await expect.poll(() => saying(page, 'dirty-state')).toBe('已保存');
    await page.keyboard.press('Escape');
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    // After leaving, the page shows the place of the last edit rather than the one where editing
    // began.
    await showsLine(page, `改：${lines[20_001]}`);
  });

  it('leaves the caret behind a character that can not be saved, and leads to one that is out of sight', async () => {
    const lines = Array.from({ length: 20_000 }, (_, i) => `第 ${i} 行：春眠不觉晓`);
    const page = await app.open(write(encode(lines.join('\n'), 'gbk').bytes));
    await edit(page, 40);
    // Needs exactly one such character in the text, as the dialog tells the number. Enter closes
    // the dialog, and the focus has to be back in the field before the next key is pressed.
    const saveInVain = async () => {
      await page.keyboard.press('Control+s');
      await page.locator('.page-dialog', { hasText: '有 1 个字符无法用当前编码保存：𠮷' }).waitFor();
      await page.keyboard.press('Enter');
      await page.locator('#edit-input:focus').waitFor();
    };
    // GBK has the first character but not the second, so the save fails because of the second
    // alone.
    await page.keyboard.insertText('字𠮷');
    await saveInVain();
    await page.keyboard.press('Backspace');
    // One Backspace takes away the whole character, which proves that the caret stood right behind
    // it. Column 2 is behind the one that is left.
    await expect.poll(() => saying(page, 'cursor')).toBe('第 41 行 第 2 列');
    await page.keyboard.insertText('𠮷');
    for (const far of [200, 15_000]) {
      await (await editMode(page)).evaluate((mode, line) => mode.fold(line), far);
      await saveInVain();
      // The character is a surrogate pair and counts as two columns: 1, plus 1 for the first
      // character, plus 2 for this one, is 4.
      await expect.poll(() => saying(page, 'cursor')).toBe('第 41 行 第 4 列');
    }
    // Works without going anywhere first, because the failed save has put the caret behind the
    // character. With it gone the text can be saved.
    await page.keyboard.press('Backspace');
    await save(page);
    await page.keyboard.press('Escape');
  });

  it('keeps what is seen in its place while the rest of the file comes and goes', async () => {
    // About 400 characters a line make some 12 MB. The number in each line tells which line of the
    // file is on top.
    const lines = Array.from({ length: 30_000 }, (_, i) => `{"id": ${i}, "text": "${'x'.repeat(380)}"}`);
    const file = write(`${lines.join('\n')}\n`, '.jsonl');
    const page = await app.open(file);
    await edit(page, 15_000);
    await page.keyboard.type('first ');
    // The wheel turns what is under the mouse, so the mouse has to be over the field.
    await page.mouse.move(600, 400);
    let seen = 15_000;
    while (seen > 14_000) {
      await page.mouse.wheel(0, -400);
      // Gives the page time to scroll and to exchange lines before the top is read again.
      await page.waitForTimeout(30);
      // If no row is found this becomes NaN, which fails both comparisons below instead of ending
      // the loop unnoticed.
      const now = Number(/\d+/.exec((await topOfField(page)) ?? '')?.[0]);
      // Never back, and never further than the wheel has turned.
      expect(now).toBeLessThanOrEqual(seen);
      // 400 px would be 80 lines at 5 px each. Real lines are higher, so there is room for some
      // inaccuracy but not for a jump.
      expect(now).toBeGreaterThan(seen - 80);
      seen = now;
    }
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存（含 1 处折叠改动）');
    // A few lines below the top. As `seen` is at most 14,000 here, this is surely another line
    // than 15,000, and the two edits can be told apart.
    const line = seen + 3;
    await goTo(page, line);
    await page.keyboard.type('second ');
    // Back to where it began, and on from what stands there.
    await (await editMode(page)).evaluate((mode) => mode.fold(15_000));
    await goTo(page, 15_000);
    await page.keyboard.type('third ');
    await save(page);
    // The caret goes to the beginning of the line, so what is typed last stands first: `third
    // first `. Both `with` calls read the untouched `lines`, and each replaces one line of the
    // copy.
    const expected = lines.with(line, `second ${lines[line]}`).with(15_000, `third first ${lines[15_000]}`);
    expect(readFileSync(file, 'utf8')).toBe(`${expected.join('\n')}\n`);
  });

  it('stays where a person has jumped to when lines for the old place come late', async () => {
    // What stands above the short lines is read in several attempts, what is jumped to in one.
    const heavy = Array<string>(600).fill('x'.repeat(20_000));
    const page = await app.open(write([...heavy, ...numbered(8000)].join('\n')));
    const jumpWhileReading = async () => {
      await page.keyboard.press('Escape');
      await edit(page, 1600);
      return (await editMode(page)).evaluate(async (mode) => {
        // Scrolls to the top until the field begins to read what stands above. The timer lets the
        // scroll event be handled between two tries, and 200 turns bound the loop if reading never
        // begins.
        for (let turns = 0; turns < 200 && !mode.state.edgeLoading; turns++) {
          document.querySelector('#edit-input')!.scrollTo(0, 0);
          await new Promise((resolve) => setTimeout(resolve));
        }
        await mode.fold(7000);
        // True means that lines for the old place were still on their way after the jump had
        // ended, which is the case to be tested. False makes the poll try again.
        return mode.state.edgeLoading;
      });
    };
    // On a busy machine the jump may come last.
    await expect.poll(jumpWhileReading).toBe(true);
    // The late lines have to have come before the field is looked at, otherwise the check would
    // pass without testing anything.
    await expect
      .poll(async () => (await editMode(page)).evaluate((mode) => mode.state.edgeLoading))
      .toBe(false);
    expect((await page.locator('#edit-input').inputValue()).includes('line 6400\n')).toBe(true);
    await page.keyboard.press('Escape');
  });

  const words = ['春眠不觉晓，处处闻啼鸟。(a b) ', '“It’s late,” he said. '];
  it.each(words)('breaks its lines where the page does: %s', async (words) => {
    // The words are repeated 1, 3, 5 and so on up to 13 times, then from 1 again, so the lines
    // differ in how many rows they need.
    const lines = Array.from({ length: 60 }, (_, i) => `　　${words.repeat(1 + 2 * (i % 7))}`);
    const page = await app.open(write(lines.join('\n')));
    await settled(page);
    // `void` drops what the call returns, so that `evaluate` does not have to wait for it or hand
    // it over.
    await page.evaluate(() => void (window as unknown as ShellWindow).__switchPreset('read'));
    await settled(page);
    const rows = await page.evaluate(() =>
      [...document.querySelectorAll('#text-view .line-body')].slice(0, 12).map((body) => {
        // The height of a line's body in row heights is the number of rows it is broken into.
        const { height } = body.getBoundingClientRect();
        return Math.round(height / Number.parseFloat(getComputedStyle(body).lineHeight));
      }),
    );
    await edit(page);
    const inField = await page.evaluate(
      (lines) => {
        const ruler = document.querySelector<HTMLTextAreaElement>('.edit-ruler')!;
        return lines.map((line) => {
          // A textarea's `scrollHeight` covers its whole content, even what does not fit, so it
          // gives the rows of one line at a time, to be compared with those of the page.
          ruler.value = line;
          return Math.round(ruler.scrollHeight / Number.parseFloat(getComputedStyle(ruler).lineHeight));
        });
      },
      lines.slice(0, 12),
    );
    expect(inField).toEqual(rows);
  });

  it('stays under the eyes in another size and in a window of another width', async () => {
    const page = await app.open(
      write(
        numbered(900)
          .map((name) => `${name} ${'春眠不觉晓，处处闻啼鸟。'.repeat(20)}`)
          .join('\n'),
      ),
    );
    await settled(page);
    await page.locator('#view-mode-seg [data-mode="read"]').click();
    await edit(page, 600);
    const shown = () =>
      page.evaluate(() => {
        const field = document.querySelector<HTMLTextAreaElement>('#edit-input')!;
        const { left, top, height } = field.getBoundingClientRect();
        // One pixel inside the text, so that a point at any height falls on the beginning of a
        // row.
        const x = left + Number.parseFloat(getComputedStyle(field).paddingLeft) + 1;
        const placeAt = (y: number) => document.caretPositionFromPoint(x, y)!.offset;
        // Five pixels inside the upper and lower edge: the places in the text where the first and
        // the last visible row begin.
        const [first, last] = [placeAt(top + 5), placeAt(top + height - 5)];
        const caret = field.selectionEnd;
        return {
          paragraph: field.value.slice(0, first).split('\n').length,
          hasCaret: first <= caret && caret <= last,
        };
      });
    const before = await shown();
    expect(before.hasCaret).toBe(true);
    // One size up, back again, and one down. The same paragraph has to be on top in each of them.
    for (const key of ['Control+=', 'Control+-', 'Control+-']) {
      await page.keyboard.press(key);
      await page.waitForTimeout(100);
      expect(await shown(), key).toEqual(before);
    }
    // Back to the size of the beginning, so that from here on just the width changes.
    await page.keyboard.press('Control+=');
    for (const width of [700, 1280]) {
      await page.setViewportSize({ width, height: 800 });
      await page.waitForTimeout(100);
      expect((await shown()).hasCaret, `${width} px`).toBe(true);
    }
    // No more than a lower bound: in a narrow window the lines take more rows, and keeping the
    // caret in sight may push the top on, but not back.
    expect((await shown()).paragraph).toBeGreaterThanOrEqual(before.paragraph);
  });

  it('is left by the keys for its beginning and its end only there, however little of it is in the field', async () => {
    const lines = numbered(30_000);
    const file = write(lines.join('\n'));
    const page = await app.open(file);
    await edit(page, 15_000);
    // The selection can not reach past what the field holds, and the page says so instead of going
    // to the end of the file.
    await page.keyboard.press('Control+Shift+End');
    await expect.poll(() => saying(page, 'saving')).toBe('只选到已载入的部分');
    expect(await saying(page, 'selection')).toContain('选');
    await page.keyboard.press('Control+End');
    await expect.poll(() => saying(page, 'cursor')).toBe('第 30000 行 第 11 列');
    await page.keyboard.type(' last');
    await save(page);
    await page.keyboard.press('Control+Home');
    await expect.poll(() => saying(page, 'cursor')).toBe('第 1 行 第 1 列');
    await page.keyboard.type('first ');
    await save(page);
    // `with(-1)` replaces the last line. Both edits have to be there, though the field was at the
    // other end of the file for the second.
    const expected = lines.with(0, 'first line 0').with(-1, 'line 29999 last');
    expect(readFileSync(file, 'utf8')).toBe(expected.join('\n'));
  });

  it('goes on while it is saved, and saves no half of what is being composed', async () => {
    // Long enough for some keys.
    const file = write(`line\n${'x\n'.repeat(20_000_000)}`);
    const page = await app.open(file);
    await edit(page);
    // The first line is all that changes, and its longest form, `abcd你line`, is 11 bytes in UTF-8,
    // so 20 are enough.
    const beginning = () => readFileSync(file).subarray(0, 20).toString().split('\n')[0];
    await page.keyboard.type('a');
    await page.keyboard.press('Control+s');
    await page.keyboard.type('bcd');
    // The save writes the text as it was when it began. What was typed after that is missing on
    // the disk and leaves the text unsaved.
    await expect.poll(beginning).toBe('aline');
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存');

    const keys = await page.context().newCDPSession(page);
    // Begins a composition as an input method does: `ni` stands in the field but is not settled
    // yet.
    await keys.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
    await page.evaluate(() => (window as unknown as ShellWindow).__editMode.save());
    // `bcd` from before is saved now, `ni` is not. No poll is needed, because `evaluate` waits for
    // what `save` returns.
    expect(beginning()).toBe('abcdline');
    // Settles the composition: the character takes the place of `ni`, and the next save includes
    // it.
    await keys.send('Input.insertText', { text: '你' });
    await save(page);
    expect(beginning()).toBe('abcd你line');
  });

  it('is left during a save once that is done, and takes no key meanwhile', async () => {
    const file = write(`line\n${'x\n'.repeat(20_000_000)}`);
    const page = await app.open(file);
    const beginning = () => readFileSync(file).subarray(0, 6).toString();
    const leaves: readonly (() => Promise<void>)[] = [
      () => page.keyboard.press('Escape'),
      () => page.locator('#edit-exit').click(),
    ];
    for (const [n, leave] of leaves.entries()) {
      await edit(page);
      await page.keyboard.type('a');
      await page.keyboard.press('Control+s');
      await leave();
      // Pressed while the save may still be going on. If the field took it, a space would follow
      // the `a` on the disk.
      await page.keyboard.press('Space');
      await page.locator('#edit-view').waitFor({ state: 'hidden' });
      // Both rounds edit the same file, so the second finds the `a` of the first: `aline` and then
      // `aaline`. Cutting to six characters matches what `beginning` reads.
      expect(beginning()).toBe(`${'a'.repeat(n + 1)}line\n`.slice(0, 6));
    }

    await edit(page);
    await page.keyboard.type('b');
    // In one turn: the save may be done a moment later.
    await page.evaluate(() => {
      const cancel = document.getElementById('edit-cancel')!;
      // Acts as soon as the button for cancelling shows: first it asks to leave, then it cancels
      // the save. Disconnecting before that keeps it from acting twice. It has to be in place
      // before the save begins.
      new MutationObserver((_, observer) => {
        if (cancel.hidden) return;
        observer.disconnect();
        const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true });
        document.getElementById('edit-input')!.dispatchEvent(press);
        cancel.click();
      }).observe(cancel, { attributes: true });
    });
    await page.keyboard.press('Control+s');
    // A cancelled save leaves the text unsaved, and the wish to leave is dropped with it: the next
    // key still reaches the field.
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存');
    await page.keyboard.type('c');
    expect(await page.locator('#edit-input').inputValue()).toMatch(/^bcaaline/);
  });

  it('goes on saying that something is unsaved, whatever else there is to say', async () => {
    const page = await app.open(write('line'));
    await edit(page);
    await page.keyboard.type('a');
    await page.evaluate(() => (window as unknown as ShellWindow).__setOption('measure', 'comfortable'));
    // The notice about the width has a place of its own and does not push out what is said about
    // unsaved changes.
    expect(await saying(page, 'saving')).toMatch(/^行宽：限宽/);
    expect(await saying(page, 'dirty-state')).toBe('未保存');
    await page.keyboard.press('Control+f');
    // The refusal takes that place for a moment, so it is read at once. After it the old words
    // have to come back.
    expect(await saying(page, 'dirty-state')).toMatch(/^请先退出编辑/);
    await expect.poll(() => saying(page, 'dirty-state')).toBe('未保存');
  });

  it('is read or converted in no other encoding, wherever that is asked for', async () => {
    const page = await app.open(write('line'));
    await edit(page);
    await page.keyboard.type('a');
    await page.keyboard.press('Control+,');
    // A click by script works even where the button could not be reached by the mouse.
    await page.evaluate(() => document.querySelector<HTMLElement>('#fe-open-encoding')!.click());
    expect(await saying(page, 'dirty-state')).toMatch(/^请先退出编辑/);
    expect(await page.locator('#enc-popover').count()).toBe(0);
  });

  it('answers the keys of the page, and gives it back where it was', async () => {
    const page = await app.open(write(numbered(300).join('\n')));
    await settled(page);
    await page.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(100));
    await comesTo(page, 'line 100');
    const row = page.locator('#text-view .line[data-line="111"]');
    const before = await row.boundingBox();
    await row.locator('.line-body').click();
    await page.keyboard.press('F2');
    await page.locator('#edit-input:focus:read-write').waitFor();
    await page.keyboard.press('Control+f');
    expect(await saying(page, 'dirty-state')).toBe('请先退出编辑（Esc）再执行该操作');
    await page.keyboard.press('Escape');
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    // With 0 digits the two may differ by less than half a pixel, so the page must not have moved
    // by even one.
    expect((await row.boundingBox())!.y).toBeCloseTo(before!.y, 0);

    await page.keyboard.press('Control+f');
    await page.locator('#text-search').fill('7');
    await page.locator('#text-filter').click();
    await page.getByText('过滤后').waitFor();
    await page.locator('#text-view').getByText('line 170', { exact: true }).click();
    await page.keyboard.press('F2');
    await page.locator('#edit-input:focus:read-write').waitFor();
    await page.keyboard.type('7');
    await save(page);
    await page.keyboard.press('Escape');
    await page.locator('#edit-view').waitFor({ state: 'hidden' });
    // Leaving after a save has to bring back the filtered lines, not the whole text.
    await page.getByText('过滤后').waitFor();
    await showsLine(page, '170');
  });

  it('begins with what was selected on the page, and never with lines that the page had hidden', async () => {
    const log = await app.open(write('a 1\na 2\nb 3\na 4\n'));
    const json = await app.open(write('{"a":[1,2],"b":3}', '.json'));
    /** Marks a page's rows from the middle of one to that of another, and tells what is marked once they are edited. */
    async function markAndEdit(page: Page, first: string, last: string): Promise<string> {
      const body = (text: string) => page.locator('#text-view .line-body', { hasText: text }).first();
      // From the left edge of the first row to beyond the text of the last, so that both are
      // marked in full.
      await body(first).hover({ position: { x: 2, y: 5 } });
      await page.mouse.down();
      await body(last).hover({ position: { x: 200, y: 5 } });
      await page.mouse.up();
      await page.keyboard.press('Control+e');
      await page.locator('#edit-input:focus:read-write').waitFor();
      const marked = await page.evaluate(() => {
        const field = document.querySelector<HTMLTextAreaElement>('#edit-input')!;
        return field.value.slice(field.selectionStart, field.selectionEnd);
      });
      const place = await saying(page, 'cursor');
      // Nothing was typed, so this leaves without a question, and the same page can be marked
      // again.
      await page.keyboard.press('Escape');
      await page.locator('#edit-view').waitFor({ state: 'hidden' });
      return `${place}: ${marked}`;
    }
    await settled(log);
    expect(await markAndEdit(log, 'a 2', 'a 4')).toBe('第 4 行 第 4 列: a 2\nb 3\na 4');
    await log.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('a'));
    // The two lines are neighbours in the file as well, so the filter hides nothing between them
    // and the selection is taken over.
    expect(await markAndEdit(log, 'a 1', 'a 2')).toBe('第 2 行 第 4 列: a 1\na 2');
    // `b 3` is hidden between these two. Nothing is selected then, and the caret is at the
    // beginning of the line where marking began.
    expect(await markAndEdit(log, 'a 2', 'a 4')).toBe('第 2 行 第 1 列: ');
    // The file is a single line that this view spreads over rows. They do not match lines of the
    // file, so editing begins at its start with nothing selected.
    await json.locator('#view-mode-seg [data-mode="json"]').click();
    expect(await markAndEdit(json, '"a"', '"b"')).toBe('第 1 行 第 1 列: ');
  });

  it('keeps the filter of the page, however soon it ends after a save', async () => {
    // Long enough for the lines to be chosen anew meanwhile.
    const text = numbered(1_000_000).join('\n');
    // Three waits, so that leaving falls into different moments after the save.
    for (const ms of [15, 30, 100]) {
      const page = await app.open(write(text));
      await page.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('7'));
      await page.getByText('过滤后').waitFor();
      await edit(page);
      await page.keyboard.type('7');
      await page.evaluate(() => (window as unknown as ShellWindow).__editMode.save());
      await page.waitForTimeout(ms);
      await page.keyboard.press('Escape');
      await page.locator('#edit-view').waitFor({ state: 'hidden' });
      await page.getByText('过滤后').waitFor();
      await closeWindow(page);
    }
  });

  it.each<[way: string, leave: (page: Page) => Promise<unknown>]>([
    ['for another file', (page) => openIn(page, write('another text'))],
    ['with the window', (page) => Promise.all([page.waitForEvent('close'), closeWindow(page)])],
    ['and gives up what was typed above', giveUpTyping],
  ])('is read on at the caret by who leaves it %s', async (_, leave) => {
    const file = write(numbered(3000).join('\n'));
    const page = await app.open(file);
    await edit(page, 2400);
    await leave(page);
    // A closed page can not be used any more, so the file gets a new window. In the other cases
    // the same window goes on.
    const again = page.isClosed() ? await app.open(file) : page;
    await openIn(again, file);
    await showsLine(again, 'line 2400');
  });

  it('shows carriage returns inside a line, and leaves them alone', async () => {
    // One line ends with LF and the other with CRLF, and the first has a carriage return inside.
    const file = write('a\rb\nc\r\n');
    const page = await app.open(file);
    await edit(page, 1);
    // A textarea turns a carriage return into a line break, so a visible sign takes its place and
    // the first line stays one line.
    expect(await page.locator('#edit-input').inputValue()).toBe('a␍b\nc');
    await page.keyboard.type('x');
    await save(page);
    expect(readFileSync(file, 'latin1')).toBe('a\rb\nxc\r\n');
    // Now the line with the carriage return is changed itself, and saving brings up a dialog that
    // names it.
    await goTo(page, 0);
    await page.keyboard.type('x');
    await page.keyboard.press('Control+s');
    await expect.poll(() => page.locator('.page-dialog').textContent()).toContain('第 1 行含有单独的回车符');
  });
});
