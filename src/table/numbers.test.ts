import { expect, it } from 'vitest';
import { decimalMarkOf, hasLeadingZeros, isMissing, isSameAmount, numbersOf, readAmount } from './numbers.ts';

const read = (text: string, mark?: '.' | ',') => {
  const amount = readAmount(text, mark);
  return amount && `${amount.unit}${amount.value}`;
};

it.each<readonly [text: string, number: string | null]>([
  // Plain numerals
  ['5', '5'],
  [' 5. ', '5'],
  ['+.5', '0.5'],
  ['-3', '-3'],
  ['1E-2', '0.01'],
  ['007', '7'],
  // As people and spreadsheets write them
  ['1,234,567.50', '1234567.5'],
  ['7 349 472', '7349472'],
  ['-1\u00a0234.5', '-1234.5'],
  ['$12\u202f000', '$12000'],
  ['$0.09', '$0.09'],
  ['-$1,234', '$-1234'],
  ['$-5', '$-5'],
  ['￥ 5', '¥5'],
  ['5 €', '€5'],
  ['\u22125.9 %', '%-5.9'],
  ['\u22120.5e\u20133', '-0.0005'],
  ['0.3‰', '‰0.3'],
  // None
  ...['', '-', '.', '1e', '0x10', '10x', '12O', '1,2', '0,125', '12,34,567', '--5', '1e999', 'Infinity'].map(
    (text) => [text, null] as const,
  ),
  ...['2024-01-01', '12:30', '1.2.3', '2002|100', '5$5'].map((text) => [text, null] as const),
  // Parts of a code or of a list
  ...['110 00', '020 123', '12 34 56', '1,234 567', '255 0 0'].map((text) => [text, null] as const),
])('reads %j as %j', (text, number) => {
  expect(read(text)).toBe(number);
});

it('reads decimal commas where the column has them', () => {
  const texts = ['1,5', '1,234', '1.234', '1.234.567,89 €', '1\u202f234,5', '12.50', '1,2,3', '1,234.5'];
  expect(texts.map((text) => read(text, ','))).toEqual([
    ...['1.5', '1.234', '1234', '€1234567.89', '1234.5', '12.5', null, null],
  ]);
});

it.each([
  ['.', ';', ['1,234', '5,678']],
  [',', ';', ['1,234', '12', '5,67', 'ca. 5, evtl. 6']],
  [',', ';', ['0,125']],
  ['.', ';', ['1,2', '1,2,3']],
  ['.', ';', ['Smith, John', 'York, UK']],
  // Points of a map, say.
  ['.', ',', ['1,2', '30,45']],
  [',', ',', ['1,2', '30,05']],
  [',', ',', ['1,2', '5,99 €']],
  [',', ',', ['1,2', '1.234,5']],
  [',', ',', ['1,2', '1 234,5']],
] as const)('finds the decimal mark %j, in cells parted by %j, of %j', (mark, delim, texts) => {
  expect(decimalMarkOf(texts, delim)).toBe(mark);
});

it.each([
  ['5', '5.00', true],
  ['1,234', '1234', true],
  ['$5', '5', false],
  ['$5', '€5', false],
  ['9.1e-31', '1.7e-27', false],
  ['0.1', '0.10000000000000001', true],
  ['1.11111111111111', '1.1111111111111112', true],
  ['1.00000000000001', '1', false],
  // As doubles they are equal.
  ['12345678901234567890', '12345678901234567891', false],
])('knows whether %j and %j are the same', (a, b, same) => {
  expect(isSameAmount(readAmount(a)!, readAmount(b)!)).toBe(same);
});

it('tells codes by their zeros', () => {
  const texts = ['007', '-00.5', '0', '0.5', '100'];
  expect(texts.filter((text) => hasLeadingZeros(readAmount(text)!))).toEqual(['007', '-00.5']);
});

it('knows the words for what is missing', () => {
  const words = ['NA', ' n/a ', '#N/A', 'NaN', 'null', '-', '--', '—', '**', '.', '..', '\\N'];
  expect([...words, 'Nan Goldin', '12O', '0', '...', 'N'].filter(isMissing)).toEqual(words);
});

it.each([
  [
    ['1', '2', '3', '4', 'x'],
    [1, 2, 3, 4, null],
  ],
  [['1', '2', '3', 'x'], null],
  [
    ['NA', 'NA', '', '$1,204.50', 'NA'],
    [null, null, null, 1204.5, null],
  ],
  [
    ['1,5', '1,234'],
    [1.5, 1.234],
  ],
  [['NA', 'DE', 'FR'], null],
  [['NA', '-'], null],
  [['', ' '], null],
])('takes %j for numbers when four of five are that are not missing', (texts, numbers) => {
  const found = numbersOf(texts);
  expect(found && Array.from(found, (each) => (Number.isNaN(each) ? null : each))).toEqual(numbers);
});
