/** One generated log of a gigabyte, cached by the system, and a fair race between the reader and a common tool. */

import { execFileSync } from 'node:child_process';
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { encode } from '../src/bigfile/decoder.ts';
import type { EncodingId } from '../src/core/text/encodings.ts';

export const SCAN_WORKER = path.resolve('dist/scan.worker.js');

const LOG_BYTES = 1e9;
const BLOCK_LINES = 100_000;
const ROUNDS = 7;

const LEVELS = ['INFO', 'INFO', 'INFO', 'DEBUG', 'WARN', 'ERROR'];
const MODULES = ['网关', '支付', '订单', 'auth', 'db.pool', 'cache'];
const EVENTS = [
  '用户登录成功',
  '连接超时，正在重试',
  'request finished',
  'cache miss',
  '库存不足，订单已取消',
  'slow query',
];

/** Hands over the paths of one log in several encodings and deletes them afterwards. */
export async function withBigLog(
  encodings: readonly EncodingId[],
  use: (...paths: string[]) => Promise<void>,
): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'log-'));
  try {
    const text = logText();
    const repeats = Math.ceil(LOG_BYTES / Buffer.byteLength(text));
    await use(
      ...encodings.map((encoding) => {
        const file = path.join(folder, encoding);
        const fd = openSync(file, 'w');
        const { bytes } = encode(text, encoding);
        for (let i = 0; i < repeats; i++) writeSync(fd, bytes);
        closeSync(fd);
        return file;
      }),
    );
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** A file of so many lines, each told by its number. */
export function writeRows(file: string, lines: number, row: (line: number) => string): void {
  const fd = openSync(file, 'w');
  for (let line = 0; line < lines; line += BLOCK_LINES) {
    writeSync(fd, `${Array.from({ length: BLOCK_LINES }, (_, index) => row(line + index)).join('\n')}\n`);
  }
  closeSync(fd);
}

function logText(): string {
  let state = 1;
  const below = (bound: number) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return (state >> 8) % bound;
  };
  const pick = (words: readonly string[]) => words[below(words.length)]!;
  return Array.from({ length: BLOCK_LINES }, (_, i) => {
    const time = `2026-03-${10 + below(20)} 12:${10 + below(50)}:${10 + below(50)}.${100 + below(900)}`;
    return `${time} [${pick(LEVELS)}] ${pick(MODULES)} #${i} ${pick(EVENTS)} cost=${below(5000)}ms\n`;
  }).join('');
}

/**
 * Both take turns and the fastest round of each counts, so that what else the machine does meets both. Their answers
 * have to agree. Also tells how long the event loop of this process ever stood still.
 */
export async function race(
  aim: string,
  [tool, ...toolArguments]: readonly [string, ...string[]],
  ours: () => Promise<number>,
): Promise<void> {
  let toolMs = Number.POSITIVE_INFINITY;
  let ourMs = Number.POSITIVE_INFINITY;
  let longestPauseMs = 0;
  for (let round = 0; round < ROUNDS; round++) {
    let started = performance.now();
    const expected = Number.parseInt(execFileSync(tool, toolArguments, { encoding: 'utf8' }), 10);
    toolMs = Math.min(toolMs, performance.now() - started);

    // The tool held the event loop up: its next turn starts the clock.
    await nextTurn();
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    started = performance.now();
    const answer = await ours();
    ourMs = Math.min(ourMs, performance.now() - started);
    pauses.disable();
    longestPauseMs = Math.max(longestPauseMs, pauses.max / 1e6);
    if (answer !== expected) throw new Error(`${tool} counts ${expected}, the reader ${answer}`);
  }
  const command = [tool, ...toolArguments.slice(0, -1)].join(' ');
  const ratio = (ourMs / toolMs).toFixed(2);
  console.log(
    `  ${ratio} × ${command} (aim: ${aim}); longest pause of the event loop ${Math.round(longestPauseMs)} ms`,
  );
}
