/** What the page and its audio thread tell each other. */

export type ToSink =
  /** One sentence, to be played behind all others. */
  | { readonly type: 'pcm'; readonly samples: Float32Array }
  /** No more will come. */
  | { readonly type: 'drain' }
  /** Silence, until it goes on at the same sample. */
  | { readonly type: 'pause' | 'resume' };

export interface FromSink {
  /** "end" comes once, when all is played after "drain"; "stats" after every stretch played. */
  readonly type: 'stats' | 'end';
  /** How many of the samples received were played. */
  readonly readPos: number;
  readonly playedOutFrames: number;
  /** How often there was nothing to play between two sentences. */
  readonly underruns: number;
}
