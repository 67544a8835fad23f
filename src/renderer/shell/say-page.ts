/** Says to which page a key has led, and in which chapter or picture that is, as soon as it shows. */

import type { FilePage } from './file-page.ts';

export function wireHeardPlace({ state, positions, tellListener }: FilePage): void {
  /** A key was pressed since a place was said last: pages that are still being counted say nothing. */
  let isAsked = false;
  let last = { part: '', page: 0 };
  addEventListener(
    'keydown',
    () => {
      isAsked = true;
    },
    { capture: true },
  );
  positions.onMoved(() => {
    const { file } = state;
    const { page, pages, estimate, chapterTitle } = file?.facts?.() ?? {};
    if (!file || page === undefined) return;
    const part = chapterTitle || file.name;
    const isSamePart = part === last.part;
    if (isSamePart && page === last.page) return;
    const place = `${estimate === 'all' ? '约' : ''}第 ${page} 页，共${estimate ? '约' : ''} ${pages} 页`;
    if (isAsked) tellListener(isSamePart ? place : `${part}，${place}`);
    isAsked = false;
    last = { part, page };
  });
}
