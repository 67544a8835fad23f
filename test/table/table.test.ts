import { appendFileSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { encode } from '../../src/bigfile/decoder.ts';
import { type App, launchWithWindow, removeFolder } from '../launch.ts';
import { closeWindow, editCell, openIn, readAs, type ShellWindow } from '../shell/window.ts';

let folder: string;
let app: App;
let page: Page;
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-table-'));
  // Chooses where a copy goes.
  writeFileSync(path.join(folder, 'zenity'), `#!/bin/sh\necho "${folder}/copy.csv"\n`, { mode: 0o755 });
  [app, page] = await launchWithWindow({
    args: [write('first.csv', 'a,b\n1,2\n')],
    env: { PATH: `${folder}:${process.env.PATH}` },
  });
});
afterAll(async () => {
  await app.stop();
  await removeFolder(folder);
});
// What a failed test leaves unsaved would hold up the next one.
afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  await page.evaluate(() => {
    document.querySelector<HTMLDialogElement>('dialog[open]')?.close();
    return (window as unknown as ShellWindow).__lifecycle.closeFile();
  });
});

function write(name: string, content: string | Buffer): string {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  return file;
}

const rows = (count: number, row: (n: number) => string) => Array.from({ length: count }, (_, n) => row(n));
const inPage = <T>(run: (window: ShellWindow) => T) =>
  page.evaluate(`(${run})(window)`) as Promise<Awaited<T>>;
const eventually = <T>(read: () => Promise<T>, message?: string) => expect.poll(read, { message });
const status = () => eventually(() => page.textContent('#text-status'));

/** A table as a person who likes them has it. */
async function open(name: string, content: string | Buffer): Promise<string> {
  const file = write(name, content);
  await page.evaluate(async (file) => {
    const { __openByPath, __setOption } = window as unknown as ShellWindow;
    await __openByPath(file);
    __setOption('schema', 'on');
  }, file);
  await eventually(() => inPage((window) => window.__table.desc?.file)).toBe(name);
  await page.locator('#table-head.on').waitFor();
  return file;
}

const cell = (row: number, col: number) => page.locator(`.line[data-line="${row}"] .cell[data-col="${col}"]`);
const head = (col: number) => page.locator(`#table-head [data-header-row="0"] .cell[data-col="${col}"]`);
/** The first rows that show, as their line numbers. */
const order = (count: number) =>
  page.evaluate(
    (count) =>
      [...document.querySelectorAll<HTMLElement>('#text-view .line')]
        .slice(0, count)
        .map((line) => line.dataset.line),
    count,
  );

const people = (names: readonly string[]) =>
  [
    'id,name,city,amount',
    ...rows(40, (n) => `${n + 1},"${names[n % 4]}",${['Wien', '上海'][n % 2]},${(n * 7) % 41}`),
  ].join('\n');

it('sorts and filters by the cells that a person sees', async () => {
  await open('people.csv', people(['Smith, John', 'Lee, Ann', '王小明', 'Dora']));
  await head(3).hover();
  await head(3).locator('.col-sort').click();
  await status().toBe('按「amount」升序 · 40 行数据');
  expect(await order(3)).toEqual(['2', '8', '14']);
  expect(await page.textContent('#text-pos')).toBe('第 2 行（排序后 1/40）');
  await page.keyboard.press('Space');
  await eventually(() => page.textContent('#text-pos'), 'read on with the space bar').not.toContain(
    '后 1/40',
  );
  await page.keyboard.press('Home');
  expect(await order(3), 'the same order').toEqual(['2', '8', '14']);

  await head(2).hover();
  await head(2).locator('.col-filter').click();
  await page.locator('.fp-item', { hasText: '上海' }).click();
  await page.keyboard.press('Enter');
  await status().toBe('city=Wien · 显示 20 / 40 行');
  await cell(2, 1).click({ button: 'right' });
  await page.locator('[data-act="filter-this"]').click();
  await status().toBe('city=Wien 且 name=Smith, John · 显示 10 / 40 行');
  expect(await page.textContent('#tvb-text')).toBe('筛选：city=Wien 且 name=Smith, John · 排序：amount 升序');

  await page.locator('#tvb-clear').click();
  await status().toBe('已清空筛选与排序');
  expect(await order(2)).toEqual(['2', '3']);
});

it('has numbers flush right under their heading, and words flush left, whatever pads them', async () => {
  await open('amounts.csv', people(['甲', '乙', '丙', '丁']).replace(/$/gm, '  \t'));
  const edges = await page.evaluate(() => {
    const edgesOf = (text: Element) => {
      const range = document.createRange();
      range.selectNodeContents(text);
      const { left, right } = range.getBoundingClientRect();
      return [left, right].map(Math.round);
    };
    return [1, 3].map((col) => {
      const cells = [...document.querySelectorAll(`.line .cell[data-col="${col}"]`)].slice(1, 20);
      const all = [document.querySelector(`#table-head [data-col="${col}"] .col-name`)!, ...cells].map(
        edgesOf,
      );
      return all[0]!.map((_, side) => new Set(all.map((each) => each[side])).size === 1);
    });
  });
  expect(edges).toEqual([
    [true, false],
    [false, true],
  ]);
});

it('shows the marks for sorting and filtering beside each name, however narrow its column is', async () => {
  await open(
    'marks.csv',
    ['id,n,ok,total population', ...rows(20, (n) => `${n},${n % 9},y,${n}`)].join('\n'),
  );
  const gaps = () =>
    page.locator('#table-head .col-head').evaluateAll((heads) => {
      const edgesOf = (text: Element) => {
        const range = document.createRange();
        range.selectNodeContents(text);
        return range.getBoundingClientRect();
      };
      return heads.flatMap((head) => {
        const name = edgesOf(head.querySelector('.col-name')!);
        const marks = [...head.querySelectorAll('.col-sort, .col-filter')];
        return marks.map((mark) => edgesOf(mark).left - name.right);
      });
    });
  for (const key of ['Control+=', 'Control+0', 'Control+-']) {
    await page.keyboard.press(key);
    await eventually(async () => Math.min(...(await gaps())), `marks and names after ${key}`).toBeGreaterThan(
      0,
    );
  }
  await page.keyboard.press('Control+0');
});

it('sorts by the names that stand below a title', async () => {
  await open(
    'titled.csv',
    ['Population,,', '', 'place,1960,1961', ...rows(20, (n) => `P${n},${n}5,${99 - n}`)].join('\n'),
  );
  const names = page.locator('#table-head [data-header-row="2"]');
  await names.locator('.col-sort[data-col="2"]').click();
  await status().toBe('按「1961」升序 · 20 行数据');
  expect(await page.locator('#table-head .col-head').allTextContents()).toEqual(
    await names.locator('.cell').allTextContents(),
  );
});

it('shows a bill as a table, and what stands above it as text', async () => {
  const above = ['-'.repeat(60), '账户：[a@x.org]', '', ...rows(20, (n) => `${n}.本明细仅供核对。`)];
  const payment = (n: number) => `2024-05-${10 + n} 12:00:00,午饭,${(n * 7) % 20}.50,4200${n}\t,`;
  const lines = [
    ...above,
    '------某公司  电子回单------',
    '交易时间,商品,金额(元),单号,',
    ...rows(20, payment),
    '',
  ];
  const bytesOf = (texts: readonly string[]) => Buffer.from(encode(texts.join('\r\n'), 'gb18030').bytes);
  const file = await open('bill.csv', bytesOf(lines));
  expect(await page.locator('.thead-line .line-body').allTextContents()).toEqual([
    expect.stringMatching(/^交易时间.*商品.*金额\(元\).*单号/),
  ]);
  await page.locator('#table-head .col-sort[data-col="2"]').click();
  await status().toBe('按「金额(元)」升序 · 20 行数据');
  expect(await order(3)).toEqual(['26', '29', '32']);
  await cell(26, 2).click();
  await page.keyboard.press('Shift+ArrowDown');
  await status().toContain('2 格 · 2 个数值 · 和 2');
  await editCell(cell(29, 1));
  await page.keyboard.type('晚饭');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+s');
  await status().toContain('已保存 1 行到 bill.csv');
  expect(readFileSync(file).equals(bytesOf(lines.with(28, lines[28]!.replace('午', '晚'))))).toBe(true);

  await page.locator('#table-head .col-name').first().click();
  await page.locator('.hp-row', { hasText: '表头' }).getByRole('button').click();
  await page.keyboard.press('Enter');
  await status().toContain('下次打开仍生效');
  await inPage((window) => window.__setOption('schema', 'off'));
  await page.keyboard.press('Control+Home');
  await page.locator('.line', { hasText: '账户：[a@x.org]' }).waitFor();
});

it('tells what is selected, and copies it from the file', async () => {
  await open('copied.csv', people(['a "b"', 'c', 'd', 'e']).replaceAll('"a "b""', '"a ""b"""'));
  await page.evaluate(() => {
    document.addEventListener('copy', (event) => {
      Object.assign(window, { copied: event.clipboardData?.getData('text/plain') });
    });
  });
  await cell(2, 0).click();
  for (const key of ['Shift+ArrowDown', 'Shift+ArrowRight']) await page.keyboard.press(key);
  await status().toBe('4 格 · 2 个数值 · 和 3 · 均 1.5 · 最小 1 · 最大 2');
  await page.keyboard.press('Control+c');
  expect(await page.evaluate(() => (window as unknown as { copied: string }).copied)).toBe('1\ta "b"\n2\tc');
});

it('selects nothing where no row is left', async () => {
  const keys = ['Control+End', 'Control+a', 'Control+c', 'ArrowDown'];
  const selected = async () => {
    for (const key of keys) await page.keyboard.press(key);
    return [await inPage((window) => window.__table.selection), await page.textContent('#text-status')];
  };
  await open('header.csv', 'id,name\n');
  await page.locator('#text-view').focus();
  expect(await selected()).toEqual([null, expect.not.stringContaining('正在读取')]);

  await open('none.csv', people(['a', 'b', 'c', 'd']));
  await head(2).locator('.col-filter').click();
  await page.getByRole('button', { name: '全不选' }).click();
  await page.locator('#filter-panel .primary').click();
  await status().toBe('city= · 显示 0 / 40 行');
  expect(await selected()).toEqual([null, expect.not.stringMatching(/正在读取|复制失败/)]);
  await page.locator('#tvb-clear').click();
  await status().toBe('已清空筛选与排序');
  await page.keyboard.press('Control+a');
  await status().toContain('160 格');
});

it('sorts and adds up numbers as people write them', async () => {
  const prices = ['"$1,234.56"', 'N/A', '$0.09', 'N/A', '"$2,500.00"', 'N/A', '$1.56'];
  await open('prices.csv', ['item,price', ...prices.map((price, n) => `i${n},${price}`)].join('\n'));
  await head(1).hover();
  await head(1).locator('.col-sort').click();
  await status().toContain('升序');
  expect(await order(7)).toEqual(['4', '8', '2', '6', '3', '5', '7']);
  await cell(4, 1).click();
  await page.keyboard.press('Control+Shift+ArrowDown');
  await status().toBe('7 格 · 4 个数值 · 和 $3736.21 · 均 $934.0525 · 最小 $0.09 · 最大 $2500');

  await open('preise.csv', 'id;preis\n1;1.234,50\n2;2,25\n');
  await cell(2, 1).click();
  await page.keyboard.press('Shift+ArrowDown');
  await status().toContain('和 1236.75');
});

it('saves a cell and not one other byte, and asks before unsaved ones are lost', async () => {
  const lines = ['"id","name"', ...rows(30, (n) => `"${n}","Smith, ${n}"`)];
  const file = await open('saved.csv', `\ufeff${lines.join('\r\n')}`);
  await editCell(cell(5, 1));
  await page.keyboard.type('Smith, Ann');
  await page.keyboard.press('Enter');
  await status().toContain('1 处未保存');
  await page.keyboard.press('Control+s');
  await status().toBe('已保存 1 行到 saved.csv');
  const saved = lines.with(4, '"3","Smith, Ann"');
  expect(readFileSync(file, 'utf8')).toBe(`\ufeff${saved.join('\r\n')}`);

  await editCell(cell(6, 1));
  // Still in the box.
  await page.keyboard.type('lost');
  void page.evaluate(
    (file) => (window as unknown as ShellWindow).__openByPath(file),
    write('other.txt', 'x'),
  );
  await page.locator('#unsaved-reasons', { hasText: '1 处表格编辑未保存' }).waitFor();
  await page.locator('#unsaved-save').click();
  await page.locator('.line', { hasText: 'x' }).waitFor();
  expect(readFileSync(file, 'utf8')).toBe(`\ufeff${saved.with(5, '"4","lost"').join('\r\n')}`);
});

it('shows no returns within a cell, and leaves them where somebody only looks at it', async () => {
  await open('returns.csv', 'id,name\n1,a\rb\n2,c\n3,d\n');
  await eventually(() => cell(2, 1).textContent()).toBe('ab');
  await editCell(cell(2, 1));
  await page.keyboard.press('Enter');
  await editCell(cell(4, 1));
  await page.keyboard.type('e');
  await page.keyboard.press('Enter');
  await status().toContain('1 处未保存');
  await page.keyboard.press('Control+z');
});

it('keeps unsaved cells when another window chooses an encoding, and saves them in theirs', async () => {
  const file = await open('encoded.csv', 'id,name\n1,甲\n2,a\n3,b\n');
  await editCell(cell(3, 1));
  await page.keyboard.type('乙');
  await page.keyboard.press('Enter');
  await page.evaluate((file) => window.koviReader.encoding.set(file, 'gbk'), file);
  await status().toContain('未保存的 1 行修改仍按原编码保存');
  await eventually(() => cell(2, 1).textContent()).not.toBe('甲');
  await cell(4, 1).dblclick();
  await status().toContain('请先保存或撤销已改的单元格');
  await page.keyboard.press('Control+s');
  await status().toContain('已保存 1 行');
  expect(readFileSync(file, 'utf8')).toBe('id,name\n1,甲\n2,乙\n3,b\n');
  await eventually(() => inPage((window) => window.__table.desc?.encoding)).toBe('gbk');
});

it('leaves a remark of several lines one remark, whoever has written it', async () => {
  const remark = (id: number) => `${id},"call him\nat ten, or later\nand ask",x\n`;
  const file = await open('remarks.csv', `id,remark,by\n${remark(1)}2,b,y\n`);
  const type = async (row: number, col: number, value: string) => {
    await editCell(cell(row, col));
    await page.keyboard.type(value);
    await page.keyboard.press('Enter');
  };
  await type(3, 1, '5" later');
  await eventually(() => page.textContent('#ce-hint')).toContain('接着上面的引号');
  await page.keyboard.press('Escape');
  await type(3, 1, ' or never');
  await type(5, 1, '5" rack');
  await page.keyboard.press('Control+s');
  await status().toContain('已保存 2 行');
  const saved = `id,remark,by\n${remark(1).replace('later', 'never')}2,"5"" rack",y\n`;
  expect(readFileSync(file, 'utf8')).toBe(saved);

  appendFileSync(file, remark(3));
  await page.locator('#file-changed-bar.on').waitFor();
  await page.keyboard.press('Control+r');
  await type(7, 1, '"');
  await eventually(() => page.textContent('#ce-hint')).toContain('接着上面的引号');
  await page.keyboard.press('Escape');
});

it('keeps a carriage return that stands alone in a cell, looked at or edited', async () => {
  const content = 'id,name\n1,"Gaelic;\rIrish"\n2,"Greek;\rModern"\n3,c\n';
  const file = await open('returns.csv', content);
  await editCell(cell(2, 1));
  await page.keyboard.press('Enter');
  await editCell(cell(3, 1));
  await page.keyboard.press('End');
  await page.keyboard.type(' (1453-)');
  await page.keyboard.press('Enter');
  await status().toContain('1 处未保存');
  await page.keyboard.press('Control+s');
  await status().toContain('已保存 1 行');
  expect(readFileSync(file, 'utf8')).toBe(content.replace('Modern', 'Modern (1453-)'));
});

it('clears all cells but those of the header, in one step', async () => {
  const file = await open('cleared.csv', 'id,name\n1,a\n2,b\n3,c\n4,d\n');
  await cell(2, 0).click();
  await page.keyboard.press('Control+a');
  await cell(3, 0).click({ button: 'right' });
  await page.locator('[data-act="clear"]').click();
  await status().toContain('已清空 8 格');
  await page.keyboard.press('Control+z');
  await status().toContain('已撤销：第 2 行第 1 列等 8 格');
  await page.keyboard.press('Control+y');
  await page.keyboard.press('Control+s');
  await status().toContain('已保存 4 行');
  expect(readFileSync(file, 'utf8')).toBe('id,name\n,\n,\n,\n,\n');
  await page.keyboard.press('Control+z');
  await status().toContain('已撤销：第 2 行第 1 列等 8 格');
  await page.keyboard.press('Control+y');
});

it('leads back to the corrected cell when a save ends the filter', async () => {
  await open('place.csv', ['id,city', ...rows(400, (n) => `${n},${n % 9 === 0 ? '' : 'Wien'}`)].join('\n'));
  await cell(2, 1).click({ button: 'right' });
  await page.locator('[data-act="filter-this"]').click();
  await status().toBe('city=(空) · 显示 45 / 400 行');
  await editCell(cell(245, 1));
  await page.keyboard.type('上海');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Control+s');
  await status().toBe('已保存 1 行到 place.csv · 已回到原始行序');
  await eventually(() => cell(245, 1).textContent()).toBe('上海');
});

it('says no longer that others have written, once its save has read that', async () => {
  const file = await open('shared.csv', 'id,name\n1,a\n2,b\n');
  await editCell(cell(2, 1));
  await page.keyboard.type('c');
  await page.keyboard.press('Enter');
  appendFileSync(file, '3,d\n');
  const bar = page.locator('#file-changed-bar.on');
  await bar.waitFor();
  await page.keyboard.press('Control+s');
  await status().toBe('已保存 1 行到 shared.csv');
  expect(await page.textContent('#text-pos')).toBe('第 2 行 / 4 行');
  expect(await bar.count()).toBe(0);
});

it('is cleaned with the keyboard alone', async () => {
  await open('keys.csv', 'id,name\n1,a\n2,b\n3,c\n');
  await cell(2, 0).click();
  for (const key of ['ArrowRight', 'Shift+ArrowDown', 'Delete']) await page.keyboard.press(key);
  await status().toContain('已清空 2 格');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('ContextMenu');
  for (const key of ['End', 'Home', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await status().toContain('已清空 2 格');
  await page.keyboard.press('ArrowUp');
  await status().toContain('1 格 · 1 个空 · 2 处未保存');
  await page.keyboard.press('Control+z');
});

it('keeps all that a search among many values has found, and copies what is marked in a sheet', async () => {
  await open('searched.csv', ['id,name', ...rows(2000, (n) => `${n},word ${n}`)].join('\n'));
  await head(1).hover();
  await head(1).locator('.col-filter').click();
  await page.locator('.fp-search').fill('word 1');
  await page.keyboard.press('Enter');
  await status().toBe('name（1111 个值） · 显示 1111 / 2000 行');
  // Whatever is ticked of the filter in force, and without a tick of the person's own.
  const reopen = async (word: string) => {
    await head(1).hover();
    await head(1).locator('.col-filter').click();
    await page.locator('.fp-search').fill(word);
    await page.locator('#filter-panel .primary').click();
  };
  await reopen('word 2');
  await status().toBe('name（111 个值） · 显示 111 / 2000 行');
  await reopen('no such word');
  expect(await page.textContent('.fp-none')).toBe('没有匹配的值');
  await page.locator('.fp-search').fill('');
  await page.keyboard.press('Enter');
  await page.locator('#filter-panel').waitFor({ state: 'hidden' });
  expect(await page.textContent('#tvb-text')).toBe('筛选：name（111 个值）');
  await page.locator('#tvb-clear').click();

  await cell(3, 1).click();
  await head(1).click({ position: { x: 6, y: 6 } });
  await page.locator('.hp-title').dblclick({ position: { x: 8, y: 8 } });
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.keyboard.press('Control+c');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('name');
  await page.keyboard.press('Escape');
});

it('counts values that are not saved yet as they show', async () => {
  await open('counted.csv', people(['a', 'b', 'c', 'd']));
  await editCell(cell(5, 3));
  await page.keyboard.type('-3');
  await page.keyboard.press('Enter');
  await cell(5, 3).click({ button: 'right' });
  await page.locator('[data-act="filter-this"]').click();
  await status().toBe('amount=-3 · 显示 1 / 40 行');
  await page.locator('#tvb-clear').click();
  await head(3).hover();
  await head(3).locator('.col-sort').click();
  await status().toBe('按「amount」升序 · 40 行数据');
  expect(await order(2)).toEqual(['5', '2']);
  await page.keyboard.press('Control+z');
});

const namesOf = () => page.locator('#text-view .cell[data-col="1"]').allTextContents();

it('drops no unsaved cell without a question, and empties none that a person does not mean', async () => {
  await open('unsaved.csv', people(['陈晓', '王小明', '李雷', '韩梅']));
  await editCell(cell(2, 3));
  await page.keyboard.type('77');
  await page.keyboard.press('Enter');
  for (const [what, act] of [
    ['Ctrl+R', () => page.keyboard.press('Control+r')],
    ['another encoding', () => readAs(page, 'Big5')],
    ['closing the window', () => closeWindow(page)],
  ] as const) {
    await act();
    const isAsked = () => page.locator('#unsaved-dialog').isVisible();
    await eventually(() => isAsked().catch(() => false), `${what} asks first`).toBe(true);
    await page.locator('#unsaved-cancel').click();
    expect(await cell(2, 3).textContent(), `an unsaved cell once ${what} was taken back`).toBe('77');
  }

  const names = await namesOf();
  await cell(3, 1).click();
  await head(2).click({ position: { x: 6, y: 6 } });
  await page.locator('#head-popover .hp-title').waitFor();
  await page.keyboard.press('Delete');
  expect(await namesOf(), 'Delete in an open column sheet').toEqual(names);
  await page.keyboard.press('Escape');

  await head(3).hover();
  await head(3).locator('.col-sort').click();
  await status().toContain('按「amount」升序');
  await page.keyboard.press('Delete');
  expect(await namesOf(), 'Delete after a sort').not.toContain('');
  await page.keyboard.press('Control+z');

  await page.locator('.cell-dirty').waitFor({ state: 'detached' });
  await readAs(page, 'Big5');
  await eventually(namesOf).not.toContain('陈晓');
  await page.keyboard.press('Control+y');
  await page.waitForTimeout(100);
  expect(await namesOf(), 'Ctrl+Y over another reading').not.toContain('陈晓');
});

it('says how many unsaved cells are left out of what is made of the file', async () => {
  const file = await open('left-out.csv', people(['a', 'b', 'c', 'd']));
  const same = write('left-out-too.csv', people(['a', 'b', 'c', 'd']));
  await editCell(cell(2, 3));
  await page.keyboard.type('77');
  await page.keyboard.press('Enter');
  const leftOut = '未包含 1 处未保存的编辑';
  await page.evaluate(
    ([file, same]) => (window as unknown as ShellWindow).__diff.enter(file!, same!),
    [file, same],
  );
  await eventually(() => page.textContent('#diff-summary')).toBe('两侧内容相同');
  expect(await page.textContent('#diff-notes')).toBe(leftOut);
  await page.keyboard.press('Escape');

  await inPage((window) => window.__table.scan());
  await status().toContain(leftOut);

  await page.locator('#text-encoding').click();
  await page.getByText('转为 UTF-8（含 BOM）…').click();
  await page.getByText(`共 41 行。\n${leftOut}。`).waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+z');
});

describe('unsaved cells of a file that another window shows too', () => {
  const peopleNamed = (name: string) => people(Array(4).fill(name));

  /** With one unsaved cell here. */
  async function openTwice(
    name: string,
    content = peopleNamed('陈晓'),
    [col, value]: readonly [number, string] = [3, '77'],
  ): Promise<readonly [file: string, other: Page]> {
    const file = await open(name, content);
    await page.evaluate(() => void window.koviReader.window.open({ kind: 'empty' }));
    const other = await app.nextPage();
    onTestFinished(() => other.close());
    await openIn(other, file);
    await editCell(cell(2, col));
    await page.keyboard.type(value);
    await page.keyboard.press('Enter');
    return [file, other];
  }

  it('are never written over what another program has made of it, and can be taken along', async () => {
    const [file, other] = await openTwice('theirs.csv');
    const [theirs, changed] = readFileSync(file, 'utf8').split('\n');
    // The row of the unsaved cell is gone.
    writeFileSync(file, theirs!);
    await other.keyboard.press('Control+r');
    await eventually(() => cell(2, 1).count()).toBe(0);
    await page.keyboard.press('Control+s');
    const message = 'a save of cells over what another program has written';
    await eventually(() => page.textContent('#text-status'), message).toContain('已被其他程序修改');
    expect(readFileSync(file, 'utf8'), message).toBe(theirs);
    await page.getByText('复制改动的 1 行').click();
    await page.getByText('已复制 1 行').waitFor();
    const copied = await page.evaluate(() => navigator.clipboard.readText());
    expect(copied).toBe(changed!.replace(/,0$/, ',77'));
    await page.keyboard.press('Escape');
    await page.keyboard.press('Control+z');
  });

  it('are saved in the encoding in which they were typed, whatever is chosen and saved there', async () => {
    const [file, other] = await openTwice('typed.csv', 'id,name\n1,a\n2,b\n3,c\n', [1, '乙']);
    await readAs(other, 'GBK');
    await status().toContain('仍按原编码保存');
    await editCell(other.locator('#text-view .cell[data-col="1"]').last());
    await other.keyboard.type('x');
    await other.keyboard.press('Enter');
    await other.keyboard.press('Control+s');
    await eventually(() => cell(4, 1).textContent()).toBe('x');
    await page.waitForTimeout(300);
    await page.keyboard.press('Control+s');
    await status().toContain('已保存 1 行');
    expect(readFileSync(file, 'utf8')).toBe('id,name\n1,乙\n2,b\n3,x\n');
  });

  it('are given up or saved as they were, when it is read in another encoding there', async () => {
    const [file, other] = await openTwice('encoded.csv');
    const before = readFileSync(file, 'utf8');
    await readAs(other, 'GBK');
    await eventually(() => cell(3, 1).textContent()).not.toBe('陈晓');
    await page.keyboard.press('Control+s');
    await page.locator('.cell-dirty').waitFor({ state: 'detached' });
    const saved = before.replace(',0\n', ',77\n');
    expect([before, saved], 'a file with lines in two encodings').toContain(readFileSync(file, 'utf8'));
  });
});

it('keeps edits when a column is read otherwise', async () => {
  const file = await open('kept.csv', ['id,v', ...rows(30, (n) => `${n},${n}|2;3|4`)].join('\n'));
  for (const line of [3, 4]) {
    await editCell(cell(line, 0));
    await page.keyboard.type(`${line}00`);
    await page.keyboard.press('Enter');
  }
  await head(1).click({ position: { x: 6, y: 6 } });
  await page.getByRole('button', { name: '换一个' }).click();
  await page.locator('.hp-cand:not(.current)').first().click();
  await status().toContain('已记住：v 按「');
  expect(await inPage((window) => window.__table.desc?.columns[1]?.confirmed)).toBe(true);

  await head(1).click({ position: { x: 6, y: 6 } });
  await page.locator('.hp-row', { hasText: '表头' }).getByRole('button').click();
  await page.keyboard.type('2');
  await page.keyboard.press('Enter');
  await page.locator('#table-head [data-header-row="1"]').waitFor();
  await page.keyboard.press('Control+s');
  const message = 'unsaved cells under a longer header';
  await eventually(() => page.textContent('#text-status'), message).toContain('已保存 2 行');
  expect(readFileSync(file, 'utf8').split('\n').slice(2, 4)).toEqual(['300,1|2;3|4', '400,2|2;3|4']);
});

it('keeps every column under its head, however wide the table is', async () => {
  const cells = (row: number) =>
    rows(250, (col) => (col === 0 ? String(row) : `v${(row * col) % 97}`)).join();
  await open(
    'wide.csv',
    [rows(250, (col) => (col === 0 ? 'id' : `column ${col}`)).join(), ...rows(600, cells)].join('\n'),
  );
  /** Where the first cells begin, and how large their text is. */
  const cellsOf = (selector: string) =>
    page
      .locator(`${selector} .cell`)
      .evaluateAll((cells) =>
        cells
          .slice(0, 5)
          .map((cell) => [Math.round(cell.getBoundingClientRect().left), getComputedStyle(cell).fontSize]),
      );
  for (const key of ['Control+=', 'Control+0']) {
    const before = await cellsOf('#text-view .line:first-child');
    await page.keyboard.press(key);
    await eventually(() => cellsOf('#text-view .line:first-child')).not.toEqual(before);
    const cells = await cellsOf('#text-view .line:first-child');
    await eventually(() => cellsOf('#table-head'), 'the heads in another size of text').toEqual(cells);
  }
  const edges = () =>
    page.evaluate(() => {
      const edgesOf = (selector: string, side: 'left' | 'right') =>
        [...document.querySelectorAll(selector)].map((cell) =>
          Math.round(cell.getBoundingClientRect()[side]),
        );
      const drawn = document.querySelectorAll('#text-view .line:first-child .cell').length;
      return {
        last: edgesOf('.cell[data-col="249"]', 'right'),
        key: edgesOf('.cell[data-col="0"]', 'left'),
        drawn,
      };
    });
  const [left] = (await edges()).key;
  await page.evaluate(() => document.querySelector('#text-view')!.scrollTo(1e6, 1e6));
  await eventually(async () => (await edges()).last.length).toBeGreaterThan(10);
  const { last, key, drawn } = await edges();
  expect([new Set(last).size, [...new Set(key)], drawn < 60]).toEqual([1, [left], true]);

  // On the way back, rows keep the cells that still show.
  const isRight = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('#text-view .line')].every((line) => {
        const drawn = [...line.querySelectorAll<HTMLElement>('.cell')].map(({ dataset, textContent }) => ({
          col: Number(dataset.col),
          textContent,
        }));
        const row = Number(line.dataset.line) - 2;
        return drawn.every(({ col, textContent }, at) => {
          const inOrder = at === 0 || col === drawn[at - 1]!.col + 1 || at === 1;
          return inOrder && textContent === (col === 0 ? String(row) : `v${(row * col) % 97}`);
        });
      }),
    );
  for (let step = 0; step < 12; step++) {
    await page.evaluate(() => document.querySelector('#text-view')!.scrollBy(-300, -200));
    await page.evaluate(() => new Promise(requestAnimationFrame));
    expect(await isRight()).toBe(true);
  }
});

it('copies and clears all that is selected, also what has never been on the screen', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const lines = rows(9000, (n) => `${n},${n === 7000 ? '"open' : `v${n}`}`);
  await open('far.csv', ['id,name', ...lines].join('\n'));
  await cell(2, 1).click();
  await page.evaluate(() => __textView.gotoLine(9000));
  await cell(9001, 1).click({ modifiers: ['Shift'] });
  // As for a person who goes to another window at once: the browser lets a page without the focus write nothing.
  await page.evaluate(() => {
    const refuse = () => Promise.reject(new Error('Document is not focused.'));
    const lose = () => Object.assign(navigator.clipboard, { write: refuse, writeText: refuse });
    addEventListener('copy', lose, { once: true });
  });
  await page.keyboard.press('Control+c');
  // Lets go of the rows that are being read.
  await page.keyboard.press('Escape');
  await page.evaluate(() => __textView.gotoLine(4000));
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
  const names = lines.map((line) => line.split(',')[1]!.replace('"', '')).join('\n');
  await eventually(async () => (await clipboard()) === names, 'the whole column on the clipboard').toBe(true);
  await page.evaluate(() => {
    for (const way of ['write', 'writeText']) Reflect.deleteProperty(navigator.clipboard, way);
  });

  await page.evaluate(() => __textView.gotoLine(0));
  await cell(2, 1).click();
  await page.keyboard.press('Control+Shift+ArrowDown');
  await status().toBe('9000 格');
  await page.keyboard.press('Delete');
  await status().toContain('已清空 8999 格');
  await status().toContain('1 格未清空：这一格的引号没有闭合');
  await page.keyboard.press('Control+z');
});

it('takes the rows along when cells are marked beyond its edge, and the first key where it stands', async () => {
  await open('marked.csv', people(['a', 'b', 'c', 'd']).concat('\n1,x,y,2'.repeat(500)));
  const selected = () => inPage((window) => window.__table.selection);
  await page.evaluate(() => __textView.gotoLine(300));
  await page.keyboard.press('ArrowDown');
  expect(await selected()).toMatchObject({ focus: { row: 300 } });
  expect(await page.evaluate(() => __textView.list.currentLine)).toBe(300);

  const start = (await cell(305, 1).boundingBox())!;
  const below = (await page.locator('#text-bar').boundingBox())!;
  await cell(305, 1).hover();
  await page.mouse.down();
  await page.mouse.move(start.x + 5, start.y + 60);
  await page.mouse.move(start.x + 5, below.y + below.height - 3);
  await eventually(async () => (await selected())!.focus.row, 'the last row marked').toBeGreaterThan(360);
  await page.mouse.up();

  // In the last row, Enter stays; a cell out of sight comes back to be changed.
  await page.keyboard.press('Control+End');
  const { focus } = (await selected())!;
  await page.evaluate(() => __textView.gotoLine(0));
  await page.keyboard.press('F2');
  await page.locator('#cell-editor.on').waitFor();
  await page.keyboard.press('Enter');
  expect((await selected())!.focus).toEqual(focus);
});

it('lets each column be reached, wherever the key stands, and stays there in other sizes of text', async () => {
  const names = rows(120, (col) => (col === 20 ? 'id' : `column ${col}`)).join();
  await open('reach.csv', [names, ...rows(60, (n) => rows(120, (col) => `${col + n}`).join())].join('\n'));
  /** The columns that a person sees in the rows, and of these those under their own name. */
  const seen = () =>
    page.evaluate(() => {
      const { left, right, top } = document.querySelector('#text-view')!.getBoundingClientRect();
      const columnAt = (x: number, y: number) =>
        document.elementFromPoint(x, y)?.closest<HTMLElement>('.cell')?.dataset.col;
      const places = Array.from({ length: Math.floor((right - left) / 15) }, (_, n) => left + 15 * n);
      return [top + 90, top - 9].map((y) => [...new Set(places.flatMap((x) => columnAt(x, y) ?? []))]);
    });
  await cell(2, 0).click();
  await page.keyboard.press('End');
  await eventually(async () => (await seen())[0]!.at(-1)).toBe('119');
  for (let step = 0; step < 60; step++) await page.keyboard.press('ArrowLeft');
  await eventually(async () => (await seen())[0]![0]).toBe('59');
  for (const key of ['Control+=', 'Control+0']) {
    await page.keyboard.press(key);
    await eventually(async () => (await seen()).map(([first]) => first), `the columns after ${key}`).toEqual([
      '59',
      '59',
    ]);
  }
});

it('stays a table in either preset, each column under its name', async () => {
  const cells = (cell: (col: number) => string) => rows(30, cell).join();
  await open(
    'preset.csv',
    [cells((col) => `Name ${col}`), ...rows(40, (n) => cells(() => String(n)))].join('\n'),
  );
  const lefts = (selector: string) =>
    page
      .locator(`${selector} .cell`)
      .evaluateAll((cells) => cells.map((cell) => Math.round(cell.getBoundingClientRect().left)));
  for (const preset of ['read', 'plain'] as const) {
    await page.evaluate((id) => void (window as unknown as ShellWindow).__switchPreset(id), preset);
    await status().toContain('已切到');
    await page.locator('#table-head.on').waitFor();
    const message = `names and cells in the preset ${preset}`;
    expect(await lefts('#table-head'), message).toEqual(await lefts('#text-view .line:first-child'));
  }
});

it('shows a table that is too large as text, and says so', async () => {
  const file = write('large.csv', `id,name\n${'1,some text of a line\n'.repeat(450_000)}`);
  await page.evaluate(async (file) => {
    const { __openByPath, __setOption } = window as unknown as ShellWindow;
    await __openByPath(file);
    __setOption('schema', 'on');
  }, file);
  await status().toContain('按纯文本显示');
});
