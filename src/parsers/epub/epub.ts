/**
 * Turns an EPUB, given as the texts of its archive, into a book: a chapter for each document in reading order, with its
 * notes at the end. What is missing or damaged is passed over as long as something is left to see.
 */

import { BODY_TITLE, type Chapter, type DocumentModel } from '../../core/book/document.ts';
import type { Block, ChapterText } from './blocks.ts';
import { idleWordsRemover } from './captions.ts';
import { xhtmlToBlocks } from './chapter-text.ts';
import { type Content, contentOf, listsOf } from './content.ts';
import { readContents } from './contents.ts';
import { type Entries, readEncrypted, readPackage, type SpineItem } from './package.ts';
import { findReferences, type LinkedText } from './references.ts';
import { type ContentsTarget, mapTocEntries } from './rows.ts';
import { beginsWithHeading, isHeading, withoutRepeatedTitle } from './titles.ts';

const NOTES_TITLE = '注释';
const COVER_TITLE = '封面';
const PROTECTED = '这本书有版权保护，只能用购买它的软件阅读';

/** What the contents call each document. */
type Labels = ReadonlyMap<string | null, string>;

interface Draft extends ContentsTarget {
  /** As `Chapter` has it. */
  readonly isUntitled: boolean;
  readonly content: Content;
}

/** Fails with a sentence for the person. */
export function parseEpub(files: Entries, fallbackTitle = '未命名'): DocumentModel {
  const book = readPackage(files);
  const encrypted = readEncrypted(files);
  if (book.spine.some(({ path }) => encrypted.has(path))) throw new Error(PROTECTED);
  const entries = readContents(files, book);
  const labels: Labels = new Map(entries.toReversed().map(({ path, label }) => [path, label] as const));
  const documents = readDocuments(files, book.spine);
  const read = book.spine.filter(({ path, isLinear }) => isLinear && documents.get(path)!.blocks.length > 0);
  if (read.length === 0) throw new Error('EPUB 中未提取到正文');

  const drafts = draftsInOrder(read, documents, labels);
  const left = new Map(documents);
  for (const path of [...read.map(({ path }) => path), ...book.guides]) left.delete(path);
  const all = [...drafts, ...draftsBeside(drafts, left, labels)];
  const toc = mapTocEntries(entries, all);
  return {
    title: book.title || fallbackTitle,
    chapters: chaptersOf(all),
    ...(toc.length > 0 && { toc }),
  };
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

function draftsInOrder(
  spine: readonly SpineItem[],
  documents: ReadonlyMap<string, ChapterText>,
  labels: Labels,
): readonly Draft[] {
  const hasContents = spine.some(({ path }) => labels.has(path));
  const contents = new Map<string, Content>();
  const drafts: Draft[] = [];
  for (const { path } of spine) {
    const { blocks, notes, lengths } = documents.get(path)!;
    const continues = hasContents && !labels.has(path) && !beginsWithHeading(blocks);
    /** The title as the book has it. */
    const written = continues ? '' : (labels.get(path) ?? blocks.find(isHeading)?.text ?? '');
    const title = continues
      ? (drafts.at(-1)?.title ?? BODY_TITLE)
      : written || inventedTitle(path, drafts.length + 1);
    const key = `${path}\n${written}`;
    const content =
      contents.get(key) ??
      contentOf([...withoutRepeatedTitle(blocks, written), ...withHeading(notes)], lengths);
    contents.set(key, content);
    const isUntitled = continues ? (drafts.at(-1)?.isUntitled ?? true) : written === '';
    drafts.push({ title, isUntitled, path, continues, isAppended: false, anchors: content.anchors, content });
  }
  return drafts;
}

function chaptersOf(drafts: readonly Draft[]): readonly Chapter[] {
  const references = findReferences(linkedTexts(drafts));
  const notes = new Set(
    [...references.values()].flat().flatMap(({ note: { chapter, from, to } }) => {
      return drafts[chapter]!.content.blocks.slice(from, to);
    }),
  );
  const lists = new Map<Content, ReturnType<typeof listsOf>>();
  return drafts.map(({ title, isUntitled, continues, content }): Chapter => {
    const known = lists.get(content) ?? listsOf(content, references, notes);
    lists.set(content, known);
    return { title, ...(isUntitled && { isUntitled }), ...(continues && { continues }), ...known };
  });
}

function inventedTitle(path: string, position: number): string {
  return /cover/i.test(path) ? COVER_TITLE : `第 ${position} 节`;
}

function withHeading(notes: readonly Block[]): readonly Block[] {
  return notes.length > 0 ? [{ kind: 'h3', text: NOTES_TITLE }, ...notes] : notes;
}

// Documents beside the reading order. They stand behind the last chapter, so that no chapter's number moves.

const CONTENTS_TITLE = /^(?:目\s*[录錄次]|(?:table of )?contents)$/i;

/** Documents that hold notes alone, or to which the contents or a reference lead; no covers and no contents pages. */
function draftsBeside(
  drafts: readonly Draft[],
  documents: ReadonlyMap<string, ChapterText>,
  labels: Labels,
): readonly Draft[] {
  const beside = [...documents].flatMap(([path, { blocks, notes, lengths }]): Draft[] => {
    const written = labels.get(path) ?? blocks.find(isHeading)?.text;
    const title = written ?? NOTES_TITLE;
    const isEmpty = blocks.length + notes.length === 0;
    if (isEmpty || /cover/i.test(path) || CONTENTS_TITLE.test(title)) return [];
    const content = contentOf([...withoutRepeatedTitle(blocks, title), ...notes], lengths);
    const isUntitled = written === undefined;
    return [
      { title, isUntitled, path, continues: false, isAppended: true, anchors: content.anchors, content },
    ];
  });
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
