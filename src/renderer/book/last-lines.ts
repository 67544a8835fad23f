/**
 * No paragraph should end with a single character on a line of its own. Where one does, the letters of the paragraph are
 * set a little closer, which nobody sees and which makes room for it in the line before.
 */

import { boxOf } from './places.ts';

const CLOSE_SET = 'close-set';
/** A character and the mark behind it. */
const LONE_END_EM = 2.2;

/** For paragraphs that are laid out. Reads them all before it changes any: each change costs a layout. */
export function pullUpLastCharacters(paragraphs: readonly HTMLElement[], fontSize: number): void {
  for (const paragraph of paragraphs) paragraph.classList.remove(CLOSE_SET);
  const lone = paragraphs.filter((paragraph) => endsAlone(paragraph, LONE_END_EM * fontSize));
  for (const paragraph of lone) paragraph.classList.add(CLOSE_SET);
}

function endsAlone(paragraph: HTMLElement, width: number): boolean {
  const { length } = paragraph.textContent;
  // One that the book hides has no height.
  if (paragraph.clientHeight === 0 || length === 0) return false;
  // One for each column that the paragraph stands in.
  const column = [...paragraph.getClientRects()].at(-1)!;
  const last = boxOf(paragraph, length - 1);
  return last.right - column.left < width;
}
