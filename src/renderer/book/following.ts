/**
 * Behind the last words of a chapter in pages stands a link to the next one, for who is read to: a screen reader finds
 * nothing but the chapter on the page, and turns none.
 */

import { element } from '../dom/element.ts';
import { titleToShow } from './contents.ts';
import type { ReaderView } from './reader-view.ts';

/** Answers what is to be called when something else is on the page. */
export function wireFollowing(reader: ReaderView): () => void {
  const link = element('button', { type: 'button', className: 'heard-only', role: 'link', tabIndex: -1 });
  reader.content.after(link);
  link.addEventListener('click', () => {
    const { following } = reader;
    if (following) reader.reveal({ ...following, offset: 0 });
    // What is read next begins there.
    reader.viewport.focus({ preventScroll: true });
  });
  return () => {
    const { following } = reader;
    const title = following && reader.doc?.chapters[following.chapter]?.title;
    link.hidden = !following;
    link.textContent = title ? `下一章：${titleToShow(title)}` : '接着读';
  };
}
