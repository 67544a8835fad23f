/** A chapter's title. Headings that have no text of their own stand above the chapter's, each on a line of it. */

/** From above; the last one is the chapter's own. */
export const headingsOf = (title: string): readonly string[] => title.split('\n');

/** What the chapter is called where only it is meant. */
export const chapterName = (title: string): string => title.slice(title.lastIndexOf('\n') + 1);
