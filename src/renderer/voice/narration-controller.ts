/**
 * Reads sentences aloud, one after another. Speaking one takes less time than hearing it, so some wait ahead; the current
 * one is always the one that is heard. Whatever was asked for before a stop or a jump has no effect any more.
 */

import { messageOf } from '../../core/app/faults.ts';
import type { SpeechUnit, UnitSource } from '../../core/voice/source.ts';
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
  /** For steps: from this very sentence on, or from the next one. */
  readonly sourceFrom: (unit: Unit) => UnitSource<Unit>;
  readonly sourceAfter: (unit: Unit) => UnitSource<Unit>;
  /** The sentence that begins to be heard; null when there is none any more. */
  readonly onUnit: (unit: Unit | null) => void;
  /** How much of that sentence stands on the page that shows, from 0 to 1. */
  readonly shareOnPage: () => number;
  /** That share has been heard, and the rest of the sentence stands overleaf. */
  readonly onPageEnd: () => void;
  readonly onState: (state: NarrateState, error?: string) => void;
}

type Audio = Pick<AudioOutput, 'start' | 'enqueue' | 'drain' | 'suspend' | 'resume' | 'close'>;

/** What is read from one start or step on. */
interface Stretch {
  readonly audio: Audio;
  readonly sampleRate: number;
  readonly isCurrent: () => boolean;
}

interface Queued<Unit> {
  readonly unit: Unit;
  /** Both in samples of the whole stretch. */
  readonly start: number;
  readonly length: number;
}

/**
 * What is spoken beyond the sentence that is heard: not more, since it keeps the speed and the voice it was spoken with, but
 * always one sentence, however long.
 */
const AHEAD = { sentences: 3, seconds: 10 } as const;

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
  /** The sentence that is to be heard after a start or a step, until it is. */
  private awaited: Unit | null = null;
  /** Where the voice leaves the page in the middle of a sentence, in samples of the whole stretch. */
  private pageEnd = Number.POSITIVE_INFINITY;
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
    if (!this.active) return;
    if (this.state === PAUSED) this.setState(PLAYING);
    await this.read(source);
  }

  next(): void {
    this.step(this.deps.sourceAfter);
  }

  /** Once more what is heard now. */
  prev(): void {
    this.step(this.deps.sourceFrom);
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

  private step(sourceOf: (unit: Unit) => UnitSource<Unit>): void {
    const unit = this.awaited ?? this.unit;
    if (unit) void this.jump(sourceOf(unit));
  }

  private async read(source: UnitSource<Unit>): Promise<void> {
    const generation = this.silence();
    const isCurrent = () => generation === this.generation;
    try {
      const first = await source.nextUnit();
      if (!isCurrent()) return;
      if (!first) return this.end(DONE);
      this.awaited = first;
      const sampleRate =
        (await this.surviving(() => this.deps.engine.load())) ?? (await this.deps.engine.load());
      if (!isCurrent()) return;
      const audio = this.deps.makeAudio();
      this.audio = audio;
      await audio.start(sampleRate, {
        onHeard: (samples) => isCurrent() && this.heard(samples),
        onEnd: () => isCurrent() && this.end(DONE),
      });
      if (!isCurrent()) return;
      // The pause came before there was anything to be paused.
      if (this.state === PAUSED) audio.suspend();
      else this.setState(PLAYING);
      await this.speakAll(first, source, { audio, sampleRate, isCurrent });
    } catch (error) {
      if (isCurrent()) this.end(ERROR, messageOf(error));
    }
  }

  private async speakAll(
    first: Unit,
    source: UnitSource<Unit>,
    { audio, sampleRate, isCurrent }: Stretch,
  ): Promise<void> {
    let spoken = 0;
    /** How long the last sentence was: the length of the next one is known only when it is spoken. */
    let samplesPerCharacter = 0;
    for (let unit: Unit | null = first; unit; unit = await source.nextUnit()) {
      const { text } = unit;
      const mostBefore = AHEAD.seconds * sampleRate - samplesPerCharacter * text.length;
      while (isCurrent() && (this.state === PAUSED || !this.hasRoom(spoken, mostBefore))) {
        await new Promise<void>((resolve) => {
          this.wake = resolve;
        });
      }
      if (!isCurrent()) return;
      const { sid, speed } = this;
      const samples = await this.surviving(() => this.deps.engine.speak({ text, sid, speed }));
      if (!isCurrent()) return;
      // A line of dashes has no sound, and nobody waits for it.
      if (!samples?.length) continue;
      this.queue.push({ unit, start: spoken, length: samples.length });
      spoken += samples.length;
      samplesPerCharacter = samples.length / text.length;
      audio.enqueue(samples);
    }
    if (isCurrent()) audio.drain();
  }

  /** Whether one more may wait, behind at most so many samples. */
  private hasRoom(spoken: number, mostBefore: number): boolean {
    const [next] = this.queue;
    return !next || (this.queue.length < AHEAD.sentences && spoken - next.start <= mostBefore);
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
    let begun: Queued<Unit> | undefined;
    while (this.queue[0] && samples > this.queue[0].start) begun = this.queue.shift();
    if (begun) {
      this.unit = begun.unit;
      this.awaited = null;
      this.deps.onUnit(begun.unit);
      const share = this.deps.shareOnPage();
      this.pageEnd = share < 1 ? begun.start + share * begun.length : Number.POSITIVE_INFINITY;
      this.wake();
    } else if (samples > this.pageEnd) {
      this.pageEnd = Number.POSITIVE_INFINITY;
      this.deps.onPageEnd();
    }
  }

  /** Ends whatever was under way, and answers the number of what comes next. */
  private silence(): number {
    this.generation++;
    this.audio?.close();
    this.audio = null;
    this.queue = [];
    this.awaited = null;
    this.pageEnd = Number.POSITIVE_INFINITY;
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
