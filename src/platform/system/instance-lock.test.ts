/*
 * Runs the lock in real processes, because what it promises holds between processes. Each test
 * starts children of one bundled program on a shared user-data folder, and they report as JSON
 * lines what became of them. The tests read these lines in order, so every `next()` also waits
 * until the child has got that far. Children that still run are ended after each test, before the
 * scratch folder goes.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';

/** An application reduced to its lock: says what became of its launch, and every launch it receives. */
const PROGRAM = `
import { open } from 'node:fs';
import { takeInstanceLock } from ${JSON.stringify(path.join(import.meta.dirname, 'instance-lock.ts'))};
const say = (what) => process.stdout.write(JSON.stringify(what) + '\\n');
const [userData, file] = process.argv.slice(2);
const lock = await takeInstanceLock(userData, { argv: process.argv, cwd: process.cwd() }, (launch) => say({ launch }));
if (lock) {
  setInterval(() => {}, 1000);
  process.on('SIGTERM', () => {
    if (file) open(file, () => {});
    lock.refuseLaunches();
    say({ ending: true });
    setTimeout(() => process.exit(0), 300);
  });
}
say({ won: lock !== null });
`;

const scratch = mkdtempSync(path.join(tmpdir(), 'instance-lock-'));
const program = path.join(scratch, 'program.mjs');
const running: ChildProcess[] = [];
let userData = '';
let runs = 0;

beforeAll(async () => {
  await build({
    stdin: { contents: PROGRAM, resolveDir: import.meta.dirname },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  });
});
beforeEach(() => {
  // A new folder for each test, so that no socket or guard of an earlier one is met. `launch`
  // reads the variable when it is called, which lets a test replace it.
  userData = path.join(scratch, `data ${++runs}`);
});
afterEach(async () => {
  // `splice(0)` empties the list while handing it over, so the next test starts with none.
  await Promise.all(running.splice(0).map((child) => end(child, 'SIGTERM')));
});
afterAll(() => rmSync(scratch, { recursive: true, force: true }));

interface Said {
  readonly won?: boolean;
  readonly ending?: boolean;
  readonly launch?: { readonly argv: readonly string[]; readonly cwd: string };
}

function launch(args: readonly string[] = [], cwd = scratch) {
  const child = spawn(process.execPath, [program, userData, ...args], {
    cwd,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  running.push(child);
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  // Takes one line per call. When the child ends without another line, the value is undefined and
  // the parsing fails the test.
  return { child, next: async (): Promise<Said> => JSON.parse((await lines.next()).value) };
}

async function end(child: ChildProcess, signal: NodeJS.Signals) {
  // A child that has ended emits no second `exit`, and waiting for one would hang.
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill(signal);
  await once(child, 'exit');
}

describe('takeInstanceLock', () => {
  it('hands the arguments and the working folder of a second launch to the first', async () => {
    const first = launch();
    expect(await first.next()).toEqual({ won: true });

    const elsewhere = path.join(scratch, '别处 的文件夹');
    mkdirSync(elsewhere);
    const second = launch(['笔记 1.txt', '--diff'], elsewhere);
    // Listened for before the answer is read, since the child may be gone by the time its line
    // arrives.
    const exit = once(second.child, 'exit');

    expect(await second.next()).toEqual({ won: false });
    expect((await exit)[0]).toBe(0);
    const received = (await first.next()).launch!;
    // The executable, the program and the user-data folder come before these two.
    expect(received.argv.slice(-2)).toEqual(['笔记 1.txt', '--diff']);
    expect(received.cwd).toBe(elsewhere);
  });

  it.each(['nothing is left', 'a killed application left its socket'])(
    'gives the lock to one of many launches at once when %s',
    async (before) => {
      if (before !== 'nothing is left') {
        const dead = launch();
        await dead.next();
        // No exit handler runs on SIGKILL, so the server isn't closed and its socket file stays.
        await end(dead.child, 'SIGKILL');
      }
      const said = await Promise.all(Array.from({ length: 6 }, () => launch().next()));
      // The winner may have received a launch before it says that it won.
      expect(said.filter((line) => line.won !== false)).toHaveLength(1);
    },
  );

  it('goes to a launch that comes while the first application ends, once that is gone', async ({ skip }) => {
    skip(process.platform === 'win32', 'Windows ends a process at once');
    const first = launch();
    await first.next();
    const exit = once(first.child, 'exit');
    first.child.kill('SIGTERM');
    expect(await first.next()).toEqual({ ending: true });
    // The first process lives on for 300 ms after it refuses launches. Until then the new one is
    // turned away, and it tries again after each pause.
    expect(await launch().next()).toEqual({ won: true });
    expect((await exit)[0]).toBe(0);
  });

  it('goes to the next launch though a disk that hangs keeps the first application from ending', async ({
    skip,
  }) => {
    skip(process.platform === 'win32', 'Windows has no files that keep waiting');
    const file = path.join(scratch, 'pipe');
    execFileSync('mkfifo', [file]);
    // The program opens this file only on SIGTERM, so the request is pending when it calls
    // `process.exit`.
    const first = launch([file]);
    await first.next();
    first.child.kill('SIGTERM');
    await first.next();
    expect(await launch().next()).toEqual({ won: true });
    // Shows that the lock was free before the process was gone: the server closes in the exit
    // handler, ahead of the wait for the pipe.
    expect(first.child.exitCode).toBeNull();
    await end(first.child, 'SIGKILL');
  });

  it('passes over a file that is no socket, and a guard whose process died', async () => {
    mkdirSync(path.join(userData, 'instance.sock.guard'), { recursive: true });
    writeFileSync(path.join(userData, 'instance.sock'), 'not a socket');
    // Dated back to 1970, the guard counts as stale at once; a fresh one would be waited for.
    utimesSync(path.join(userData, 'instance.sock.guard'), 0, 0);
    expect(await launch().next()).toEqual({ won: true });
  });

  it('works below a folder whose path is too long for a socket', async () => {
    // Five characters of three bytes, twelve times, make 180 bytes, more than the 103 that a
    // socket's path may have. The second launch shows that both arrive at the same substitute
    // address.
    userData = path.join(scratch, '很长的名字'.repeat(12), 'data');
    expect(await launch().next()).toEqual({ won: true });
    expect(await launch().next()).toEqual({ won: false });
  });
});
