/** What can be read aloud, whatever its kind: where its sentences come from, and how they show on the page. */

import type { NarrationRecord } from '../../core/project/narration.ts';
import type { SpeechUnit, UnitSource } from '../../core/voice/source.ts';

export type NarrationPlace = Omit<NarrationRecord, 'updatedAt'>;

export interface Narrated<Unit extends SpeechUnit = SpeechUnit> {
  /** The element in which its text comes and goes. */
  readonly host: HTMLElement;
  /** Where it begins. Whoever has heard it to the end is there again. */
  readonly beginning: NarrationPlace;
  /** The part of the window in which its text can be seen. */
  area(): Box;
  /** Why it can't be read aloud as it is shown now, as a sentence. */
  refusal(): string | null;
  /** The sentences from the stored place on, or from the beginning. */
  sourceAt(place: NarrationPlace | null): UnitSource<Unit>;
  /** The sentences from the first one that begins on the page. */
  sourceInView(): UnitSource<Unit>;
  /** The sentences from this very one on. */
  sourceFrom(unit: Unit): UnitSource<Unit>;
  sourceAfter(unit: Unit): UnitSource<Unit>;
  /** The sentences from the one at a point of the window; null where there is none. */
  sourceAtPoint(x: number, y: number): UnitSource<Unit> | null;
  placeOf(unit: Unit): NarrationPlace;
  /** Brings the sentence into view. False while its text is still on the way. */
  reveal(unit: Unit): boolean;
  /** How much of the sentence stands on the page that shows its beginning, from 0 to 1. Without it, all. */
  shareOnPage?(unit: Unit): number;
  revealEnd?(unit: Unit): void;
  /** What is heard needs no veil any more. Nothing without fog. */
  clearFog(unit: Unit): void;
  /** Marks what holds the sentence, and answers the sentence itself as far as it is in the page. */
  mark(unit: Unit | null): readonly Range[];
}

export type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>;
