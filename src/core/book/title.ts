/** A chapter's title. Headings that have no text of their own stand above the chapter's, each on a line of it. */

import { BODY_TITLE, type Chapter } from './document.ts';
import { isPlate } from './length.ts';

/** From above; the last one is the chapter's own. */
export const headingsOf = (title: string): readonly string[] => title.split('\n');

/** What the chapter is called where only it is meant. */
export const chapterName = (title: string): string => title.slice(title.lastIndexOf('\n') + 1);

/** Whether its text comes before any heading. The title of such a chapter is made up; a heading may say the same. */
export const isOpening = ({ title, isUntitled }: Chapter): boolean =>
  isUntitled === true && title === BODY_TITLE;

/** A picture alone has no heading, nor has text that comes before any, or that goes on with the chapter before. */
export const hasHeading = (chapter: Chapter): boolean =>
  !chapter.continues && !isPlate(chapter) && chapter.title.trim() !== '' && !isOpening(chapter);

/** What of the title stands above a chapter's text: nothing, or only its number, where a paragraph has its place. */
export function drawnTitle(chapter: Chapter): string {
  const inText = chapter.looks?.find((look) => look?.isTitle);
  if (!hasHeading(chapter)) return '';
  return inText ? (inText.number ?? '') : chapter.title;
}
