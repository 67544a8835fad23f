/**
 * Turns an EPUB, given as the texts of its archive, into a book: a chapter for each document in reading order, with its
 * notes at the end. What is missing or damaged is passed over as long as text is left.
 */

import type { Chapter, DocumentModel } from '../../core/book/document.ts';
import { cutLongParagraphs } from '../long-paragraphs.ts';
import { type Block, type ChapterText, xhtmlToBlocks } from './chapter-text.ts';
import { readContents } from './contents.ts';
import { type Entries, readPackage } from './package.ts';
import { type ContentsTarget, mapTocEntries } from './rows.ts';

const NOTES_TITLE = '注释';
const COVER_TITLE = '封面';

/** Fails with a sentence for the person. */
export function parseEpub(files: Entries, fallbackTitle = '未命名'): DocumentModel {
  const book = readPackage(files);
  const entries = readContents(files, book);
  const labels = new Map<string | null, string>();
  for (const { path, label } of entries) if (!labels.has(path)) labels.set(path, label);

  const chapters: Chapter[] = [];
  const targets: ContentsTarget[] = [];
  const read = new Map<string, ChapterText>();
  for (const path of book.spine) {
    const text = read.get(path) ?? xhtmlToBlocks(files.get(path) ?? '', path);
    read.set(path, text);
    const { blocks, notes } = text;
    if (blocks.length === 0) continue;
    const title = labels.get(path) ?? titleOf(blocks, path, chapters.length + 1);
    const paragraphs = cutLongParagraphs(
      [...withoutLeadingTitle(blocks, title), ...noteBlocks(notes)],
      ({ kind, text }) => ({ kind, text }),
    );
    chapters.push({
      title,
      paragraphs: paragraphs.map(({ text }) => text),
      kinds: paragraphs.map(({ kind }) => kind),
      assets: paragraphs.map(({ asset }) => asset ?? null),
    });
    targets.push({ title, path, anchors: anchorsOf(paragraphs) });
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

/** Readers show the chapter's title themselves: headings at its head that only repeat it, or parts of it, go. */
function withoutLeadingTitle(blocks: readonly Block[], title: string): readonly Block[] {
  const whole = comparable(title);
  if (!whole) return blocks;
  const kept: Block[] = [];
  for (const [at, block] of blocks.entries()) {
    const text = isHeading(block) ? comparable(block.text) : '';
    if (text && whole.includes(text)) continue;
    if (!text || text.length > PASSED_MAX_LENGTH || kept.length === MAX_PASSED) {
      return [...kept, ...blocks.slice(at)];
    }
    kept.push(block);
  }
  return kept;
}

/** Short headings of another text, such as a part's number, may stand before the title. */
const MAX_PASSED = 2;
const PASSED_MAX_LENGTH = 12;

function comparable(text: string): string {
  return text.replace(/[\s·・:：.．、（）()]+/g, '').toLowerCase();
}

function isHeading({ kind }: Block): boolean {
  return kind === 'h2' || kind === 'h3';
}

function noteBlocks(notes: readonly string[]): Block[] {
  if (notes.length === 0) return [];
  const numbered = notes.map((text, at): Block => ({ kind: 'note', text: `[${at + 1}] ${text}` }));
  return [{ kind: 'h3', text: NOTES_TITLE }, ...numbered];
}

function anchorsOf(blocks: readonly Block[]): ReadonlyMap<string, number> {
  const anchors = new Map<string, number>();
  for (const [at, { ids = [] }] of blocks.entries()) {
    for (const id of ids) if (!anchors.has(id)) anchors.set(id, at);
  }
  return anchors;
}
