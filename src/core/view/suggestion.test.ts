/*
 * Tests the guess in three steps: single signals on samples of one line, the scores of whole
 * samples, and the offer made from them. The samples are built so that shares and scores land just
 * beside or exactly on a threshold. A change of a weight or limit in `suggestion.ts` therefore
 * shows here first.
 */
import { describe, expect, it } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { sniffContent, suggestPreset } from './suggestion.ts';

const repeat = (count: number, line: (i: number) => string) =>
  Array.from({ length: count }, (_, i) => line(i));
const sentence = (length: number) => `${'字'.repeat(length - 1)}。`;
/**
 * Lengths of 40 and 10 average 25 with a deviation of 15. That ratio of 0.6 is well above 0.35, so
 * the lines don't count as uniform and add nothing to the log side.
 */
const PROSE = repeat(100, (i) => sentence(i % 2 ? 40 : 10));

/** A sample of one line names every signal that the line shows. */
const signalsOf = (line: string) => sniffContent([line]).hits.filter((name) => name !== 'uniform-length');

// Among the near misses, an address counts only with a request after it, and a full stop only
// after eight words. The second quoted sentence has 6 Chinese characters in 12, not more than
// half, so it isn't dense.
it.each([
  ['[2026-09-14T19:43:34 x', ['timestamp']],
  ['  19:43:34.120 x', ['timestamp']],
  ['at 2026-09-14', []],
  ['WARNING x', ['level']],
  ['INFORMATION error', []],
  [' {"a": 1} ', ['json']],
  ['[http-nio-8080[12]] x', ['logger']],
  ['10.0.0.1 - "GET / HTTP/1.1"', ['ip']],
  ['GET 10.0.0.1', []],
  ['  at com.app.Main.run(Main.java', ['stack']],
  ['Caused by: x', ['stack']],
  ['“走吧！”他说……」', ['cjk-sentence']],
  ['他问：“谁说‘明天’？”', ['cjk-sentence']],
  ['“她喊：‘走吧！’”', ['cjk-sentence']],
  ['\u3000\u3000x', ['indent']],
  ['\u3000\u3000\u3000x', []],
  ['one two three four five six seven eight."', ['latin-sentence']],
  ['a b.', []],
  ['第十二章 x', ['chapter']],
  ['## x', ['chapter']],
  ['#### x', []],
  ['chapter 3', ['chapter']],
])('%s shows %j', (line, signals) => {
  expect(signalsOf(line)).toEqual(signals);
});

describe('two pairs in a row', () => {
  it('are found exactly where one expression for them finds them', () => {
    const naive = /\b\w+=("[^"]*"|\S+)\s+\w+=/;
    let seed = 1;
    // A fixed seed makes every run try the same lines. The product stays below 2 ** 53, so the
    // remainder is exact.
    const random = (below: number) => {
      seed = (seed * 48271) % 2147483647;
      return seed % below;
    };
    let found = 0;
    for (let i = 0; i < 3000; i++) {
      const line = repeat(4 + random(8), () => ['a=', 'b', '=', '"', ' '][random(5)]!).join('');
      const expected = naive.test(line);
      if (signalsOf(line).includes('kv') !== expected) expect.fail(JSON.stringify(line));
      found += Number(expected);
    }
    // Agreement would prove little if hardly any line held two pairs.
    expect(found).toBeGreaterThan(200);
  });

  it.each(['a=', 'a="', '1.1.1.1 ', '(a.', '。 ', '[1[1', 'a= '])(
    'and every other signal take time in proportion to a line of %j',
    (piece) => {
      // A few milliseconds; time that grows with the square of the length would be many seconds.
      const line = piece.repeat(2 ** 18 / piece.length);
      expect(processorMs(() => sniffContent([line]))).toBeLessThan(2000);
    },
  );
});

describe('sniffContent', () => {
  it('has no verdict without text', () => {
    const nothing = { form: 'log', confident: false, hits: [] };
    // The last sample has its prose behind 200 empty lines: the cut to `SNIFF_LINES` comes before
    // blank lines are dropped, so none of it is seen.
    for (const lines of [
      undefined,
      [],
      ['', ' \t', '\u3000'],
      [null, 3],
      [...repeat(200, () => ''), ...PROSE],
    ]) {
      expect(sniffContent(lines)).toEqual(nothing);
    }
  });

  // Both limits are exclusive. 5 of 50 is exactly 0.1 and scores nothing, 6 score 3 * 0.12 = 0.36;
  // 15 of 50 is exactly 0.3 and goes unnamed, 16 are named.
  it.each([
    [5, 'prose', []],
    [6, 'log', []],
    [15, 'log', []],
    [16, 'log', ['timestamp']],
  ])('%d dated lines in 50 make it %s', (count, form, hits) => {
    const lines = repeat(50, (i) => (i < count ? '2026-09-14' : '') + '-'.repeat(i % 2 ? 5 : 60));
    expect(sniffContent(lines)).toMatchObject({ form, hits });
  });

  it('knows a log', () => {
    // Scores 3 + 2 + 1 = 6 against 0, past the margin of 4.
    const lines = repeat(100, () => '2026-09-14 19:43:34 INFO started');
    expect(sniffContent(lines)).toEqual({
      form: 'log',
      confident: true,
      hits: ['timestamp', 'level', 'uniform-length'],
    });
  });

  it('calls a draw prose, without confidence', () => {
    const lines = repeat(50, (i) => '-'.repeat(i % 2 ? 5 : 60));
    expect(sniffContent(lines)).toMatchObject({ form: 'prose', confident: false });
  });
});

describe('suggestPreset', () => {
  it('offers the reading preset for prose', () => {
    expect(suggestPreset({ sampleLines: PROSE })).toEqual({
      text: '像是长篇正文 · 切到阅读排版',
      reason: '内容特征：cjk-sentence、cjk-dense',
    });
  });

  // Null is not the same as leaving the preset out, which means "plain". In the unsure sample half
  // the lines end a sentence and all are dense: 3 * 0.5 + 2 = 3.5, short of the margin of 4.
  it.each([
    ['in another preset', { sampleLines: PROSE, currentPreset: 'read' }],
    ['in no known preset', { sampleLines: PROSE, currentPreset: null }],
    ['once dismissed', { sampleLines: PROSE, dismissed: true }],
    ['without lines', { sampleLines: [] }],
    ['when unsure', { sampleLines: repeat(100, (i) => (i % 2 ? sentence(40) : '字'.repeat(10))) }],
  ])('stays silent %s', (_, context) => {
    expect(suggestPreset(context)).toBeNull();
  });
});
