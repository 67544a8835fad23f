/**
 * The page's line to the speech engine, whose process may end at any time: what was asked for then fails with
 * `EngineEnded`, and the next request finds a new one.
 */

import type { FromEngine, ToEngine, VoiceManifest } from '../../bridge/families/voices.ts';

export class EngineEnded extends Error {
  override readonly message = '朗读引擎意外退出了，请换一处再试，或在设置里重新下载语音包';
}

export interface EngineLine {
  /** A new port to the engine. */
  request(): Promise<MessagePort>;
  giveBack(): void;
}

export interface SpeechRequest {
  readonly text: string;
  readonly sid: number;
  readonly speed: number;
}

interface Waiting {
  resolve(answer: FromEngine): void;
  reject(reason: Error): void;
}

const LOAD_TIMEOUT_MS = 60_000;
const THREADS = 2;

export class SpeechEngine {
  private port: MessagePort | null = null;
  private loaded: Promise<number> | null = null;
  private isReleased = false;
  private lastRef = 0;
  /** The requests under way by their name; "load" for the one that loads the voice. */
  private readonly waiting = new Map<string, Waiting>();

  constructor(
    private readonly line: EngineLine,
    private readonly manifest: VoiceManifest,
  ) {}

  /** Answers the rate of all samples in Hz, once the voice can speak. */
  load(): Promise<number> {
    this.loaded ??= this.connect().catch((error) => {
      this.loaded = null;
      throw error;
    });
    return this.loaded;
  }

  async speak(request: SpeechRequest): Promise<Float32Array> {
    await this.load();
    const ref = `u${++this.lastRef}`;
    const answer = await this.ask(ref, { type: 'synth', ref, ...request });
    return answer.type === 'pcm' ? answer.samples : new Float32Array();
  }

  /** Nothing is answered any more. */
  release(): void {
    this.isReleased = true;
    if (this.port) this.line.giveBack();
    this.close(new Error('会话结束'));
  }

  private async connect(): Promise<number> {
    const port = await this.line.request();
    if (this.isReleased) {
      this.line.giveBack();
      throw new Error('会话结束');
    }
    this.port = port;
    port.onmessage = ({ data }: MessageEvent<FromEngine>) => this.receive(data);
    const timer = setTimeout(
      () => this.waiting.get('load')?.reject(new Error('朗读引擎加载超时')),
      LOAD_TIMEOUT_MS,
    );
    const { manifest } = this;
    const answer = await this.ask('load', { type: 'load', manifest, numThreads: THREADS }).finally(() =>
      clearTimeout(timer),
    );
    if (answer.type === 'loaded' && answer.ok) return answer.sampleRate;
    throw new Error((answer.type === 'loaded' && !answer.ok && answer.error) || '引擎加载失败');
  }

  private ask(name: string, request: ToEngine): Promise<FromEngine> {
    return new Promise<FromEngine>((resolve, reject) => {
      this.waiting.set(name, { resolve, reject });
      this.port!.postMessage(request);
    }).finally(() => this.waiting.delete(name));
  }

  private receive(answer: FromEngine): void {
    if (answer.type === 'ended') this.close(new EngineEnded());
    else if (answer.type === 'loaded') this.waiting.get('load')?.resolve(answer);
    else if (answer.type === 'pcm') this.waiting.get(answer.ref)?.resolve(answer);
    else this.waiting.get(answer.ref ?? '')?.reject(new Error(answer.message));
  }

  private close(reason: Error): void {
    this.port?.close();
    this.port = null;
    this.loaded = null;
    for (const { reject } of this.waiting.values()) reject(reason);
  }
}
