/**
 * Turns an EPUB, given as the texts of its archive, into a book: a chapter for each document in reading order, with its
 * notes at the end. What is missing or damaged is passed over as long as text is left.
 */

import { BODY_TITLE, type Chapter, type DocumentModel } from '../../core/book/document.ts';
import { cutLongParagraphs } from '../long-paragraphs.ts';
import { idleWordsRemover } from './captions.ts';
import { type Block, type ChapterText, xhtmlToBlocks } from './chapter-text.ts';
import { readContents } from './contents.ts';
import { type Entries, readPackage } from './package.ts';
import { type ContentsTarget, mapTocEntries } from './rows.ts';
import { beginsWithHeading, isHeading, withoutRepeatedTitle } from './titles.ts';

const NOTES_TITLE = '注释';
const COVER_TITLE = '封面';

/** Fails with a sentence for the person. */
export function parseEpub(files: Entries, fallbackTitle = '未命名'): DocumentModel {
  const book = readPackage(files);
  const entries = readContents(files, book);
  const labels = new Map<string | null, string>();
  for (const { path, label } of entries) if (!labels.has(path)) labels.set(path, label);

  const documents = readDocuments(files, book.spine);
  const hasContents = [...documents.keys()].some((path) => labels.has(path));
  const contents = new Map<string, Content>();
  const chapters: Chapter[] = [];
  const targets: ContentsTarget[] = [];
  for (const path of book.spine) {
    const document = documents.get(path);
    if (!document) continue;
    const { blocks, notes } = document;
    const continues = hasContents && !labels.has(path) && !beginsWithHeading(blocks);
    /** As the book has it. */
    const written = continues ? '' : (labels.get(path) ?? blocks.find(isHeading)?.text ?? '');
    const title = continues
      ? (chapters.at(-1)?.title ?? BODY_TITLE)
      : written || inventedTitle(path, chapters.length + 1);
    const key = `${path}\n${written}`;
    const content =
      contents.get(key) ?? contentOf([...withoutRepeatedTitle(blocks, written), ...withHeading(notes)]);
    contents.set(key, content);
    const { anchors, ...lists } = content;
    chapters.push({ title, ...(continues && { continues }), ...lists });
    targets.push({ title, path, continues, anchors });
  }
  if (chapters.length === 0) throw new Error('EPUB 中未提取到正文');

  const toc = mapTocEntries(entries, targets);
  return { title: book.title || fallbackTitle, chapters, ...(toc.length > 0 && { toc }) };
}

/** The documents that have text, by their entry names. One that stands twice is read once. */
function readDocuments(files: Entries, spine: readonly string[]): ReadonlyMap<string, ChapterText> {
  const texts = Array.from(new Set(spine), (path) => {
    return { path, ...xhtmlToBlocks(files.get(path) ?? '', path) };
  }).filter(({ blocks }) => blocks.length > 0);
  const withoutIdleWords = idleWordsRemover(texts);
  return new Map(texts.map(({ path, blocks, notes }) => [path, { blocks: withoutIdleWords(blocks), notes }]));
}

function inventedTitle(path: string, position: number): string {
  return /cover/i.test(path) ? COVER_TITLE : `第 ${position} 节`;
}

/** What a chapter has beside its title. */
interface Content extends Required<Pick<Chapter, 'paragraphs' | 'kinds' | 'assets'>> {
  readonly looks?: Chapter['looks'];
  readonly anchors: ContentsTarget['anchors'];
}

function contentOf(blocks: readonly Block[]): Content {
  const paragraphs = cutLongParagraphs(blocks, ({ kind, text }) => ({ kind, text }));
  return {
    paragraphs: paragraphs.map(({ text }) => text),
    kinds: paragraphs.map(({ kind }) => kind),
    assets: paragraphs.map(({ asset }) => asset ?? null),
    ...(paragraphs.some(({ look }) => look) && { looks: paragraphs.map(({ look }) => look ?? null) }),
    anchors: anchorsOf(paragraphs),
  };
}

function withHeading(notes: readonly Block[]): readonly Block[] {
  return notes.length > 0 ? [{ kind: 'h3', text: NOTES_TITLE }, ...notes] : notes;
}

function anchorsOf(blocks: readonly Block[]): ReadonlyMap<string, number> {
  const anchors = new Map<string, number>();
  for (const [at, { ids = [] }] of blocks.entries()) {
    for (const id of ids) if (!anchors.has(id)) anchors.set(id, at);
  }
  return anchors;
}
