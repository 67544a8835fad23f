/**
 * The way of spoken sentences to the loudspeaker, for one stretch of reading. While it is paused the device is free for
 * others; then it goes on at the same sample.
 */

import { mayFail } from '../../core/app/faults.ts';
import type { FromSink, ToSink } from './sink-messages.ts';

export interface AudioListener {
  /** How many of the samples queued were heard. */
  onHeard(samples: number): void;
  /** All that was queued before `drain` was heard. */
  onEnd(): void;
}

export class AudioOutput {
  playedFrames = 0;
  underruns = 0;
  private context: AudioContext | null = null;
  private node: AudioWorkletNode | null = null;
  private isPaused = false;
  private lettingGo: ReturnType<typeof setTimeout> | undefined;

  async start(inSampleRate: number, { onHeard, onEnd }: AudioListener): Promise<void> {
    const context = new AudioContext({ latencyHint: 'interactive' });
    this.context = context;
    await context.audioWorklet.addModule('tts.worklet.js');
    if (this.context !== context) return;
    const node = new AudioWorkletNode(context, 'tts-sink', {
      numberOfInputs: 0,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      processorOptions: { inSampleRate },
    });
    node.port.onmessage = ({ data }: MessageEvent<FromSink>) => {
      // Some were on their way when it was closed.
      if (this.node !== node) return;
      this.playedFrames = data.playedOutFrames;
      this.underruns = data.underruns;
      onHeard(data.readPos);
      if (data.type === 'end') setTimeout(onEnd, this.latencyMs);
    };
    node.connect(context.destination);
    this.node = node;
    // Without a device this never settles.
    context.resume().catch(mayFail);
  }

  enqueue(samples: Float32Array): void {
    this.send({ type: 'pcm', samples });
  }

  drain(): void {
    this.send({ type: 'drain' });
  }

  suspend(): void {
    this.isPaused = true;
    this.send({ type: 'pause' });
    this.lettingGo = setTimeout(() => void this.context?.suspend().catch(mayFail), this.latencyMs);
  }

  resume(): void {
    this.isPaused = false;
    clearTimeout(this.lettingGo);
    const goOn = () => !this.isPaused && this.send({ type: 'resume' });
    this.context?.resume().then(goOn, mayFail);
  }

  /** Silent at once. */
  close(): void {
    const { context, node } = this;
    clearTimeout(this.lettingGo);
    this.context = null;
    this.node = null;
    node?.disconnect();
    context?.close().catch(mayFail);
  }

  /** What the device has already, and has yet to play. */
  private get latencyMs(): number {
    const { baseLatency = 0, outputLatency = 0 } = this.context ?? {};
    return 1000 * (baseLatency + outputLatency);
  }

  private send(message: ToSink): void {
    this.node?.port.postMessage(message);
  }
}
