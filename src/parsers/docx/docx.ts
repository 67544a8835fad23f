/**
 * Turns a Word document, given as the texts of its archive, into a book: the text of its paragraphs, cut into chapters
 * at the level of heading that the document itself uses for them.
 */

import { BODY_TITLE, type Chapter, type DocumentModel } from '../../core/book/document.ts';
import { cutLongParagraphs } from '../long-paragraphs.ts';
import { type DocxBlock, readBlocks } from './paragraphs.ts';

const DOCUMENT = 'word/document.xml';
const STYLES = 'word/styles.xml';

/** Fails with a sentence for the person. */
export function parseDocx(files: ReadonlyMap<string, string>, fallbackTitle = '未命名'): DocumentModel {
  const source = files.get(DOCUMENT);
  if (source === undefined) throw new Error(`不是有效的 .docx：缺少 ${DOCUMENT}`);
  const blocks = cutLongParagraphs(readBlocks(source, files.get(STYLES) ?? ''), (first) => first);
  const chapters = chaptersOf(blocks);
  if (chapters.length === 0) throw new Error('.docx 中未提取到正文');
  return { title: blocks.find(({ level }) => level === 1)?.text ?? fallbackTitle, chapters };
}

function chaptersOf(blocks: readonly DocxBlock[]): Chapter[] {
  const chapterLevel = chapterLevelOf(blocks);
  const chapters: { readonly title: string; readonly blocks: DocxBlock[] }[] = [];
  for (const block of blocks) {
    if (block.level > 0 && block.level === chapterLevel) {
      chapters.push({ title: block.text, blocks: [] });
    } else if (block.level === 0 || block.level > chapterLevel) {
      if (chapters.length === 0) chapters.push({ title: BODY_TITLE, blocks: [] });
      chapters.at(-1)!.blocks.push(block);
    }
  }
  return chapters
    .filter((chapter) => chapter.blocks.length > 0)
    .map(({ title, blocks }) => ({
      title,
      paragraphs: blocks.map(({ text }) => text),
      ...(blocks.some(({ look }) => look) && { looks: blocks.map(({ look }) => look) }),
    }));
}

/** The topmost level that occurs twice: a single heading above the others is the title. 0 without headings. */
function chapterLevelOf(blocks: readonly DocxBlock[]): number {
  const levels = new Set<number>();
  const repeated = new Set<number>();
  for (const { level } of blocks) if (level > 0) (levels.has(level) ? repeated : levels).add(level);
  const candidates = repeated.size > 0 ? repeated : levels;
  return candidates.size > 0 ? Math.min(...candidates) : 0;
}
