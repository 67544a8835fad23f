/** The settings row that tells where reading aloud resumes in the open file, and clears that. */

import { mayFail } from '../../core/app/faults.ts';
import { clearPositionRowFor } from '../../core/project/narration.ts';
import { elementById } from '../dom/element.ts';
import type { PageBase } from '../shell/base.ts';
import { canNarrate } from './can-narrate.ts';
import type { ReadingPlace } from './narration-place.ts';

interface RowContext extends Pick<PageBase, 'state' | 'koviReader' | 'elements'> {
  isNarrating(): boolean;
  readonly place: Pick<ReadingPlace, 'clear' | 'isCleared'>;
}

export function createPositionRow({ state, koviReader, elements, isNarrating, place }: RowContext) {
  const text = elementById('np-pos-state');
  const clear = elements['np-pos-clear'];

  async function refresh(): Promise<void> {
    const path = state.file?.path ?? null;
    const narrating = isNarrating();
    const isKept = path !== null && !narrating;
    // While something is being read aloud, or with no file open, no stored position is asked for
    // and the row is built with null.
    const position = isKept ? await koviReader.voices.getPosition(path).catch(mayFail) : null;
    // Another file may have been opened during the wait. The answer then belongs to the old path
    // and is dropped, so it can't be shown for the new one.
    if (path !== (state.file?.path ?? null)) return;
    // Asked after the wait, so that a clearing made in the meantime still counts.
    const cleared = path !== null && place.isCleared(path);
    const hasText = canNarrate(state.file);
    const row = clearPositionRowFor({
      bridge: true,
      hasFile: path !== null,
      hasText,
      narrating,
      position,
      cleared,
    });
    text.textContent = row.text;
    clear.disabled = !row.enabled;
  }

  clear.addEventListener('click', async () => {
    const path = state.file?.path;
    if (path == null) return;
    // Disabled before the wait, so a second click can't start another clearing. The refresh below
    // then sets the button from the row it gets.
    clear.disabled = true;
    await place.clear(path);
    // It says what is stored, also when nothing could be cleared.
    await refresh();
  });
  return { refresh };
}
