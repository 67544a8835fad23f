/** What reading aloud reads: sentences one after another, each with the place where it stands. */

export interface SpeechUnit {
  /** Counts on from 0 within its source. */
  readonly index: number;
  /** What is spoken. */
  readonly text: string;
}

export interface UnitSource<Unit extends SpeechUnit = SpeechUnit> {
  /** Null at the end. */
  nextUnit(): Unit | null | Promise<Unit | null>;
}
