/** Plays sentences back to back, in the browser's audio thread. One that comes late is heard from its beginning. */

import { Resampler } from './resample.ts';
import type { FromSink, ToSink } from './sink-messages.ts';

// The audio thread's own globals.
declare const sampleRate: number;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: unknown): void;

class TtsSinkProcessor extends AudioWorkletProcessor {
  private readonly input: Resampler;
  private isDraining = false;
  private isPaused = false;
  private hasEnded = false;
  private playedOutFrames = 0;
  private underruns = 0;

  constructor({ processorOptions }: { processorOptions: { inSampleRate: number } }) {
    super();
    // Without a usable input rate 24,000 Hz is assumed; the output rate is the audio thread's own.
    this.input = new Resampler(processorOptions.inSampleRate || 24_000, sampleRate);
    this.port.onmessage = ({ data }: MessageEvent<ToSink>) => {
      if (data.type === 'pcm') this.input.append(data.samples);
      else if (data.type === 'drain') this.isDraining = true;
      else this.isPaused = data.type === 'pause';
    };
  }

  process(_inputs: unknown, [[out]]: [[Float32Array]]): boolean {
    // Nothing is pulled, so the read position stays and resuming goes on at the same sample.
    // Returning true keeps the processor running.
    if (this.isPaused) return true;
    const { input } = this;
    const filled = input.pull(out);
    this.playedOutFrames += out.length;
    if (!this.isDraining) {
      // Counts each block that ran short, but not the wait before the first sample, nor the end
      // after a drain.
      if (filled < out.length && input.totalIn > 0) this.underruns++;
      // Pulling moves the position on through silence too. With 100 samples received and a step of
      // 0.5, a block of 128 frames from 90 ends at 154; set back to 100, the next sentence starts
      // at its first sample.
      input.readPos = Math.min(input.readPos, input.totalIn);
    }
    this.tell('stats');
    // Blocks go on after the end, so hasEnded keeps the message from being sent again.
    if (this.isDraining && !this.hasEnded && input.readPos >= input.totalIn) {
      this.hasEnded = true;
      this.tell('end');
    }
    return true;
  }

  private tell(type: FromSink['type']): void {
    const { playedOutFrames, underruns } = this;
    const { readPos } = this.input;
    this.port.postMessage({ type, readPos, playedOutFrames, underruns } satisfies FromSink);
  }
}

registerProcessor('tts-sink', TtsSinkProcessor);
