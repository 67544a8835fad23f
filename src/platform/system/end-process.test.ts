/*
 * Bundles a small program around `endProcess` and runs it as a child, once with nothing to open
 * and once with a pipe that has no writer, then compares the exit code or signal and the output.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { buildSync } from 'esbuild';
import { expect, it, onTestFinished } from 'vitest';

/** Opens the files that it is given, and ends. */
const PROGRAM = `
import { open } from 'node:fs';
import { endProcess } from ${JSON.stringify(path.join(import.meta.dirname, 'end-process.ts'))};
for (const file of process.argv.slice(2)) open(file, () => {});
process.on('exit', () => console.log('said at the end'));
void endProcess(3);
`;

it.skipIf(process.platform === 'win32')('ends the process with its code, and also while a disk hangs', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'end-process-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [program, hanging] = [path.join(folder, 'program.mjs'), path.join(folder, 'pipe')];
  const stdin = { contents: PROGRAM, resolveDir: folder };
  buildSync({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: program });
  execFileSync('mkfifo', [hanging]);
  const run = (...files: string[]) =>
    spawnSync(process.execPath, [program, ...files], { encoding: 'utf8', timeout: 30_000 });
  const stdout = 'said at the end\n';
  expect(run(program)).toMatchObject({ status: 3, stdout });
  // Opening a pipe to read waits for a writer, so the request outlasts the second that
  // `endProcess` grants. The program's exit handler was registered before the one that kills, so
  // its line is still printed.
  expect(run(program, hanging)).toMatchObject({ signal: 'SIGKILL', stdout });
});
