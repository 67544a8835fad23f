/**
 * Reads sentences aloud, one after another. Speaking one takes less time than hearing it, so some wait ahead; the current
 * one is always the one that is heard. Whatever was asked for before a stop or a jump has no effect any more.
 */

import { messageOf } from '../../core/project/json.ts';
import type { SpeechUnit, UnitSource } from '../../core/speech/source.ts';
import type { AudioOutput } from './audio-output.ts';
import { EngineEnded, type SpeechEngine } from './speech-engine.ts';

export const NARRATE_STATE = {
  IDLE: 'idle',
  LOADING: 'loading',
  PLAYING: 'playing',
  PAUSED: 'paused',
  DONE: 'done',
  ERROR: 'error',
} as const;
export type NarrateState = (typeof NARRATE_STATE)[keyof typeof NARRATE_STATE];

export interface NarrationDeps<Unit extends SpeechUnit> {
  readonly engine: Pick<SpeechEngine, 'load' | 'speak' | 'release'>;
  readonly makeAudio: () => Audio;
  readonly sid: number;
  readonly speed: number;
  /** For a jump to the unit `index`, seen from the current one. */
  readonly makeSource: (index: number, current: Unit | null) => UnitSource<Unit>;
  /** The sentence that begins to be heard; null when there is none any more. */
  readonly onUnit: (unit: Unit | null) => void;
  readonly onState: (state: NarrateState, error?: string) => void;
}

type Audio = Pick<AudioOutput, 'start' | 'enqueue' | 'drain' | 'suspend' | 'resume' | 'close'>;

interface Queued<Unit> {
  readonly unit: Unit;
  /** In samples of the whole stretch. */
  readonly start: number;
}

/** Sentences spoken beyond the one that is heard. */
const AHEAD = 3;

const { IDLE, LOADING, PLAYING, PAUSED, DONE, ERROR } = NARRATE_STATE;

export class NarrationController<Unit extends SpeechUnit = SpeechUnit> {
  state: NarrateState = IDLE;
  generation = 0;
  /** The sentence heard, or the last one that was. */
  unit: Unit | null = null;
  /** Both count from the next sentence that is spoken. */
  sid: number;
  speed: number;

  private readonly deps: NarrationDeps<Unit>;
  private audio: Audio | null = null;
  /** Spoken and not heard yet. */
  private queue: Queued<Unit>[] = [];
  private wake: () => void = () => {};
  private engineEnds = 0;

  constructor(deps: NarrationDeps<Unit>) {
    this.deps = deps;
    this.sid = deps.sid;
    this.speed = deps.speed;
  }

  get active(): boolean {
    return this.state === LOADING || this.state === PLAYING || this.state === PAUSED;
  }

  /** Reads from where the source stands. */
  async start(source: UnitSource<Unit>): Promise<void> {
    if (this.active) return;
    this.unit = null;
    this.setState(LOADING);
    await this.read(source);
  }

  /** Goes on from there, also when it was paused. */
  async jump(source: UnitSource<Unit>): Promise<void> {
    if (this.active) await this.read(source);
  }

  next(): void {
    void this.jump(this.deps.makeSource(this.unit ? this.unit.index + 1 : 1, this.unit));
  }

  /** Once more what is heard now. */
  prev(): void {
    void this.jump(this.deps.makeSource(this.unit?.index ?? 0, this.unit));
  }

  pause(): void {
    if (this.state !== PLAYING) return;
    this.setState(PAUSED);
    this.audio?.suspend();
  }

  resume(): void {
    if (this.state !== PAUSED) return;
    this.setState(PLAYING);
    this.audio?.resume();
    this.wake();
  }

  stop(): void {
    if (this.state !== IDLE) this.end(IDLE);
  }

  private async read(source: UnitSource<Unit>): Promise<void> {
    const generation = this.silence();
    const isCurrent = () => generation === this.generation;
    try {
      const sampleRate = await this.surviving(() => this.deps.engine.load());
      if (!isCurrent()) return;
      const audio = this.deps.makeAudio();
      this.audio = audio;
      await audio.start(sampleRate ?? (await this.deps.engine.load()), {
        onHeard: (samples) => isCurrent() && this.heard(samples),
        onEnd: () => isCurrent() && this.end(DONE),
      });
      if (!isCurrent()) return;
      this.setState(PLAYING);
      await this.speakAll(source, audio, isCurrent);
    } catch (error) {
      if (isCurrent()) this.end(ERROR, messageOf(error));
    }
  }

  private async speakAll(source: UnitSource<Unit>, audio: Audio, isCurrent: () => boolean): Promise<void> {
    let spoken = 0;
    for (;;) {
      while (isCurrent() && (this.state === PAUSED || this.queue.length >= AHEAD)) {
        await new Promise<void>((resolve) => {
          this.wake = resolve;
        });
      }
      const unit = isCurrent() ? await source.nextUnit() : null;
      if (!isCurrent()) return;
      if (!unit) return audio.drain();
      const { sid, speed } = this;
      const samples = await this.surviving(() => this.deps.engine.speak({ text: unit.text, sid, speed }));
      if (!isCurrent()) return;
      // A line of dashes has no sound, and nobody waits for it.
      if (!samples?.length) continue;
      this.queue.push({ unit, start: spoken });
      spoken += samples.length;
      audio.enqueue(samples);
    }
  }

  /** Null when the engine's process has ended over it. A second end in a row is a failure. */
  private async surviving<Answer>(work: () => Promise<Answer>): Promise<Answer | null> {
    try {
      const answer = await work();
      this.engineEnds = 0;
      return answer;
    } catch (error) {
      if (!(error instanceof EngineEnded) || ++this.engineEnds > 1) throw error;
      return null;
    }
  }

  private heard(samples: number): void {
    let unit: Unit | null = null;
    while (this.queue[0] && samples > this.queue[0].start) unit = this.queue.shift()!.unit;
    if (!unit) return;
    this.unit = unit;
    this.deps.onUnit(unit);
    this.wake();
  }

  /** Ends whatever was under way, and answers the number of what comes next. */
  private silence(): number {
    this.generation++;
    this.audio?.close();
    this.audio = null;
    this.queue = [];
    this.wake();
    return this.generation;
  }

  private end(state: NarrateState, error?: string): void {
    this.silence();
    this.deps.engine.release();
    this.setState(state, error);
    this.deps.onUnit(null);
  }

  private setState(state: NarrateState, error?: string): void {
    this.state = state;
    this.deps.onState(state, error);
  }
}
