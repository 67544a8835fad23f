/*
 * Checks searches and replacement scans over whole files against a simple reference that cuts,
 * decodes and matches each line by itself. Scans are cut into random slices, batches and
 * interrupted calls, each going on at the point where the last one stopped, and the joined hits
 * must equal the reference. Further tests pin down exact resume points, batch sizes, waiting for
 * the listener, and what comes back for broken queries, missing files, shrinking files and lines
 * too long for a string.
 */
import { appendFileSync, readFileSync, truncateSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import type { HitBatch, ReplaceSample, SearchHit } from '../bridge/families/lines.ts';
import { type EncodingId, selectableEncodings } from '../core/text/encodings.ts';
import { V8_MAX_STRING_CHARS } from '../core/text/large-file-limits.ts';
import { compileQuery, findMatches, type QueryLike } from '../core/text/query.ts';
import { bytePositions } from './character-bytes.ts';
import { decode } from './decoder.ts';
import { LineIndex } from './line-index.ts';
import { type ScanOptions, scanAllHits, scanAllReplaceSamples, streamSearch } from './search.ts';
import { randomBytes, randomNumbers, temporaryFile } from './test-support.ts';

/** Every line by itself: cut at its line feed, decoded, matched. */
function naiveHits(path: string, query: QueryLike, encoding: EncodingId): SearchHit[] {
  const bytes = readFileSync(path);
  const compiled = compileQuery(query, encoding);
  const hits: SearchHit[] = [];
  for (let line = 0, from = 0; from < bytes.length; line++) {
    // The last line may lack a line feed and then ends with the file. A line feed at the very end
    // starts no further line, since `from` then equals the length.
    const lineFeed = bytes.indexOf(10, from);
    const to = lineFeed < 0 ? bytes.length : lineFeed;
    // The line feed is decoded with its line and removed afterwards, so an incomplete character at
    // the end is followed by the same byte as in the file.
    const text = decode(bytes.subarray(from, to + 1), encoding).replace(/\n$/, '');
    // Matches are found at character positions, but hits are told in bytes of the file.
    const positionOf = bytePositions({ bytes, from, to }, text.length, encoding);
    for (const { start } of findMatches(text, compiled)) hits.push({ line, byte: positionOf(start) });
    from = to + 1;
  }
  return hits;
}

async function collect(path: string, query: QueryLike, options: ScanOptions<HitBatch> = {}) {
  const batches: HitBatch[] = [];
  const summary = await scanAllHits(path, query, { ...options, onBatch: (batch) => batches.push(batch) });
  const hits = batches.flatMap((batch) => batch.hits);
  // The running count of the scan has to agree with the hits that were really delivered.
  expect(summary.matched).toBe(hits.length);
  return { summary, hits, batches };
}

const QUERIES: QueryLike[] = [
  'aa',
  'error',
  { text: 'ERROR', ignoreCase: true },
  { text: 'a{1,2}|错.', mode: 'regex' },
  '错误',
];

describe('whole-file search', () => {
  it.each(selectableEncodings())(
    'finds in %s what each line by itself holds, however it is cut',
    async (encoding) => {
      const path = temporaryFile(randomBytes(30_000, 17));
      const next = randomNumbers(6);
      for (const query of QUERIES) {
        const expected = naiveHits(path, query, encoding);
        expect((await collect(path, query, { encoding })).hits).toEqual(expected);

        const page = await streamSearch(path, query, { encoding, limit: 1 + next(20) });
        const hits = [...page.hits];
        // The first page is the first piece; the scans below take up where it ended.
        let point = { fromByte: page.nextByte!, fromLine: page.nextLine! };
        for (let done = false; !done; ) {
          let slices = next(6);
          const part = await collect(path, query, {
            encoding,
            ...point,
            sliceBytes: 1 + next(3000),
            batchHits: 1 + next(30),
            // With `slices` at 2 it answers false three times and then true, so each part breaks
            // off at another place.
            shouldAbort: () => slices-- < 0,
          });
          hits.push(...part.hits);
          done = part.summary.done;
          // A part either reaches the end or was cut off by `shouldAbort`; there is no third way
          // out.
          expect(part.summary.aborted).toBe(!done);
          point = { fromByte: part.summary.nextByte, fromLine: part.summary.nextLine };
        }
        expect(hits).toEqual(expected);
      }
    },
  );

  it('never overlaps hits where one read ends and the next begins', async () => {
    // Hits lie at 0, 4, 8 and so on, 786,432 in all, and the one `a` left over is no hit. A search
    // that began anew at the border of a read would shift or overlap them.
    const { hits } = await collect(temporaryFile('a'.repeat(3 * 1024 * 1024 + 1)), 'aaaa');
    expect(hits).toHaveLength((3 * 1024 * 1024) / 4);
    expect(hits.every(({ byte }, i) => byte === i * 4)).toBe(true);
  });

  it.each([
    ['x\nx x\nx\n', 3, 'x', { hits: 3, truncated: true, nextByte: 6, nextLine: 2 }],
    ['x\nx x\n', 3, 'x', { hits: 3, truncated: false, nextByte: 6, nextLine: 2 }],
    [
      'x x x x\nno',
      3,
      { text: 'X', ignoreCase: true },
      { hits: 4, truncated: true, nextByte: 8, nextLine: 1 },
    ],
    ['x x x x', 3, { text: 'X', ignoreCase: true }, { hits: 4, truncated: false, nextByte: 7, nextLine: 1 }],
    ['', 3, 'x', { hits: 0, truncated: false, nextByte: 0, nextLine: 0 }],
  ])('gives a first page of %j', async (content, limit, query, { hits, ...end }) => {
    const page = await streamSearch(temporaryFile(content), query, { limit });
    expect(page).toMatchObject({ ...end, error: null });
    expect(page.hits).toHaveLength(hits);
  });

  it('keeps batches within their size, but never cuts a decoded line', async () => {
    const path = temporaryFile('ab ab ab\nab\nab ab\n');
    const sizes = async (query: QueryLike) =>
      (await collect(path, query, { batchHits: 2, sliceBytes: 0 })).batches.map((batch) => batch.hits.length);
    // A `sliceBytes` of 0 counts as 1, which gives each line its own slice. The 3 hits of the
    // first line are split into 2 and 1, and the lone hit of the second line is not joined to
    // them.
    expect(await sizes('ab')).toEqual([2, 1, 1, 2]);
    // Here the first line stays whole, though its 3 hits exceed the batch size of 2.
    expect(await sizes({ text: 'ab', ignoreCase: true })).toEqual([3, 1, 2]);
    // One decoded line gives at most 1000 hits, even if it holds 1500 matches.
    expect(
      (await collect(temporaryFile('a'.repeat(1500)), { text: 'A', ignoreCase: true })).hits,
    ).toHaveLength(1000);
  });

  it('goes no further than its listener keeps up', async () => {
    let listening = 0;
    const { done } = await scanAllHits(temporaryFile('a\n'.repeat(50)), 'a', {
      batchHits: 5,
      onBatch: async () => {
        // Would be 2 if the scan called again before the promise of the last call had resolved.
        expect(++listening).toBe(1);
        await new Promise((resolve) => setTimeout(resolve, 2));
        listening--;
      },
    });
    expect([done, listening]).toEqual([true, 0]);
  });

  it('answers for a query, a file and a point that give nothing', async () => {
    const path = temporaryFile('abc\n');
    // The end of the file: 4 bytes, with one line feed passed.
    const point = { fromByte: 4, fromLine: 1 };
    const nothing = { matched: 0, nextByte: 4, nextLine: 1, aborted: false };
    expect((await collect(path, 'a', point)).summary).toMatchObject({ ...nothing, done: true, error: null });
    expect((await collect(path, '', point)).summary).toMatchObject({ ...nothing, done: false, error: null });
    const broken = { text: '[a-', mode: 'regex' };
    expect((await collect(path, broken, point)).summary.error).toContain('Invalid regular expression');
    expect((await streamSearch(path, broken)).error).toContain('Invalid regular expression');
    // A scan puts the failure into its summary as a sentence for the user, while `streamSearch`
    // rejects with the system's own error.
    expect((await collect(`${path}.none`, 'a')).summary.error).toContain('不在原位置');
    await expect(streamSearch(`${path}.none`, 'a')).rejects.toThrow('ENOENT');
  });

  it('passes over a line that no text can hold, and says so', async () => {
    const path = temporaryFile('ab\n');
    // Lengthens the file with zero bytes. The second line begins at byte 3 and gets
    // `V8_MAX_STRING_CHARS + 7` of them, too many for one string.
    truncateSync(path, V8_MAX_STRING_CHARS + 10);
    appendFileSync(path, '\nab\n');
    const { summary, hits } = await collect(path, { text: 'AB', ignoreCase: true });
    expect(hits).toEqual([
      { line: 0, byte: 0 },
      { line: 2, byte: V8_MAX_STRING_CHARS + 11 },
    ]);
    // The skipped line is reported by its number counted from 1, yet the scan counts as done
    // because it reached the end.
    expect(summary).toMatchObject({ done: true, error: expect.stringContaining('第 2 行') });
    const index = new LineIndex(path);
    index.build();
    expect(index.readLinesAt([0, 2])).toEqual(['ab', 'ab']);
    expect(() => index.readLine(1)).toThrow('第 2 行');
    index.close();
  });

  it('ends early, without an error, when the file becomes shorter', async () => {
    const path = temporaryFile('abc\n'.repeat(1000));
    const { summary } = await collect(path, 'abc', {
      sliceBytes: 400,
      // Used as a hook into the running scan: it cuts the file to 1000 bytes, which is 250 lines
      // of 4, and answers false so that nothing is aborted.
      shouldAbort: () => {
        truncateSync(path, 1000);
        return false;
      },
    });
    expect(summary).toMatchObject({ matched: 250, nextByte: 1000, done: false, aborted: false, error: null });
  });
});

describe('replacement scan', () => {
  it('streams every changed line once, in two calls as in one', async () => {
    // 14 bytes; the lines begin at bytes 0, 5, 7, 8 and 11.
    const path = temporaryFile('aa b\nc\n\na\r\nxax');
    const samples: ReplaceSample[] = [];
    const scan = (fromByte: number, fromLine: number, slices: number) =>
      scanAllReplaceSamples(path, { text: '(a)', mode: 'regex' }, '<$1>', {
        fromByte,
        fromLine,
        batchHits: 1,
        sliceBytes: 4,
        // Starting at 2, the third question aborts. Starting at -1, the count only moves away from
        // 0, so the scan runs to its end.
        shouldAbort: () => slices-- === 0,
        onBatch: (batch) => samples.push(...batch.samples),
      });
    const first = await scan(0, 0, 2);
    expect(first).toMatchObject({ lines: 1, occurrences: 2, sampled: 1, done: false, aborted: true });
    const second = await scan(first.nextByte, first.nextLine, -1);
    // Counts start afresh in each call: these are the two lines behind the resume point, not all
    // three.
    expect(second).toMatchObject({ lines: 2, occurrences: 2, done: true, aborted: false, nextByte: 14 });
    expect(samples).toEqual([
      { line: 0, before: 'aa b', after: '<a><a> b', count: 2 },
      { line: 3, before: 'a\r', after: '<a>\r', count: 1 },
      { line: 4, before: 'xax', after: 'x<a>x', count: 1 },
    ]);
  });

  it('sends no more text at once than a window takes, and of a huge line the place of its first change', async () => {
    const line = '-'.repeat(10_000);
    const path = temporaryFile(`${`${line}a\n`.repeat(200)}${line.repeat(500)}aba${line.repeat(500)}`);
    const batches: (readonly ReplaceSample[])[] = [];
    await scanAllReplaceSamples(path, 'a', '!', { onBatch: ({ samples }) => batches.push(samples) });
    // The 200 shorter lines hold 2,000,200 characters together, so they have to be spread over
    // several batches.
    const sizes = batches.map((samples) => samples.reduce((sum, each) => sum + each.before.length, 0));
    expect(Math.max(...sizes)).toBeLessThan(300_000);
    expect(batches.flat()).toHaveLength(201);
    const { before, after } = batches.at(-1)!.at(-1)!;
    // Without the dashes only the change and its surroundings remain; the ellipses show that the
    // huge line was cut on both sides.
    expect([before, after].map((text) => text.replaceAll('-', ''))).toEqual(['…aba…', '…!b!…']);
  });
});
