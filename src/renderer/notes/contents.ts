/** The annotations of a book as rows of the contents tab. */

import type { Annotation } from '../../core/book/annotation.ts';
import type { DocumentModel } from '../../core/book/document.ts';
import { markedWords } from '../../core/book/notes-export.ts';
import { chapterName, isOpening } from '../../core/book/title.ts';
import { withSingleBlanks } from '../../core/text/short-title.ts';
import { TOC_SECTION } from '../../core/view/side-tabs.ts';
import type { ContentsRow } from '../shell/open-file.ts';

const EXCERPT_LENGTH = 40;

export function annotationRow(annotation: Annotation, doc: DocumentModel, go: () => void): ContentsRow {
  const text = markedWords(annotation, doc.chapters);
  const excerpt = withSingleBlanks(text).trim().slice(0, EXCERPT_LENGTH) || '批注';
  const chapter = doc.chapters[annotation.chapter];
  const title = chapter && !isOpening(chapter) ? chapterName(chapter.title) : '';
  return {
    section: TOC_SECTION.ANNOTATIONS,
    label: title ? `${title} · ${excerpt}` : excerpt,
    title: text.trim(),
    level: 1,
    data: { aid: annotation.id, ...(annotation.note && { note: annotation.note }) },
    go,
  };
}
