import { describe, expect, it } from 'vitest';
import { extractLines, replacePreview, streamFilter } from './filter.ts';
import { temporaryFile } from './test-support.ts';

const sliceBytes = 1000;

describe('filter', () => {
  it.each([
    ['a\nb\n', 'b', [1], 2],
    ['a\nb', 'b', [1], 2],
    ['a\nb', { text: 'B', ignoreCase: true }, [1], 2],
    ['bb b\n\nb', { text: '^$', mode: 'regex' }, [1], 3],
    ['', 'b', [], 0],
  ])('%j for %j', async (content, query, lines, totalLines) => {
    const result = await streamFilter(temporaryFile(content), query);
    expect(result).toMatchObject({ totalLines, error: null });
    expect([...result.lines]).toEqual(lines);
  });

  it('holds any number of lines, in order', async () => {
    const path = temporaryFile('x\ny\n'.repeat(150_000));
    const { lines, totalLines } = await streamFilter(path, 'y', { sliceBytes: 50_000 });
    expect(totalLines).toBe(300_000);
    expect(lines).toHaveLength(150_000);
    expect(lines.every((line, i) => line === i * 2 + 1)).toBe(true);
  });
});

describe('extract', () => {
  const path = () => temporaryFile('hit 一\r\nmiss\n'.repeat(500));

  it('collects the first lines and counts all', async () => {
    const result = await extractLines(path(), 'hit', { limit: 150, sliceBytes });
    expect(result).toMatchObject({ total: 500, truncated: true, error: null });
    expect(result.lines).toHaveLength(150);
    expect(result.lines[149]).toEqual({ line: 298, text: 'hit 一\r' });
    expect(await extractLines(path(), 'hit', { limit: 500 })).toMatchObject({ total: 500, truncated: false });
  });

  it('stops collecting behind the line that reaches the size', async () => {
    const result = await extractLines(path(), 'hit', { maxBytes: 13, sliceBytes });
    expect(result.lines).toHaveLength(3);
    expect(result).toMatchObject({ total: 500, truncated: true });
  });
});

describe('replacement preview', () => {
  it('shows the first changed lines and counts the whole file', async () => {
    const path = temporaryFile('a1a\nb\n'.repeat(600));
    const result = await replacePreview(path, { text: 'a(\\d)?', mode: 'regex' }, '[$1]', { sliceBytes });
    expect(result).toMatchObject({ lines: 600, occurrences: 1200, truncated: true, error: null });
    expect(result.samples).toHaveLength(500);
    expect(result.samples[499]).toEqual({ line: 998, before: 'a1a', after: '[1][]', count: 2 });
  });

  it('replaces every match of a line, however many there are', async () => {
    const result = await replacePreview(temporaryFile('a'.repeat(5000)), 'a', 'b');
    expect(result).toMatchObject({ occurrences: 5000, samples: [{ after: 'b'.repeat(5000) }] });
  });

  it('answers with the message of a broken expression', async () => {
    const broken = { text: '(', mode: 'regex' };
    const path = temporaryFile('a');
    for (const answer of [
      streamFilter(path, broken),
      extractLines(path, broken),
      replacePreview(path, broken, ''),
    ]) {
      expect((await answer).error).toContain('Invalid regular expression');
    }
  });
});
