/** Open files in the real application: several windows, one main process, the real bridge between them. */
import {
  closeSync,
  ftruncateSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { hasLinks } from '../../src/bigfile/test-system.ts';
import { removeFolder, shareApp, startApp } from '../harness.ts';
import { comesTo } from '../shell/window.ts';

/**
 * One application serves the tests that take windows from `running`; the test that ends its
 * application starts another for itself.
 */
const running = shareApp();
let folder: string;
beforeEach(() => {
  // The name holds a space and characters outside ASCII, so each path a test hands over carries
  // both.
  folder = mkdtempSync(path.join(tmpdir(), 'kovi 文件 '));
});
afterEach(() => removeFolder(folder));

/**
 * Numbers run from 0 to 19999, each on a line of its own that ends in a line feed.
 */
const LINES = 20_000;
const numbered = (label: string) => Array.from({ length: LINES }, (_, i) => `${label} ${i}\n`).join('');

/** Takes next to no place: the same lines after every 64 MiB, and nothing between. */
function sparseLog(gigabytes: number): { readonly file: string; readonly blocks: number } {
  const file = path.join(folder, 'big.log');
  // Sixteen blocks of 64 MiB make one GiB. With 11 hits in each block, a file of one gigabyte
  // gives the scan 16 × 11 = 176 hits.
  const blocks = gigabytes * 16;
  const text = Buffer.from(numbered('entry'));
  const fd = openSync(file, 'w');
  // Sets the full length before anything is written. Where the file system supports holes, the
  // gaps take no room on disk and read as zero bytes.
  ftruncateSync(fd, gigabytes * 1024 ** 3);
  // Writes at explicit offsets. The text is 228,890 bytes, far below 64 MiB, so blocks never
  // overlap, and the last one, at 960 MiB for one gigabyte, ends inside the length set above.
  for (let i = 0; i < blocks; i++) writeSync(fd, text, 0, text.length, i * 64 * 1024 ** 2);
  closeSync(fd);
  return { file, blocks };
}

it('reads on in one window while another scans a file of gigabytes', async () => {
  const { file, blocks } = sparseLog(1);
  const small = path.join(folder, 'small.log');
  writeFileSync(small, numbered('line'));
  const reader = await running.open();
  const scanner = await running.open();

  const open = await scanner.evaluate((file) => window.koviReader.reopen(file), file);
  expect(open).toMatchObject({ channel: 'indexed', bytes: 1024 ** 3, exact: false });
  await reader.evaluate((file) => window.koviReader.reopen(file), small);

  // Not awaited here: the promise stays open while the other window reads. The listener is
  // registered before `scanAll` starts, so no early push is missed.
  const scan = scanner.evaluate(async (file) => {
    const { bigfile, on } = window.koviReader;
    let pushed = 0;
    on('bigfile:scan-all-progress', ({ hits }) => {
      pushed += hits.length;
    });
    const { matched, done } = await bigfile.scanAll(file, 'entry 1234', { jobId: 'scan' });
    return { matched, done, pushed };
  }, file);
  let scanning = true;
  // Runs on failure as well, so the loop below ends either way.
  void scan.finally(() => {
    scanning = false;
  });
  let reads = 0;
  while (scanning) {
    // Jumps about the file and stays inside it: the remainder is at most 19949, so 50 lines end at
    // 19998 or earlier. Read 21, for example, starts at 20937 − 19950 = 987.
    const start = (reads * 997) % (LINES - 50);
    const lines = await reader.evaluate(
      async ([file, start]) => (await window.koviReader.bigfile.readLines(file, start, 50)).lines,
      [small, start] as const,
    );
    expect([lines[0], lines.length]).toEqual([`line ${start}`, 50]);
    reads++;
  }
  // "entry 1234" and "entry 12340" to "entry 12349"; every push has come before the reply.
  expect(await scan).toEqual({ matched: blocks * 11, done: true, pushed: blocks * 11 });
  // With fewer reads the two windows would hardly have worked at the same time, and the test would
  // show nothing.
  expect(reads).toBeGreaterThan(1);
});

it('leaves nothing of a copy that the end of the application has cut short', async () => {
  const { file } = sparseLog(1);
  const copy = path.join(folder, 'copy.log');
  const dialog = path.join(folder, 'bin', 'zenity');
  mkdirSync(path.dirname(dialog));
  // Takes the place of the save dialog and answers at once with the path of the copy. The file
  // must be executable, and the quotes keep the space in the folder's name.
  writeFileSync(dialog, `#!/bin/sh\necho "${copy}"\n`, { mode: 0o755 });
  // The script's folder comes first in PATH, so its `zenity` is found before an installed one.
  const app = await startApp({
    display: 'xvfb',
    env: { PATH: `${path.dirname(dialog)}:${process.env.PATH}` },
  });
  const page = await app.nextPage();
  await page.evaluate((file) => window.koviReader.reopen(file), file);
  // `void` drops the promise, so `evaluate` returns while the copy is still being written.
  await page.evaluate((file) => void window.koviReader.bigfile.saveReplace(file, 'entry', 'line'), file);
  // The copy in progress shows as a name with a leading dot. Closing waits for it, since otherwise
  // the application could end before there was anything to leave behind.
  const hidden = () => readdirSync(folder).filter((name) => name.startsWith('.'));
  await expect.poll(hidden).toHaveLength(1);
  await page.evaluate(() => void window.koviReader.window.close());
  await app.ended;
  expect(readdirSync(folder).toSorted()).toEqual(['big.log', 'bin']);
});

it.runIf(hasLinks)('opens the file to which the link of another window has led before', async () => {
  const [yesterday, today, latest] = ['1.log', '2.log', 'latest.log'].map((name) => path.join(folder, name));
  writeFileSync(yesterday!, numbered('yesterday'));
  writeFileSync(today!, numbered('today'));
  symlinkSync(yesterday!, latest!);
  const page = await running.open(latest);
  await comesTo(page, 'yesterday 0');
  // Removes the link alone; 1.log stays, and is opened again at the end by its own path.
  rmSync(latest!);
  symlinkSync(today!, latest!);
  await page.keyboard.press('F5');
  await comesTo(page, 'today 0');
  await comesTo(await running.open(yesterday), 'yesterday 0');
});

it('hands a picture over as a file, whatever its size', async () => {
  const picture = path.join(folder, '图 1.png');
  // These bytes are no valid PNG, yet the channel must be `image`.
  writeFileSync(picture, Buffer.alloc(40_000_000, 7));
  const page = await running.open();
  const seen = await page.evaluate(async (picture) => {
    const { reopen, binaryBytes, binaryPart, imageNeighbors } = window.koviReader;
    const open = await reopen(picture);
    const reply = await binaryBytes(picture);
    if (reply.error !== undefined) throw new Error(reply.error);
    const end = new Uint8Array(await reply.bytes.slice(-2).arrayBuffer());
    // The end is exclusive, so this range holds one byte, the last. The next call changes the
    // stamp's time and must be refused.
    const part = await binaryPart(picture, reply.stamp, 39_999_999, 40_000_000);
    const older = await binaryPart(picture, { ...reply.stamp, mtimeMs: 1 }, 0, 1);
    const missing = await binaryBytes(`${picture}.gone`);
    return {
      open,
      size: reply.bytes.size,
      end: [...end],
      part,
      older,
      missing,
      neighbors: await imageNeighbors(),
    };
  }, picture);
  expect(seen).toMatchObject({
    open: { channel: 'image', bytes: 40_000_000 },
    size: 40_000_000,
    end: [7, 7],
    part: { bytes: Uint8Array.of(7) },
    older: { error: '文件在读取时改变了' },
    missing: { error: '文件已不在原位置' },
    neighbors: { files: [picture], index: 0 },
  });
});
