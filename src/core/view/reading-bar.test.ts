/*
 * Checks the chips from their order in each domain down to the texts they show. Every case goes
 * through `readingBarFor` with a context of its own, so nothing carries over between tests.
 * Switches get their content from the registry and the options, the other chips from the state of
 * the page.
 */
import { describe, expect, it } from 'vitest';
import { type ReadingBarContext, readingBarFor } from './reading-bar.ts';

const ids = (context: ReadingBarContext) => readingBarFor(context).map(({ id }) => id);
const chipOf = (context: ReadingBarContext, id: string) =>
  readingBarFor(context).find((chip) => chip.id === id);

const BOOK = {
  domain: 'epub',
  options: { paging: 'on', columns: 'two', fog: 'off' },
  state: { chapterTitle: '第一章', page: 3, pages: 120, actualColumns: 1 },
};

// The order counts as well. A missing fact either disables a chip or removes it: a PDF without
// pages keeps its page chip, an image with one page loses it. "constructor" gives nothing, because
// only own keys of the layout count.
it.each([
  ['text', {}, ['paging', 'fog', 'size']],
  ['table', {}, ['paging', 'size']],
  ['epub', {}, ['chapter', 'paging', 'columns', 'fog', 'page', 'style', 'size']],
  ['pdf', {}, ['page', 'zoom', 'fog', 'style', 'size']],
  ['pdf', { hasOutline: true }, ['page', 'zoom', 'fog', 'outline', 'style', 'size']],
  ['image', { pages: 1 }, ['zoom', 'fog', 'style']],
  ['image', { pages: 12 }, ['page', 'zoom', 'fog', 'style']],
  ['constructor', {}, []],
])('the chips of %s under %j', (domain, state, chips) => {
  expect(ids({ domain, state })).toEqual(chips);
});

describe('a switch', () => {
  it('comes whole from the registry', () => {
    // Without a domain the context means a text. The illegal "nope" falls back to the first of the
    // values, "off".
    expect(chipOf({ options: { paging: 'nope', fog: 'on' } }, 'paging')).toEqual({
      id: 'paging',
      kind: 'switch',
      label: '流动',
      option: 'paging',
      values: ['off', 'on'],
      valueLabels: { off: '连续滚动', on: '翻页' },
      value: 'off',
      available: true,
      reason: '',
      notice: '',
      hint: '',
      direct: false,
    });
  });

  // A notice needs a known layout and a choice with a column count that differs from it. For "one"
  // in 3 columns no value stands for 3, so the bare number is shown; 0 means unknown and stays
  // silent.
  it.each([
    ['two', 1, '当前宽度放不下双栏，已按自动显示单栏'],
    ['one', 3, '当前宽度放不下单栏，已按自动显示3 栏'],
    ['two', 2, ''],
    ['two', 0, ''],
    ['auto', 2, ''],
    ['nope', 2, ''],
  ])('for columns "%s" in a layout of %d says "%s"', (columns, actualColumns, notice) => {
    const context = { domain: 'epub', options: { paging: 'on', columns }, state: { actualColumns } };
    // A missing chip gives undefined, not '', so the silent rows also prove that the chip is
    // there.
    expect(chipOf(context, 'columns')?.notice).toBe(notice);
  });

  it('says what it needs first', () => {
    const chip = chipOf({ domain: 'epub', options: { paging: 'off' } }, 'columns');
    expect(chip).toMatchObject({ available: false, reason: '需要先把「流动」设为翻页' });
  });
});

// Rows name only the fields that matter. A zoom of 1.25 is rounded to 125%, and none at all reads
// as fitting the width.
it.each([
  ['epub', 'chapter', BOOK.state, { value: '第一章', label: '', direct: true, available: true }],
  ['epub', 'chapter', {}, { value: '', available: false, reason: '这本书没有解析出章节' }],
  ['epub', 'page', BOOK.state, { value: '3 / 120', label: '页码', direct: false, available: true }],
  ['pdf', 'page', { page: 1, pages: 1 }, { value: '', available: false, reason: '这份文件只有一页' }],
  [
    'image',
    'page',
    { page: 3, pages: 12 },
    { value: '3 / 12', hint: '同目录共 12 张（按文件树顺序）—— PageDown / 滚轮切下一张' },
  ],
  ['pdf', 'zoom', {}, { value: '适配宽度' }],
  ['pdf', 'zoom', { zoom: 1.25 }, { value: '125%' }],
  ['text', 'size', { fontSizeLabel: '中' }, { value: '中', kind: 'action' }],
])('in %s, %s under %j', (domain, id, state, chip) => {
  expect(chipOf({ domain, state }, id)).toMatchObject(chip);
});
