/**
 * The one process of the speech engine, shared by all windows. It runs while a page holds a port to it: a page that
 * closes or loads again has given its port back. When the process ends by itself, every page is told and all ports close.
 */

import { type ChildProcess, fork } from 'node:child_process';
import path from 'node:path';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import type { FromEngine, ToEngine } from '../../bridge/families/voices.ts';
import type { PageId } from '../../bridge/transport.ts';

/** A child process takes no ports: each message names the page's one. */
export interface FromPage {
  readonly port: number;
  readonly request: ToEngine;
}

export interface ToPage {
  readonly port: number;
  readonly answer: FromEngine;
}

interface EngineHostOptions {
  /** Holds the built scripts. */
  readonly folder: string;
  readonly voicesDir: string;
}

export class TtsEngineHost {
  private process: ChildProcess | null = null;
  private readonly ports = new Map<number, { readonly page: PageId; readonly port: MessagePort }>();
  private lastId = 0;

  constructor(private readonly options: EngineHostOptions) {}

  get running(): boolean {
    return this.process !== null;
  }

  /** The page's end of a new port. Starts the engine when it doesn't run. */
  acquire(page: PageId): MessagePort {
    const engine = (this.process ??= this.start());
    const { port1, port2 } = new MessageChannel();
    const id = ++this.lastId;
    this.ports.set(id, { page, port: port1 });
    port1.on('message', (request: ToEngine) => {
      if (engine.connected) engine.send({ port: id, request } satisfies FromPage);
    });
    port1.on('close', () => {
      if (this.ports.delete(id) && this.ports.size === 0) this.kill();
    });
    return port2;
  }

  /** Gives back the page's oldest port. */
  release(page: PageId): void {
    [...this.ports.values()].find(({ page: owner }) => owner === page)?.port.close();
  }

  kill(): void {
    const engine = this.process;
    this.process = null;
    engine?.kill('SIGKILL');
  }

  private start(): ChildProcess {
    const engine = fork(path.join(this.options.folder, 'tts.worker.js'), {
      // Keeps samples what they are.
      serialization: 'advanced',
      execArgv: ['--expose-gc'],
      env: { ...process.env, KOVI_VOICES_DIR: this.options.voicesDir },
      silent: true,
    });
    engine.stdout!.on('data', (text) => process.stdout.write(`[tts] ${text}`));
    engine.stderr!.on('data', (text) => process.stderr.write(`[tts-err] ${text}`));
    engine.on('message', ({ port, answer }: ToPage) => this.ports.get(port)?.port.postMessage(answer));
    engine.on('error', (error) => console.warn(`[tts] ${error.message}`));
    engine.once('exit', (code, signal) => {
      if (this.process !== engine) return;
      console.warn(`[tts] 引擎进程退出 code=${code ?? signal}`);
      this.process = null;
      const left = [...this.ports.values()];
      this.ports.clear();
      for (const { port } of left) {
        port.postMessage({ type: 'ended' } satisfies FromEngine);
        port.close();
      }
    });
    return engine;
  }
}
