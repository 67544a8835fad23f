/** The browser's process: its start with one window, the further windows it is asked for, and its end. */

import { type ChildProcess, spawn } from 'node:child_process';
import type { Duplex } from 'node:stream';
import { mayFail } from '../../core/app/faults.ts';
import { utf8Locale } from '../system/locale.ts';
import { type Connection, connect } from './connection.ts';
import { handOver } from './hand-over.ts';

export interface BrowserProcess {
  readonly connection: Connection;
  /** Asks for a further window; the argument names its address. */
  openWindow(argument: string): Promise<void>;
  /** Ends the browser; settles when it has written its data and is gone. */
  end(): Promise<void>;
}

const LONGEST_END_MS = 5000;

/** How the browser ended when it was not told to. */
export interface Loss {
  readonly code: number | NodeJS.Signals | null;
  readonly lastWords: string;
}

export interface BrowserStart {
  readonly program: string;
  readonly flags: readonly string[];
  readonly profileDir: string;
  /** Names the address that the first window shows. */
  readonly firstArgument: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly onLost: (loss: Loss) => void;
}

/** Settles once the process runs. */
export async function startBrowser(options: BrowserStart): Promise<BrowserProcess> {
  const { program, flags, profileDir, onLost } = options;
  const child = start(program, [...flags, options.firstArgument], options.environment);
  let ending = false;
  const lastWords = keepLastWords(child);
  const gone = new Promise<void>((resolve) => {
    child.once('exit', (code, signal) => {
      resolve();
      if (!ending) onLost({ code: signal ?? code, lastWords: lastWords() });
    });
  });
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve);
    child.once('error', reject);
  });
  const [, , , toBrowser, fromBrowser] = child.stdio as unknown as Duplex[];
  const connection = connect(toBrowser!, fromBrowser!);

  // Launched once more before the browser is up, the program would start a second one.
  const isUp = connection.browser.call('Browser.getVersion');
  isUp.catch(mayFail);

  /** Starts the program once more: it hands its arguments to the running browser and ends. */
  const launch = (args: readonly string[]) =>
    new Promise<void>((resolve, reject) => {
      const launcher = start(program, args);
      launcher.stderr?.resume();
      launcher.once('error', reject);
      launcher.once('exit', (code) =>
        code === 0 ? resolve() : reject(new Error(`The browser refused a window (${code})`)),
      );
    });

  return {
    connection,
    async openWindow(argument) {
      const args = [...flags, argument];
      await isUp;
      if (!(await handOver(profileDir, [program, ...args]))) await launch(args);
    },
    async end() {
      ending = true;
      connection.close();
      const killer = setTimeout(() => child.kill('SIGKILL'), LONGEST_END_MS);
      await gone;
      clearTimeout(killer);
    },
  };
}

/** In a process group of its own, so that Ctrl+C in a terminal reaches only us. */
function start(program: string, args: readonly string[], environment = process.env): ChildProcess {
  const env = { ...environment, ...utf8Locale(environment) };
  return spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], detached: true, env });
}

/** The last lines that the browser has printed. */
function keepLastWords(child: ChildProcess): () => string {
  let words = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    words = (words + text).slice(-2000);
  });
  return () => words.trim().split('\n').slice(-3).join('\n');
}
