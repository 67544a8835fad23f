/**
 * Measures nothing: a thousand saves beside a script that reads the same file and writes it back, again and again. What it writes
 * into a file that a save has just replaced must never stand at the end of the new one.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { createFileRegistry } from '../src/main/files/open-files.ts';
import { createSaves } from '../src/main/save/in-place.ts';
import { removeFolder } from '../test/launch.ts';

export const name = 'Saves beside a script that writes the file back';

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

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'write-back-'));
  const file = path.join(folder, 'a.txt');
  writeFileSync(file, Array.from({ length: LINES }, (_, n) => `line ${n}\n`).join(''));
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
  const hold = registry.hold(file, () => {});
  const script = spawn(process.execPath, ['-e', SCRIPT, file, `${LINES}`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(script, 'exit');
  async function save(text: string): Promise<boolean> {
    await hold.session.buildIndex();
    const ops = [{ kind: 'replace', base: EDITED, text }] as const;
    const request = { path: file, ops, expectStamp: hold.session.stamp, baseLineCount: LINES };
    return (await saves.save(0 as never, request)).ok;
  }

  let pieces = 0;
  createInterface(script.stdout).on('line', () => pieces++);
  try {
    let refused = 0;
    for (let saved = 0; saved < SAVES; ) {
      if (await save(`saved ${saved}`).catch(() => false)) saved++;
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
    await removeFolder(folder);
  }
}
