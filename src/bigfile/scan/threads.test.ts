/*
 * Runs real scans through worker threads and checks that they answer as the calling thread does,
 * and that a hanging expression costs only its own scan. The worker is bundled once into a folder
 * named after the process, and that has to happen before a runner can start. The first two tests
 * share a runner of three threads; the others start and close their own, as they need a different
 * patience.
 */
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { watForBundler } from '../../../scripts/wat.mjs';
import type { SearchHit } from '../../bridge/families/lines.ts';
import { replaceToFile } from '../copies.ts';
import { extractLines, streamFilter } from '../filter.ts';
import { scanAllHits, streamSearch } from '../search.ts';
import { randomBytes, temporaryFile, temporaryFolder } from '../test-support.ts';
import { type ScanThreads, startScanThreads } from './threads.ts';

/**
 * Far below the default of 10,000 ms, so that the test with the runaway expression waits only
 * about a second for its end.
 */
const STALL_MS = 1000;
/** Takes longer than the age of the universe on a line of many a's and a b. */
const RUNAWAY = { text: '^(a+)+$', mode: 'regex' };
/**
 * The `b` makes the match fail, but only after the ways to split 60 a's into groups have been
 * tried, 2^59 of them.
 */
const HOPELESS = `${'a'.repeat(60)}b`;

describe('scan threads', () => {
  // Packages that are loaded at first use are looked for from where the script lies.
  const script = join(import.meta.dirname, `../../../build/test-${process.pid}/scan.worker.mjs`);
  let runner: ScanThreads;

  beforeAll(async () => {
    const entry = join(import.meta.dirname, 'scan.worker.ts');
    await build({
      entryPoints: [entry],
      outfile: script,
      bundle: true,
      format: 'esm',
      platform: 'node',
      plugins: [watForBundler],
    });
    runner = startScanThreads({ script, threads: 3, stallMs: STALL_MS });
  });
  afterAll(async () => {
    await runner.close();
    rmSync(dirname(script), { recursive: true, force: true });
  });

  it('answer as this thread does', async () => {
    const path = temporaryFile(randomBytes(50_000, 23));
    const query = { text: 'ERR|误', mode: 'regex', ignoreCase: true };
    // Slices of 2000 bytes cut the 50,000 into about 25, so several threads have work at once and
    // their results must come back in file order.
    const options = { encoding: 'gb18030', sliceBytes: 2000 } as const;
    const answers = async (threads: { runner?: ScanThreads }) => {
      const hits: SearchHit[] = [];
      const all = { ...options, ...threads };
      const page = await streamSearch(path, query, all);
      const summary = await scanAllHits(path, query, {
        ...all,
        onBatch: (batch) => hits.push(...batch.hits),
      });
      const filter = await streamFilter(path, query, all);
      const extract = await extractLines(path, query, { ...all, limit: 50 });
      const copy = await replaceToFile(path, query, '!', join(temporaryFolder(), 'copy'), {
        ...all,
        onlyLines: [7, 200],
      });
      // `ms` differs from run to run, so it becomes 0 on both sides before they are compared.
      return [hits, ...[page, summary, filter, extract, copy].map((answer) => ({ ...answer, ms: 0 }))];
    };
    expect(await answers({ runner })).toEqual(await answers({}));
  });

  it('end an expression that never ends, with the hits before it and while others go on', async () => {
    const path = temporaryFile(`aaa\n${'x\n'.repeat(100)}${HOPELESS}\naaa\n`);
    let ended = false;
    const runaway = scanAllHits(path, RUNAWAY, { runner, sliceBytes: 20 }).finally(() => {
      ended = true;
    });
    expect((await streamFilter(path, 'x', { runner })).lines).toHaveLength(100);
    // The filter has answered while the other scan still keeps a thread busy.
    expect(ended).toBe(false);
    const summary = await runaway;
    // The one match is the first `aaa`. The `aaa` behind the hanging line is not reached, as the
    // scan stops at the slice that failed.
    expect(summary).toMatchObject({ matched: 1, done: false, aborted: false });
    expect(summary.error).toBe('这个正则表达式运算量过大，请改写后再试');
    await expect(streamSearch(path, RUNAWAY, { runner })).rejects.toThrow('运算量过大');
  });

  it('have all the time that a plain text in a huge line takes', async () => {
    const path = temporaryFile('ab'.repeat(500_000));
    // Patience is limited for regex queries only. This one is plain text, so even 1 ms ends
    // nothing.
    const hasty = startScanThreads({ script, threads: 1, stallMs: 1 });
    const query = { text: 'B', ignoreCase: true };
    const { occurrences } = await replaceToFile(path, query, 'c', join(temporaryFolder(), 'copy'), {
      runner: hasty,
    });
    expect(occurrences).toBe(500_000);
    await hasty.close();
  });

  it('are freed at once when a hanging scan is cancelled', async () => {
    const path = temporaryFile(`${HOPELESS}\n`);
    // Keeps the default patience of 10 seconds. The thread is ended sooner, once its heartbeat has
    // stood still for 200 ms and `shouldAbort` answers true.
    const patient = startScanThreads({ script, threads: 1 });
    const started = performance.now();
    const shouldAbort = () => performance.now() - started > 100;
    const summary = await scanAllHits(path, RUNAWAY, { runner: patient, shouldAbort });
    expect(summary).toMatchObject({ matched: 0, nextByte: 0, done: false, aborted: true, error: null });
    expect(performance.now() - started).toBeLessThan(20_000);
    await patient.close();
  });
});
