/**
 * The pictures in the folder of the open one, in the order of the file tree: what pages are to a book. The list is asked
 * for anew with each picture, since files come and go; a step goes on from where the last one leads, whether that picture
 * shows already or not.
 */

import type { ImageNeighbors } from '../../bridge/families/files.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { FilePage } from '../shell/file-page.ts';

export interface FolderPictures {
  /** The index is −1 while the list is not known. */
  readonly now: ImageNeighbors;
  /** No step is under way. */
  readonly isSettled: boolean;
  /** `place` counts from 1. One that doesn't exist is no step. */
  goTo(place: number): void;
  /** The picture at this path shows, until `closed` is aborted. */
  enter(path: string, closed: AbortSignal): void;
}

const NONE: ImageNeighbors = { files: [], index: -1 };

export function createFolderPictures(
  page: Pick<FilePage, 'koviReader' | 'opening' | 'state'>,
  onChange: () => void,
): FolderPictures {
  let now = NONE;
  let steps = 0;
  let arrived = 0;

  const names = ({ files, index }: ImageNeighbors, path: string) => isSameFilePath(files[index], path);

  async function sync(path: string, closed: AbortSignal): Promise<void> {
    const step = steps;
    const found = await page.koviReader.imageNeighbors().catch(() => NONE);
    if (closed.aborted || step !== steps) return;
    now = names(found, path) ? found : NONE;
    onChange();
  }

  return {
    get now() {
      return now;
    },
    get isSettled() {
      return arrived === steps;
    },
    async goTo(place) {
      const { files, index } = now;
      const next = files[place - 1];
      if (index < 0 || next === undefined || place - 1 === index) return;
      now = { files, index: place - 1 };
      const step = ++steps;
      const opened = await page.opening.openByPath(next);
      if (step !== steps) return;
      arrived = step;
      // Refused, or failed: the place is that of the picture that still shows.
      const { file } = page.state;
      if (!opened && file?.kind === 'image') void sync(file.path, file.closed);
    },
    enter(path, closed) {
      if (!names(now, path)) now = NONE;
      void sync(path, closed);
    },
  };
}
