import { expect, it } from 'vitest';
import type { ScanSummary } from '../../bridge/families/lines.ts';
import { normalizeQuery } from '../../core/text/query.ts';
import { createFullScan, type ScanEnd, type ScanHost } from './all-hits.ts';

const QUERY = normalizeQuery('ERROR');

/** A page with 500 hits of the first page, and a main process that does what the test says. */
function scanning() {
  let held = 500;
  let queryId = 'plain:s:ERROR';
  let excess: number | null = null;
  let push: Parameters<ScanHost['koviReader']['on']>[1] = () => {};
  const jobs: { id: string; from: number; end(summary: Partial<ScanSummary>): void; fail(): void }[] = [];
  const canceled: string[] = [];
  const ends: ScanEnd[] = [];
  const timers = new Set<() => void>();

  const scan = createFullScan({
    koviReader: {
      on: (_channel, listener) => {
        push = listener as typeof push;
        return () => {};
      },
      bigfile: {
        scanAll: (_path, _query, { jobId = '', fromByte = 0 } = {}) =>
          new Promise((resolve, reject) => {
            const end = (summary: Partial<ScanSummary>) => resolve(summary as ScanSummary);
            jobs.push({ id: jobId, from: fromByte, end, fail: () => reject(new Error('gone')) });
          }),
        scanAllCancel: async (jobId) => {
          canceled.push(jobId);
          return { ok: true };
        },
      },
    },
    memory: { excess: async () => excess },
    path: () => '/app.log',
    rowsName: () => undefined,
    queryId: () => queryId,
    held: () => held,
    add: (hits) => {
      held += hits.length;
    },
    started() {},
    progressed() {},
    repaint() {},
    ended: (end) => void ends.push(end),
    after(_ms, act) {
      timers.add(act);
      return () => timers.delete(act);
    },
  });
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  return {
    scan,
    jobs,
    canceled,
    ends,
    held: () => held,
    type: (id: string) => {
      queryId = id;
    },
    fillMemory: (kb: number | null) => {
      excess = kb;
    },
    async batch(count: number, jobId = jobs.at(-1)!.id) {
      const hits = Array.from({ length: count }, (_, line) => ({ line, byte: 0 }));
      push({ jobId, path: '/app.log', hits, matched: count, scanned: 1, totalBytes: 2 } as never);
      await settle();
    },
    async reply(summary: Partial<ScanSummary>) {
      jobs.at(-1)!.end({ matched: 0, nextByte: 0, nextLine: 0, aborted: false, error: null, ...summary });
      await settle();
    },
    passTime: () => {
      for (const act of [...timers]) act();
    },
    settle,
  };
}

it('is complete when it holds every hit that was reported, whichever comes last', async () => {
  const before = scanning();
  before.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
  await before.batch(447);
  await before.reply({ matched: 447 });
  expect(before.ends).toEqual([{ state: 'done', reached: { nextByte: 0, nextLine: 0 } }]);

  const after = scanning();
  after.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
  await after.reply({ matched: 447 });
  expect(after.ends).toEqual([]);
  await after.batch(447);
  expect(after.ends).toEqual([{ state: 'done', reached: { nextByte: 0, nextLine: 0 } }]);
});

it('never claims a count that it does not hold', async () => {
  const test = scanning();
  test.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
  await test.reply({ matched: 447 });
  test.passTime();
  expect(test.ends).toEqual([{ state: 'stopped' }]);
});

it.each([{ error: '文件已被其他程序改动' }, { aborted: true }] as { error?: string }[])(
  'keeps its hits when it is ended, and tells the reason: %o',
  async (end) => {
    const test = scanning();
    test.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
    await test.batch(10);
    await test.reply({ matched: 20, ...end });
    expect([test.ends, test.held()]).toEqual([[{ state: 'stopped', reason: end.error }], 510]);
  },
);

it('pauses when the memory is full, and goes on where the main process has stopped', async () => {
  const test = scanning();
  test.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
  test.fillMemory(800_000);
  await test.batch(10);
  expect(test.canceled).toEqual([test.jobs[0]!.id]);
  await test.reply({ matched: 12, aborted: true, nextByte: 70 });
  expect(test.ends).toEqual([]);
  await test.batch(2);
  const [end] = test.ends;
  expect(end).toMatchObject({ state: 'gated', usedKB: 800_000 });

  test.fillMemory(null);
  if (end?.state === 'gated') end.resume();
  expect(test.jobs[1]!.from).toBe(70);
  await test.batch(5);
  await test.reply({ matched: 5 });
  expect([test.ends.at(-1)?.state, test.held()]).toEqual(['done', 517]);
});

it('takes nothing more once something else was typed or searched', async () => {
  const test = scanning();
  test.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
  const [old] = test.jobs;
  test.type('plain:s:ERRORS');
  await test.batch(10);
  expect(test.held()).toBe(500);

  test.type('plain:s:ERROR');
  test.scan.stop();
  test.scan.start(QUERY, { nextByte: 9, nextLine: 1 });
  await test.batch(10, old!.id);
  old!.fail();
  await test.settle();
  expect([test.held(), test.ends, test.canceled]).toEqual([500, [], [old!.id]]);
});
