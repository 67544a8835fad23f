import { expect, it } from 'vitest';
import { totalsOf } from './totals.ts';

it('counts cells, and adds up what is a number as a whole', () => {
  const cells = ['', ' ', 'abc', '1', '2.5', '1e999', '2002|100', '-', 'NA', '12O'];
  expect(totalsOf([cells.slice(0, 5), cells.slice(5)], [])).toEqual({
    ...{ count: 10, empty: 2, numeric: 2 },
    figures: { sum: '3.5', average: '1.75', least: '1', greatest: '2.5' },
  });
  expect(totalsOf([['x', '']], [])).toEqual({ count: 2, empty: 1, numeric: 0, figures: null });
});

it.each([
  [['52,691,205', '31370'], '52722575', '31370'],
  [['0.1', '0.2'], '0.3', '0.1'],
  [['5.6e-27', '1e-27'], '6.6e-27', '1e-27'],
  [['-$2.50', '$1,000'], '$997.5', '-$2.5'],
  [['5.9%', '−6.1 %'], '-0.2%', '-6.1%'],
  [['9007199254740993', '2'], '9007199254740995', '2'],
  [['1234567890123456789'], '1234567890123456789', '1234567890123456789'],
  [['$5', '€5'], undefined, undefined],
  [['5%', '5'], undefined, undefined],
])('adds %j up to %j', (cells, sum, least) => {
  const { figures } = totalsOf([cells], []);
  expect([figures?.sum, figures?.least]).toEqual([sum, least]);
});

it('reads each column with its own decimal mark', () => {
  expect(totalsOf([['1,234', '1,234']], ['.', ',']).figures?.sum).toBe('1235.234');
});
