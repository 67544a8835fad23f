/*
 * Checks the rows that alignLines makes of two texts. Small cases spell out the whole result;
 * random texts are held to rules instead, since their rows aren't known beforehand; long texts are
 * judged by their totals and by whether the alignment gave up. The helpers unpack the runs into
 * single rows first, so the small and the random cases look at lines rather than at how runs are
 * stored.
 */
import { describe, expect, it } from 'vitest';
import { type AlignOptions, alignLines } from './align.ts';
import { MAX_ALIGN_LINES } from './alignment-limits.ts';
import { normalizeLine } from './ignore.ts';
import { type DiffRuns, readRuns, statsOf, totalOf } from './runs.ts';
import { mostInCommon, randomFrom } from './test-support.ts';

const allOf = (runs: DiffRuns) => readRuns(runs, 0, totalOf(runs));

const rowsOf = (a: readonly string[], b: readonly string[], options?: AlignOptions) => {
  const { runs } = alignLines(a, b, options);
  // Line numbers count from 0, so only null may turn into a dash: with || the first line of a text
  // would look absent.
  return allOf(runs).map(({ status, a: inA, b: inB }) => `${status} ${inA ?? '-'} ${inB ?? '-'}`);
};

describe('aligning lines', () => {
  // Each case holds both texts, the options and the rows. For p, blank, q against p, new, blank,
  // q, putting the blanks back first gives a removed 1, an added 1 and an added 2; the blanks at
  // the lower end of that gap are equal, so they become "equal 1 2" and only "added - 1" is left.
  it.each<[string[], string[], AlignOptions, string[]]>([
    [[], [], {}, []],
    [[], ['p', ''], {}, ['added - 0', 'added - 1']],
    [['p', 'q'], ['q', 'p'], {}, ['removed 0 -', 'equal 1 0', 'added - 1']],
    [['x', 'x'], ['x'], {}, ['equal 0 0', 'removed 1 -']],
    // A blank line follows the line before it, and is never changed.
    [['p', '', 'q'], ['p', 'q'], {}, ['equal 0 0', 'removed 1 -', 'equal 2 1']],
    [['', 'p'], ['p'], {}, ['removed 0 -', 'equal 1 0']],
    [['p', '', 'q'], ['p', '  ', 'q'], {}, ['equal 0 0', 'removed 1 -', 'added - 1', 'equal 2 2']],
    [['p', '', 'q'], ['p', '  ', 'q'], { ignore: 'whitespace' }, ['equal 0 0', 'equal 1 1', 'equal 2 2']],
    [['p', '', 'q'], ['p', '  ', 'q'], { blankLines: 'content' }, ['equal 0 0', 'changed 1 1', 'equal 2 2']],
    // It has stayed where something was put or taken away right above it.
    [['p', '', 'q'], ['p', 'new', '', 'q'], {}, ['equal 0 0', 'added - 1', 'equal 1 2', 'equal 2 3']],
    [
      ['p', 'old', '', 'q', ''],
      ['p', '', 'q', 'new', ''],
      {},
      ['equal 0 0', 'removed 1 -', 'equal 2 1', 'equal 3 2', 'added - 3', 'equal 4 4'],
    ],
    // Lines that are alike belong together, whatever was put between them.
    [
      ['alpha beta gamma', 'delta epsilon'],
      ['new line', 'alpha beta gamma zeta', 'delta epsilon eta'],
      {},
      ['added - 0', 'changed 0 1', 'changed 1 2'],
    ],
    [['one two'], ['one three', 'one four'], {}, ['changed 0 0', 'added - 1']],
    [['床前明月光'], ['疑是地上霜', '床前看月光'], {}, ['added - 0', 'changed 0 1']],
    [['aa', 'bb'], ['cc'], {}, ['changed 0 0', 'removed 1 -']],
    [['aa', 'bb'], ['x aa', 'x bb'], { pairing: 'position' }, ['changed 0 0', 'changed 1 1']],
    // Beyond a limit a stretch is replaced; what surrounds it is still known.
    [['p', 'a', 'q'], ['p', 'b', 'q'], { maxDistance: 0 }, ['equal 0 0', 'changed 1 1', 'equal 2 2']],
  ])('%j with %j %j', (a, b, options, expected) => {
    expect(rowsOf(a, b, options)).toEqual(expected);
  });

  it('compares lines without their ending, and without what is ignored', () => {
    expect(normalizeLine('a b\t\u3000c\r\r')).toBe('a b\t\u3000c');
    // Each setting leaves the other difference alone: "whitespace" keeps the capital, "case" keeps
    // the space.
    expect(normalizeLine('A b\t\u3000c\r', 'whitespace')).toBe('Abc');
    expect(normalizeLine('A b\r', 'case')).toBe('a b');
  });

  it('keeps every line of both texts in order, finds all they have in common, and says when it gave up', () => {
    const random = randomFrom(7);
    for (let run = 0; run < 400; run++) {
      const words = ['', ' ', 'a', 'b', 'c', 'a b', 'b c d', '}', 'return x;'];
      const a = Array.from({ length: random(40) }, () => words[random(words.length)]!);
      // B is made from A by dropping a line or putting one before it, so the two stay related and
      // have long common stretches as well as gaps.
      const b = a.flatMap((line) => {
        const edit = random(6);
        return edit === 0 ? [] : edit === 1 ? [words[random(words.length)]!, line] : [line];
      });
      // Every fifth run may take only 50 steps, so the rules for rows are also tested where the
      // search may have to stop early.
      const options: AlignOptions = {
        blankLines: run % 2 ? 'content' : 'separator',
        work: { remaining: run % 5 ? 1e6 : 50 },
      };
      const { runs, truncated } = alignLines(a, b, options);
      const all = allOf(runs);
      expect(all.flatMap((row) => row.a ?? [])).toEqual([...a.keys()]);
      expect(all.flatMap((row) => row.b ?? [])).toEqual([...b.keys()]);
      const equal = all.filter(({ status }) => status === 'equal');
      // Nothing is ignored here, so rows with the same text on both sides must be exactly the
      // equal ones: a changed row may not hold two equal lines.
      const readSame = all.filter((row) => row.a !== null && row.b !== null && a[row.a] === b[row.b]);
      expect(readSame).toEqual(equal);
      // Anchors are lines that stand once on each side: cutting there may cost a common line, never add one.
      if (options.blankLines === 'content') expect(equal.length).toBeLessThanOrEqual(mostInCommon(a, b));
      if (run % 5) expect(truncated).toBe(false);
    }
  });

  it('takes long texts apart at lines that stand once, and at windows where none does', () => {
    const unique = Array.from({ length: 200_000 }, (_, line) => `line ${line}`);
    const edited = unique.map((line, at) => (at % 20_000 === 7 ? `${line} edited` : line));
    edited.splice(100_000, 1);
    const { runs, truncated } = alignLines(unique, edited);
    expect([truncated, statsOf(runs)]).toMatchObject([
      false,
      { equal: 199_989, changed: 10, removed: 1, added: 0 },
    ]);

    // Few different lines, none of them unique; far too many edits for one search.
    const random = randomFrom(3);
    const dialogue = Array.from({ length: 20_000 }, () => `“${random(12)}”`);
    // One line in 16 goes, 20000 / 16 = 1250 in all, more than the 1000 edits one search may find.
    // The 15 lines between two gaps still hold whole windows of eight to cut at.
    const other = dialogue.flatMap((line, at) => (at % 16 === 5 ? [] : [line]));
    const windows = alignLines(dialogue, other);
    expect(windows.truncated).toBe(false);
    expect(statsOf(windows.runs)).toMatchObject({ removed: 1250, added: 0, changed: 0 });
  });

  it('refuses what its callers have to bring in smaller pieces', () => {
    // One line above the limit on one side is enough, even against an empty text.
    const lines = new Array(MAX_ALIGN_LINES + 1).fill('');
    expect(() => alignLines(lines, [])).toThrow('对比差异区间单侧上限 500000 行，当前 500001 行');
  });
});
