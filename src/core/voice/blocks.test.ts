/*
 * Runs small texts through a TextUnitSource, from fetched lines over paragraphs to numbered
 * sentences, and checks what is spoken together with its line and column. The last two tests call
 * the cleaning functions directly.
 */
import { expect, test } from 'vitest';
import { sentencesIn } from '../text/sentences.ts';
import { cleanLineForSpeech, speakable } from './speakable.ts';
import { type Beginning, type LineFetcher, TextUnitSource } from './text-source.ts';

/**
 * The slice gives fewer lines than a page asks for, and that is how the reader learns that the
 * text has ended.
 */
async function unitsOf(lines: readonly string[], start = { line: 0, col: 0 }, beginning?: Beginning) {
  const source = new TextUnitSource((from, count) => lines.slice(from, from + count), start, beginning);
  const units = [];
  for (let unit = await source.nextUnit(); unit; unit = await source.nextUnit()) units.push(unit);
  return units;
}

const brief = (units: Awaited<ReturnType<typeof unitsOf>>) =>
  units.map((unit) => `${unit.text} ${unit.startLine}:${unit.startCol}-${unit.endLine}:${unit.endCol}`);

test('sentences keep the place of every character', async () => {
  // The line of two emoji is cleaned to four blanks, so it ends a paragraph as the empty line
  // does. In the last line the emoji takes columns 3 and 4, so the sentence still ends at 7.
  const units = await unitsOf(['第一句。第二句', '接着。', '', 'Hi. Next', '🎉🎉', '  好😀了吗？  ']);
  expect(brief(units)).toEqual([
    '第一句。 0:0-0:3',
    '第二句 接着。 0:4-1:2',
    'Hi. 3:0-3:2',
    'Next 3:3-3:7',
    '好  了吗？ 5:0-5:7',
  ]);
  expect(units.map(({ index }) => index)).toEqual([0, 1, 2, 3, 4]);
});

// In the first line 二二。 takes columns 2 to 4. A place at column 3 lies within it: the sentence is
// kept whole, cut there, or skipped for 三 at column 5.
test.each<[Beginning, [line: number, col: number], string[]]>([
  ['sentence', [0, 3], ['二二。', '三', '四。']],
  ['character', [0, 3], ['二。', '三', '四。']],
  ['next sentence', [0, 3], ['三', '四。']],
  ['next sentence', [0, 2], ['二二。', '三', '四。']],
  // Behind the end of a line; the lines behind it are the next ones, whatever a sentence is.
  ['character', [0, 7], ['四。']],
  ['character', [9, 0], []],
])('reading begins with the %s at %j', async (beginning, [line, col], expected) => {
  const units = await unitsOf(['一。二二。三', '', '四。'], { line, col }, beginning);
  expect(units.map(({ text }) => text)).toEqual(expected);
});

test('a step goes on behind the last character heard, in a text without a full stop too', async () => {
  const poem = Array.from({ length: 30 }, (_, n) => `第${n}行没有句号，也很长`);
  const [first, second] = await unitsOf(poem);
  const after = { line: first!.endLine, col: first!.endCol + 1 };
  expect((await unitsOf(poem, after, 'character'))[0]).toEqual({ ...second, index: 0 });
});

// Without the move to the line of its first word, the second sentence would start at 0:4, with the
// blanks.
test('blanks at the end of a line belong to no sentence on the next one', async () => {
  expect(brief(await unitsOf(['他走了。  ', '我留下。']))).toEqual(['他走了。 0:0-0:3', '我留下。 1:0-1:3']);
});

// The leading a puts place 200 between the halves of a character, so that cut moves to 199.
test('no sentence is longer than can be waited for, and none loses a character', async () => {
  const poem = Array.from({ length: 30 }, (_, n) => `第${n}行没有句号也没有逗号`);
  const cases = [
    poem,
    ['字'.repeat(10_000)],
    [`${'word, '.repeat(2000)}`],
    ['𠀀'.repeat(500)],
    [`a${'𠀀'.repeat(500)}`],
  ];
  for (const lines of cases) {
    const units = await unitsOf(lines);
    expect(Math.max(...units.map(({ text }) => text.length))).toBeLessThanOrEqual(200);
    // With the u flag this matches only a half without its partner.
    expect(units.some(({ text }) => /\p{Surrogate}/u.test(text))).toBe(false);
    const spoken = units.map(({ text }) => text).join('');
    expect(spoken.replaceAll(' ', '')).toBe(lines.join('').replaceAll(' ', ''));
  }
  // Between its lines, not in them.
  expect((await unitsOf(poem)).every(({ startCol }) => startCol === 0)).toBe(true);
});

// Each page is full, so this text never ends. Its paragraph must close by itself, at the 200th
// line.
test('a text without blank lines speaks after its first page', async () => {
  const asked: number[] = [];
  const fetchLines: LineFetcher = (start, count) => {
    asked.push(start);
    return Array.from({ length: count }, () => '他说：“走吧。”');
  };
  const source = new TextUnitSource(fetchLines);
  await source.nextUnit();
  expect(asked).toEqual([0]);
});

test('sentences are those of the fog', async () => {
  const line = '3.14 是圆周率。他问：“是吗？！”Yes; it is... 完';
  const expected = sentencesIn(line).map(([from, to]) => line.slice(from, to).trim());
  expect((await unitsOf([line])).map(({ text }) => text)).toEqual(expected);
});

test.each([
  ['“Hello world,” he said.', 'Hello world, he said.'],
  ['好……的——吧！', '好. 的 吧!'],
  ["it's ‘so’ cold", "it's so cold"],
  ['，'.repeat(600), ','],
  [' '.repeat(600), ''],
  ['-'.repeat(600), ''],
])('what the engine can take: %s', (text, expected) => {
  expect(speakable(text)).toBe(expected);
});

test('a cleaned line is as long as it was', () => {
  expect(cleanLineForSpeech('a→b\t😀\u200bc')).toBe('a b\t   c');
  expect(cleanLineForSpeech(undefined)).toBe('');
});
