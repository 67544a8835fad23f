/** The way of spoken sentences to the loudspeaker, for one stretch of reading. Paused, it goes on at the same sample. */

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
      // The device still has the last words.
      const { baseLatency, outputLatency } = context;
      if (data.type === 'end') setTimeout(onEnd, 1000 * (baseLatency + outputLatency));
    };
    node.connect(context.destination);
    this.node = node;
    // Without a device this never settles.
    context.resume().catch(() => {});
  }

  enqueue(samples: Float32Array): void {
    this.send({ type: 'pcm', samples });
  }

  drain(): void {
    this.send({ type: 'drain' });
  }

  /** The device stays in use: the system forgets a player that gives it back, and its play key would do nothing. */
  suspend(): void {
    this.send({ type: 'pause' });
  }

  resume(): void {
    this.send({ type: 'resume' });
  }

  /** Silent at once. */
  close(): void {
    const { context, node } = this;
    this.context = null;
    this.node = null;
    node?.disconnect();
    context?.close().catch(() => {});
  }

  private send(message: ToSink): void {
    this.node?.port.postMessage(message);
  }
}
