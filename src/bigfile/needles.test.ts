import { closeSync, openSync } from 'node:fs';
import { describe, expect, it, onTestFinished } from 'vitest';
import { type EncodingId, selectableEncodings } from '../core/text/encodings.ts';
import { compileQuery, findMatches, testLine } from '../core/text/query.ts';
import { walkLines } from './line-walker.ts';
import { exactNeedle, needlesOf } from './needles.ts';
import { requiredTexts } from './required-texts.ts';
import { randomBytes, temporaryFile } from './test-support.ts';

describe('texts that every match holds', () => {
  it.each([
    ['slow query', ['slow query']],
    ['cost=\\d+ms', ['cost=']],
    ['(\\d+) connections? refused', [' connection']],
    ['error|warn(ing)?|fatal', ['error', 'warn', 'fatal']],
    ['^\\[(?:ERROR|FATAL)\\] ', ['ERROR', 'FATAL']],
    ['(?<level>ERROR|FATAL): x', ['ERROR', 'FATAL']],
    ['ab+c', ['ab']],
    ['ab{2}', ['ab']],
    ['abc{0,3}d', ['ab']],
    ['a{b', ['a{b']],
    ['a(?=x)b(?!y)c', ['abc']],
    ['\\x41\\u4e2d\\.\\/', ['A中./']],
    ['订单号(已取消|关闭)', ['订单号']],
    ['a*', null],
    ['\\d{4}', null],
    ['error|\\d+', null],
    ['[abc]', null],
    ['x(y)\\1', null],
  ])('%j', (pattern, texts) => {
    expect(requiredTexts(pattern)).toEqual(texts);
  });
});

describe('needles', () => {
  const QUERIES = [
    ...['error', 'ab', '订单', 'é', '错误', '误', '\r', '\ufffd', '😀', 'a\nb', '￥', 'aa', 'r错'].flatMap(
      (text) => [{ text }, { text, ignoreCase: true }],
    ),
    ...[
      'err.r|订单',
      '(ab)+',
      '错.误',
      '^(错误|error)',
      'E[rx]ror',
      'a{2}',
      '\\u8ba2单',
      'aa\\b',
      '[^a]ab',
      '',
    ].map((text) => ({ text, mode: 'regex', ignoreCase: text.length % 2 === 0 })),
  ];

  it.each(selectableEncodings())('spare no matching line of random bytes in %s', (encoding: EncodingId) => {
    const fd = openSync(temporaryFile(randomBytes(30_000, 31)), 'r');
    onTestFinished(() => closeSync(fd));
    const source = { fd, size: 30_000 };
    let spared = 0;
    for (const spec of QUERIES) {
      const query = compileQuery(spec, encoding);
      const found = (needles?: ReturnType<typeof needlesOf>) => {
        const lines: number[] = [];
        walkLines(source, (text, line) => void (testLine(text, query) && lines.push(line)), {
          encoding,
          needles,
        });
        return lines;
      };
      const needles = needlesOf(query, encoding);
      if (needles) spared++;
      expect(found(needles), JSON.stringify(spec)).toEqual(found());
    }
    expect(spared).toBeGreaterThan(8);
  });

  it.each(['utf8', 'latin1'] as const)(
    'compare raw bytes in %s just where that equals the text',
    (encoding) => {
      const bytes = randomBytes(50_000, 8);
      const text = bytes.toString(encoding);
      for (const { text: wanted } of QUERIES) {
        const needle = exactNeedle(compileQuery(wanted, encoding), encoding);
        if (!needle) continue;
        const count = (part: string, whole: string) => whole.split(part).length - 1;
        const raw = Buffer.from(needle.bytes).toString('latin1');
        expect(count(raw, bytes.toString('latin1')), wanted).toBe(count(wanted, text));
      }
      expect(exactNeedle(compileQuery('€', 'latin1'), 'latin1')).toBeNull();
      expect(exactNeedle(compileQuery('\ufffd'), 'utf8')).toBeNull();
      expect(findMatches('a\nb', compileQuery('a\nb'))).toHaveLength(1);
    },
  );
});
