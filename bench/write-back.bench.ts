/**
 * Measures nothing: saves beside other programs. A script reads the same file and writes it back, again and again: what it writes into a
 * file that a save has just replaced must never stand at the end of the new one. A service keeps its logs open and appends a line now
 * and then: none of them may be missing, whatever becomes of the window.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { linkSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import type { InPlaceSaveResult } from '../src/bridge/families/edit.ts';
import { createFileRegistry } from '../src/main/files/open-files.ts';
import type { BigFileSession } from '../src/main/files/session.ts';
import { createSaves } from '../src/main/save/in-place.ts';
import { removeFolder } from '../test/launch.ts';

export const name = 'Saves beside a script that writes the file back, and a service that nobody sees';

const SAVES = 1000;
const LINES = 500;
const EDITED = 100;

/** Tells whenever it reads another number of lines, and goes on with those that there were. Its first line changes in length. */
const SCRIPT = `
  const { readFileSync, writeFileSync } = require('node:fs');
  const [path, count] = process.argv.slice(1);
  for (let n = 0; ; n++) {
    const lines = readFileSync(path, 'utf8').split('\\n').slice(0, -1);
    if (lines.length !== Number(count)) console.log(lines.length);
    const [, ...others] = lines.slice(0, Number(count));
    writeFileSync(path, ['script '.repeat(1 + (n % 40)), ...others, ''].join('\\n'));
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, Math.random() * 30);
  }
`;

const LOGS = 12;
const APPENDED = 7;
/** Each log gets its lines a little slower than the one before. */
const SERVICE = `
  const { openSync, writeSync } = require('node:fs');
  const [count, ...paths] = process.argv.slice(1);
  for (const [at, path] of paths.entries()) {
    const log = openSync(path, 'a');
    let n = 0;
    const timer = setInterval(() => {
      writeSync(log, 'appended ' + n++ + '\\n');
      if (n === Number(count)) clearInterval(timer);
    }, 3500 + 100 * at);
  }
`;

/** The part of the application that saves, without a window. It sees no program that writes. */
function openApplication() {
  const registry = createFileRegistry({
    handlers: { push: () => undefined },
    // The script has emptied the file just now.
    logError() {},
    isPageAlive: () => false,
  });
  const saves = createSaves({
    registry,
    workspaces: {
      moveFog() {},
      recordsOf() {
        throw new Error('Nobody has read this file');
      },
    },
    rebaseWatch() {},
    writerOf: async () => null,
  });
  async function save(session: BigFileSession, line: number, text: string): Promise<InPlaceSaveResult> {
    const { lines: baseLineCount } = await session.buildIndex();
    const ops = [{ kind: 'replace', base: line, text }] as const;
    const request = { path: session.path, ops, expectStamp: session.stamp, baseLineCount };
    return saves.save(0 as never, request);
  }
  return { registry, save, end: saves.end };
}

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'write-back-'));
  try {
    await saveBesideScript(path.join(folder, 'a.txt'));
    await saveBesideService(folder);
  } finally {
    await removeFolder(folder);
  }
}

async function saveBesideScript(file: string): Promise<void> {
  writeFileSync(file, Array.from({ length: LINES }, (_, n) => `line ${n}\n`).join(''));
  const { registry, save, end } = openApplication();
  const hold = registry.hold(file, () => {});
  const script = spawn(process.execPath, ['-e', SCRIPT, file, `${LINES}`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(script, 'exit');
  let pieces = 0;
  createInterface(script.stdout).on('line', () => pieces++);
  try {
    let refused = 0;
    for (let saved = 0; saved < SAVES; ) {
      const isSaved = save(hold.session, EDITED, `saved ${saved}`).then(({ ok }) => ok);
      if (await isSaved.catch(() => false)) saved++;
      else {
        refused++;
        registry.rebuildSession(file);
      }
    }
    console.log(`  ${SAVES} saves, ${refused} refused, ${pieces} pieces of another text`);
  } finally {
    script.kill();
    await ended;
    hold.release();
    await end();
  }
}

async function saveBesideService(folder: string): Promise<void> {
  const { registry, save, end } = openApplication();
  const logs = Array.from({ length: LOGS }, (_, n) => path.join(folder, `${n}.log`));
  for (const log of logs) writeFileSync(log, 'begins\n');
  const service = spawn(process.execPath, ['-e', SERVICE, `${APPENDED}`, ...logs], { stdio: 'inherit' });
  let isOver = false;
  const ended = once(service, 'exit').then(() => {
    isOver = true;
  });
  let saved = 0;

  /** Every other log stands on a share, where a replaced file stays in the folder as long as anybody has it open. */
  async function saveNowAndThen(log: string, at: number): Promise<void> {
    while (!readFileSync(log, 'utf8').includes('appended')) await pause(100);
    while (!isOver) {
      const hold = registry.hold(log, () => {});
      for (let left = 1 + (saved % 2); left > 0; left--) {
        if (at % 2 === 1) linkSync(log, path.join(folder, `.fuse_hidden${at}-${saved}`));
        const reply = await save(hold.session, 0, `saved ${saved++}`);
        if (!reply.ok) throw new Error(reply.error);
      }
      // The window shows another file.
      hold.release();
      await pause(2000 + 4000 * Math.random());
    }
  }
  try {
    await Promise.all(logs.map(saveNowAndThen));
  } finally {
    service.kill();
    await ended;
    await end();
  }
  const wanted = Array.from({ length: APPENDED }, (_, n) => `appended ${n}`);
  const missing = logs.flatMap((log) => {
    const lines = new Set(readFileSync(log, 'utf8').split('\n'));
    return wanted.filter((line) => !lines.has(line));
  });
  console.log(`  ${saved} saves, ${missing.length} of ${LOGS * APPENDED} appended lines missing`);
}
