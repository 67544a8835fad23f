/** Says to which page a key has led, and in which chapter or picture that is, as soon as it shows. */

import type { FilePage } from './file-page.ts';

export function wireHeardPlace({ state, positions, tellListener }: FilePage): void {
  /** A key was pressed since a place was said last: pages that are still being counted say nothing. */
  let isAsked = false;
  let [lastChapter, lastPlace] = ['', ''];
  addEventListener(
    'keydown',
    () => {
      isAsked = true;
    },
    { capture: true },
  );
  positions.onMoved(() => {
    const { file } = state;
    const { page, pages, chapterTitle } = file?.facts?.() ?? {};
    if (!file || page === undefined) return;
    const chapter = chapterTitle || file.name;
    const place = `第 ${page} 页，共 ${pages} 页`;
    const isNew = chapter !== lastChapter || !place.startsWith(lastPlace);
    if (isAsked && isNew) tellListener(chapter === lastChapter ? place : `${chapter}，${place}`);
    if (isNew) isAsked = false;
    [lastChapter, lastPlace] = [chapter, `第 ${page} 页，`];
  });
}
