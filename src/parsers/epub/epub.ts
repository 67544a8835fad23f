/**
 * Turns an EPUB, given as the texts of its archive, into a book: a chapter for each document in reading order, with its
 * notes at the end. What is missing or damaged is passed over as long as something is left to see.
 */

import { BODY_TITLE, type Chapter, type DocumentModel } from '../../core/book/document.ts';
import { idleWordsRemover } from './captions.ts';
import { type Block, type ChapterText, xhtmlToBlocks } from './chapter-text.ts';
import { type Content, contentOf, listsOf } from './content.ts';
import { readContents } from './contents.ts';
import { type Entries, readEncrypted, readPackage, type SpineItem } from './package.ts';
import { findReferences, type LinkedText } from './references.ts';
import { type ContentsTarget, mapTocEntries } from './rows.ts';
import { beginsWithHeading, isHeading, withoutRepeatedTitle } from './titles.ts';

const NOTES_TITLE = '注释';
const COVER_TITLE = '封面';
const PROTECTED = '这本书有版权保护，只能用购买它的软件阅读';

interface Draft extends ContentsTarget {
  readonly content: Content;
}

/** Fails with a sentence for the person. */
export function parseEpub(files: Entries, fallbackTitle = '未命名'): DocumentModel {
  const book = readPackage(files);
  const encrypted = readEncrypted(files);
  if (book.spine.some(({ path }) => encrypted.has(path))) throw new Error(PROTECTED);
  const entries = readContents(files, book);
  const labels = new Map<string | null, string>();
  for (const { path, label } of entries) if (!labels.has(path)) labels.set(path, label);

  const documents = readDocuments(files, book.spine);
  const isRead = ({ path, isLinear }: SpineItem) => isLinear && documents.get(path)!.blocks.length > 0;
  const read = book.spine.filter(isRead);
  if (read.length === 0) throw new Error('EPUB 中未提取到正文');
  const hasContents = read.some(({ path }) => labels.has(path));

  const contents = new Map<string, Content>();
  const drafts: Draft[] = [];
  for (const { path } of read) {
    const { blocks, notes, lengths } = documents.get(path)!;
    const continues = hasContents && !labels.has(path) && !beginsWithHeading(blocks);
    /** As the book has it. */
    const written = continues ? '' : (labels.get(path) ?? blocks.find(isHeading)?.text ?? '');
    const title = continues
      ? (drafts.at(-1)?.title ?? BODY_TITLE)
      : written || inventedTitle(path, drafts.length + 1);
    const key = `${path}\n${written}`;
    const content =
      contents.get(key) ??
      contentOf([...withoutRepeatedTitle(blocks, written), ...withHeading(notes)], lengths);
    contents.set(key, content);
    drafts.push({ title, path, continues, isAppended: false, anchors: content.anchors, content });
  }

  const isShown = new Set(read.map(({ path }) => path));
  const beside = [...documents.keys()].filter((path) => !isShown.has(path) && !book.guides.has(path));
  const besideDrafts = beside.flatMap((path) => draftBeside(path, documents.get(path)!, labels.get(path)));
  const all = [...drafts, ...wantedBeside(drafts, besideDrafts, labels)];

  const references = findReferences(linkedTexts(all));
  const lists = new Map<Content, ReturnType<typeof listsOf>>();
  const chapters = all.map(({ title, continues, content }): Chapter => {
    const known = lists.get(content) ?? listsOf(content, references);
    lists.set(content, known);
    return { title, ...(continues && { continues }), ...known };
  });
  const toc = mapTocEntries(entries, all);
  return { title: book.title || fallbackTitle, chapters, ...(toc.length > 0 && { toc }) };
}

/** By their entry names. One that stands twice is read once. */
function readDocuments(files: Entries, spine: readonly SpineItem[]): ReadonlyMap<string, ChapterText> {
  const texts = new Map(
    spine.map(({ path, isPicture }) => [path, isPicture ? plateOf(path) : null] as const),
  );
  const documents = Array.from(texts, ([path, plate]) => {
    return { path, ...(plate ?? xhtmlToBlocks(files.get(path) ?? '', path)) };
  });
  const withoutIdleWords = idleWordsRemover(documents);
  return new Map(
    documents.map(({ path, blocks, ...rest }) => [path, { blocks: withoutIdleWords(blocks), ...rest }]),
  );
}

/** A picture that is a page of its own. */
function plateOf(asset: string): ChapterText {
  return { blocks: [{ kind: 'fig', text: '', asset }], notes: [], lengths: new Map() };
}

function inventedTitle(path: string, position: number): string {
  return /cover/i.test(path) ? COVER_TITLE : `第 ${position} 节`;
}

function withHeading(notes: readonly Block[]): readonly Block[] {
  return notes.length > 0 ? [{ kind: 'h3', text: NOTES_TITLE }, ...notes] : notes;
}

// Documents beside the reading order. They stand behind the last chapter, so that no chapter's number moves.

/** Nothing for a cover, and for a document that says nothing. */
function draftBeside(
  path: string,
  { blocks, notes, lengths }: ChapterText,
  label?: string,
): readonly Draft[] {
  if (blocks.length + notes.length === 0 || /cover/i.test(path)) return [];
  const title = label ?? blocks.find(isHeading)?.text ?? NOTES_TITLE;
  const content = contentOf([...withoutRepeatedTitle(blocks, title), ...notes], lengths);
  return [{ title, path, continues: false, isAppended: true, anchors: content.anchors, content }];
}

/** Those that hold notes alone, and those to which the contents or a reference lead. */
function wantedBeside(
  drafts: readonly Draft[],
  beside: readonly Draft[],
  labels: ReadonlyMap<string | null, string>,
): readonly Draft[] {
  if (beside.length === 0) return beside;
  const references = [...findReferences(linkedTexts([...drafts, ...beside])).values()].flat();
  const led = new Set(references.map(({ note }) => note.chapter));
  return beside.filter(
    ({ path, content }, at) =>
      led.has(drafts.length + at) ||
      labels.has(path) ||
      content.blocks.every((block) => block.isNote || isHeading(block)),
  );
}

/** One that stands twice has its references once. */
function linkedTexts(drafts: readonly Draft[]): readonly LinkedText[] {
  const texts = new Map<Content, LinkedText>();
  for (const [chapter, { path, content }] of drafts.entries()) {
    if (!texts.has(content)) texts.set(content, { path, chapter, ...content });
  }
  return [...texts.values()];
}
