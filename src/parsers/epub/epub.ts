/**
 * Turns an EPUB, given as the texts of its archive, into a book: a chapter for each document in reading order, with its
 * notes at the end. What is missing or damaged is passed over as long as text is left.
 */

import { BODY_TITLE, type Chapter, type DocumentModel } from '../../core/book/document.ts';
import { cutLongParagraphs } from '../long-paragraphs.ts';
import { idleWordsRemover } from './captions.ts';
import { type Block, xhtmlToBlocks } from './chapter-text.ts';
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

  // A document that stands twice is read once.
  const documents = new Map(
    [...new Set(book.spine)].map((path) => [path, xhtmlToBlocks(files.get(path) ?? '', path)] as const),
  );
  const withoutIdleWords = idleWordsRemover(documents.values());
  const texts = new Map(
    [...documents].map(([path, { blocks, notes }]) => [
      path,
      [...withoutIdleWords(blocks), ...withHeading(notes)],
    ]),
  );
  /** By the blocks from which it was made. */
  const contents = new Map<readonly Block[], Content>();
  const hasContents = book.spine.some((path) => labels.has(path));
  const chapters: Chapter[] = [];
  const targets: ContentsTarget[] = [];
  for (const path of book.spine) {
    const blocks = texts.get(path)!;
    if (documents.get(path)!.blocks.length === 0) continue;
    const label = labels.get(path);
    const continues = hasContents && label === undefined && !beginsWithHeading(blocks);
    const title = continues
      ? (chapters.at(-1)?.title ?? BODY_TITLE)
      : (label ?? titleOf(blocks, path, chapters.length + 1));
    const shown = continues ? blocks : withoutRepeatedTitle(blocks, title);
    const content = contents.get(shown) ?? contentOf(shown);
    contents.set(shown, content);
    const { anchors, ...lists } = content;
    chapters.push({ title, ...(continues && { continues }), ...lists });
    targets.push({ title, path, continues, anchors });
  }
  if (chapters.length === 0) throw new Error('EPUB 中未提取到正文');

  const toc = mapTocEntries(entries, targets);
  return { title: book.title || fallbackTitle, chapters, ...(toc.length > 0 && { toc }) };
}

/** The title of a chapter that the contents don't name. */
function titleOf(blocks: readonly Block[], path: string, position: number): string {
  const heading = blocks.find(isHeading);
  if (heading) return heading.text;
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
