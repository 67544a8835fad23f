/**
 * Where reading aloud goes on in each file. The project keeps it; where it can't, this window remembers it for as long as the
 * file stays open.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { UnitSource } from '../../core/voice/source.ts';
import type { OpenFile } from '../shell/open-file.ts';
import type { Narrated, NarrationPlace } from './narrated.ts';

export interface ReadingPlace {
  /** The sentences from where the file was left, else from the first one on the page. */
  sourceFor(file: OpenFile, narrated: Narrated): Promise<UnitSource>;
  /** The sentence heard stands there. Saved from time to time. */
  reached(file: OpenFile, place: NarrationPlace): void;
  /** Saves at once what is not saved. */
  save(): void;
  /** Forgets the place: the next time the file is heard from its beginning. */
  clear(path: string): Promise<void>;
  isCleared(path: string): boolean;
  /** Lines may have moved in the file: only the stored place has moved with them. */
  forgetUnsaved(): void;
}

const SAVE_MIN_MS = 4000;

interface Left {
  readonly file: OpenFile;
  readonly place: NarrationPlace;
}

export function createReadingPlace(
  voices: Pick<KoviReader['voices'], 'getPosition' | 'recordPosition' | 'clearPosition'>,
): ReadingPlace {
  /** Null once the project has it. */
  let left: Left | null = null;
  let isSaved = true;
  let lastSave = Number.NEGATIVE_INFINITY;
  let saving: Promise<unknown> = Promise.resolve();
  const cleared = new Set<string>();

  function save(): void {
    const saved = left;
    if (!saved || isSaved) return;
    isSaved = true;
    lastSave = performance.now();
    const { file, place } = saved;
    if (file.path === null) return;
    saving = voices.recordPosition(file.path, place).then(({ ok }) => {
      if (ok && left === saved) left = null;
    }, mayFail);
  }

  return {
    async sourceFor(file, narrated) {
      await saving;
      if (left?.file === file) return narrated.sourceAt(left.place);
      const { path } = file;
      const stored = path === null ? null : await voices.getPosition(path).catch(mayFail);
      // A text that was once read as a book has a place that means nothing here.
      if (stored?.domain === narrated.beginning.domain) return narrated.sourceAt(stored);
      return path !== null && cleared.has(path) ? narrated.sourceAt(null) : narrated.sourceInView();
    },
    reached(file, place) {
      if (file.path !== null) cleared.delete(file.path);
      left = { file, place };
      isSaved = false;
      if (performance.now() - lastSave >= SAVE_MIN_MS) save();
    },
    save,
    async clear(path) {
      left = null;
      cleared.add(path);
      await voices.clearPosition(path).catch(mayFail);
    },
    isCleared: (path) => cleared.has(path),
    forgetUnsaved() {
      left = null;
    },
  };
}
