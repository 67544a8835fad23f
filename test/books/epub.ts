// Writes a book as an EPUB file: a document for each chapter, and pictures by their names. Line feeds part a paragraph's lines.
import type { Chapter, DocumentModel } from '../../src/core/book/document.ts';
import { zip } from '../zip.ts';

/**
 * The ampersand has to go first. The other way round, a < would become &lt; and then &amp;lt;.
 */
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

export function epubOf(
  { title, chapters }: DocumentModel,
  pictures: Readonly<Record<string, Buffer>> = {},
): Buffer {
  // One name serves as id, address and archive entry, which keeps manifest, spine and content in
  // step. The index makes it unique even when titles repeat.
  const names = chapters.map((_, index) => `chapter${index}.xhtml`);
  const items = names.map((name) => `<item id="${name}" href="${name}" media-type="application/xhtml+xml"/>`);
  const spine = names.map((name) => `<itemref idref="${name}"/>`);
  return zip({
    mimetype: 'application/epub+zip',
    'META-INF/container.xml':
      '<container><rootfiles><rootfile full-path="book.opf"/></rootfiles></container>',
    'book.opf': `<package><metadata><dc:title>${escaped(title)}</dc:title></metadata><manifest>${items.join('')}</manifest><spine>${spine.join('')}</spine></package>`,
    ...Object.fromEntries(chapters.map((chapter, index) => [names[index]!, documentOf(chapter)])),
    ...pictures,
  });
}

/**
 * An asset at the same index replaces the paragraph, whose text is then dropped. Text is escaped
 * before its line feeds become br elements, as these would otherwise be escaped too and show up as
 * text.
 */
function documentOf({ title, paragraphs, assets }: Chapter): string {
  const rows = paragraphs.map((text, index) => {
    const picture = assets?.[index];
    return picture
      ? `<figure><img src="${picture}" alt=""/></figure>`
      : `<p>${escaped(text).replaceAll('\n', '<br/>')}</p>`;
  });
  return `<html><head><title>${escaped(title)}</title></head><body><h1>${escaped(title)}</h1>${rows.join('')}</body></html>`;
}
