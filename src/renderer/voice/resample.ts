/** Turns the samples of one sentence after the other into those of the audio device, by linear interpolation. */

interface Chunk {
  /** Counted from the first sample ever received. */
  readonly start: number;
  readonly samples: Float32Array;
}

export class Resampler {
  /** In samples received, with a fraction: where the next output frame is taken from. */
  readPos = 0;
  totalIn = 0;
  private readonly step: number;
  private chunks: readonly Chunk[] = [];
  /** Repeated behind the end. */
  private lastSample = 0;

  constructor(inRate: number, outRate: number) {
    this.step = inRate / outRate;
  }

  append(samples: Float32Array): void {
    this.chunks = [...this.chunks, { start: this.totalIn, samples }];
    this.totalIn += samples.length;
    this.lastSample = samples.at(-1) ?? this.lastSample;
  }

  /** Answers from which frame on there was no input; these are silent. The position moves on all the same. */
  pull(out: Float32Array): number {
    let filled = out.length;
    for (let frame = 0; frame < out.length; frame++) {
      const position = this.readPos + frame * this.step;
      if (position < this.totalIn) out[frame] = this.sampleAt(position);
      else {
        out[frame] = 0;
        filled = Math.min(filled, frame);
      }
    }
    this.readPos += out.length * this.step;
    const isPlayed = ({ start, samples }: Chunk) => start + samples.length <= Math.floor(this.readPos);
    if (this.chunks[0] && isPlayed(this.chunks[0]))
      this.chunks = this.chunks.filter((each) => !isPlayed(each));
    return filled;
  }

  private sampleAt(position: number): number {
    const index = Math.floor(position);
    const sample = this.inputAt(index);
    return sample + (this.inputAt(index + 1) - sample) * (position - index);
  }

  private inputAt(index: number): number {
    for (const { start, samples } of this.chunks) {
      if (index < start + samples.length) return samples[index - start]!;
    }
    return this.lastSample;
  }
}
