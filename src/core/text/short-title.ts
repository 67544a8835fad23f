/** Texts where there is room for a few words in one line. */

/** No title is longer that anybody reads. */
const LONGEST_TITLE = 300;

/** What is drawn of a text where a few words are expected: a file may have millions of characters there. */
export function beginningOf(text: string, most = LONGEST_TITLE): string {
  if (text.length <= most) return text;
  // Never half a character.
  return `${text.slice(0, most).replace(/[\ud800-\udbff]$/, '')}…`;
}

/** Line breaks and ordinary blanks in a row are one blank. Wide ones, as between the characters of a title, are text. */
export const inOneLine = (text: string): string => text.replace(/[ \t\r\n]+/g, ' ');

/** Whatever blanks stand in a row are one: where only a few words have room, such as those of a form would push them out. */
export const withSingleBlanks = (text: string): string => text.replace(/\s+/g, ' ');
