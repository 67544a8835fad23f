/** What readers see of a book against the browser's own text of its documents. Every stored note depends on it. */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { parseByKind } from '../../src/parsers/book.ts';
import { readPackage } from '../../src/parsers/epub/package.ts';
import { barePages } from '../browser.ts';
import { SAMPLES } from './samples.ts';

/**
 * The samples share one page; visibleLines replaces its whole body, so nothing is left over from
 * the document before.
 */
const pages = barePages();
let page: Page;
beforeAll(async () => {
  page = await pages.take();
});
afterAll(pages.close);

/** The lines of a document as the browser sets them, without its notes. */
function visibleLines(source: string): Promise<string[]> {
  return page.evaluate((source) => {
    const { documentElement } = new DOMParser().parseFromString(source, 'application/xhtml+xml');
    // Broken XML does not throw here but yields a document with this element, whose message would
    // otherwise be compared as if it were the book's text.
    const error = documentElement.querySelector('parsererror');
    if (error) throw new Error(error.textContent ?? '');
    for (const note of documentElement.querySelectorAll('[*|type="footnote"], [role="doc-footnote"]'))
      note.remove();
    // Moved into the live document because innerText follows the layout: without it there would be
    // no line breaks between blocks.
    document.body.replaceChildren(...documentElement.querySelector('body')!.childNodes);
    // biome-ignore lint/performance/useDomNodeTextContent: the text as it is set, with its lines.
    return document.body.innerText.split('\n');
  }, source);
}

/**
 * Spaces and breaks may differ between the two sides, so only the other characters are compared.
 */
const bare = (text: string) => text.replace(/\s+/g, '');

it.each(Object.entries(SAMPLES))('shows the whole text of %s in its order', async (_, { files }) => {
  const book = parseByKind('epub', { files }, 'a.epub');
  const { spine } = readPackage(new Map(Object.entries(files)));
  expect(book.chapters).toHaveLength(spine.length);

  let length = 0;
  let found = 0;
  const missing: string[] = [];
  for (const [at, { path }] of spine.entries()) {
    const { title, paragraphs } = book.chapters[at]!;
    const shown = bare([title, ...paragraphs].join(''));
    let from = 0;
    // Each line is searched for after the end of the last one found, which checks the order too. A
    // missing line leaves the start where it was, so later ones can still match: with ab, x, ef
    // against abcdef, 4 of 5 characters are found. Empty lines add nothing.
    for (const line of (await visibleLines(files[path]!)).map(bare)) {
      length += line.length;
      const place = shown.indexOf(line, from);
      if (place < 0) missing.push(line);
      else {
        found += line.length;
        from = place + line.length;
      }
    }
  }
  expect(found / length, missing.join('\n')).toBeGreaterThanOrEqual(0.995);
});

it.each(Object.entries(SAMPLES))('leads from the contents of %s to their headings', (_, { files, rows }) => {
  const { chapters, toc = [] } = parseByKind('epub', { files }, 'a.epub');
  expect(toc).toHaveLength(rows);
  for (const { label, chapter, paragraph } of toc) {
    const { title, paragraphs } = chapters[chapter]!;
    // A heading may have become the chapter's title instead of its first paragraph, so an entry
    // that leads to paragraph 0 may match either.
    const target = paragraph === 0 ? `${title}${paragraphs[0]}` : paragraphs[paragraph]!;
    expect(bare(target)).toContain(bare(label));
  }
});
