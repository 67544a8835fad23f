/** The annotations of a book as a Markdown file that a person takes away. */

import type { Annotation } from './annotation.ts';
import type { BookRange, DocumentModel } from './document.ts';
import { struckWithin, struckWordsOf, tellStruckWords } from './struck-words.ts';
import { chapterName } from './title.ts';

/** The name proposed for an excerpt. A title can hold what no file name may. */
export function excerptName(title: string): string {
  return `${title.replace(/[/\\:*?"<>|\p{Cc}]+/gu, ' ').trim()}-批注.md`;
}

/** The words of a mark, for a reader who doesn't see the page. */
export function markedWords(
  { chapter, paragraph, start, end, text = '' }: BookRange & Pick<Annotation, 'text'>,
  chapters: DocumentModel['chapters'],
): string {
  const whole = chapters[chapter]?.paragraphs[paragraph];
  // The mark of an older file may have lost its place.
  if (whole?.slice(start, end) !== text) return text;
  return tellStruckWords(text, struckWithin(struckWordsOf(chapters[chapter]!, paragraph), start, end));
}

/** All annotations of a book, in its order, as an excerpt in Markdown. */
export function exportMarkdown(
  annotations: readonly Annotation[],
  { title, chapters }: DocumentModel,
): string {
  const lines = [`# ${title} — 批注摘录`, ''];
  const inOrder = annotations.toSorted(
    (a, b) => a.chapter - b.chapter || a.paragraph - b.paragraph || a.start - b.start,
  );
  let last: number | undefined;
  for (const annotation of inOrder) {
    let { chapter } = annotation;
    while (chapter > 0 && chapters[chapter]?.continues) chapter--;
    if (chapter !== last) {
      last = chapter;
      lines.push(`## ${chapterName(chapters[chapter]?.title ?? `第 ${chapter + 1} 章`)}`, '');
    }
    lines.push(`> ${markedWords(annotation, chapters)}`);
    // Wide spaces: others are too narrow beside Chinese text, and some renderers drop them.
    if (annotation.note) lines.push('', `\u3000\u3000—— ${annotation.note}`);
    lines.push('');
  }
  return lines.join('\n');
}
