/**
 * A plain text as a book: only one that no line index can serve, such as one that was dropped without a place on the disk.
 * Lines that are headings beyond doubt open a chapter, and each chapter's own layout tells whether its paragraphs are lines
 * or stand between blank lines.
 */

import { BODY_TITLE, type Chapter, type DocumentModel } from '../core/book/document.ts';
import { cutLongParagraphs } from './long-paragraphs.ts';

/** Matched against a whole trimmed line. */
const CHAPTER_PATTERNS: readonly RegExp[] = [
  /^第\s*[0-9零一二三四五六七八九十百千万]+\s*[章回节卷篇部]\s*.{0,40}$/s,
  /^[Cc]hapter\s+[0-9]+.{0,40}$/s,
  /^#{1,3}\s+\S.{0,60}$/s,
];
const HEADING_MAX_LENGTH = 60;

export function parseText(content: string, fallbackTitle = '未命名'): DocumentModel {
  const lines = content.replace(/^\uFEFF/, '').split(/\r\n|\r|\n/);
  const chapters: Chapter[] = [];
  let title = BODY_TITLE;
  let from = 0;
  const closeChapter = (end: number) => {
    const paragraphs = paragraphsOf(lines.slice(from, end));
    if (paragraphs.length > 0) chapters.push({ title, ...(from === 0 && { isUntitled: true }), paragraphs });
  };
  for (const [at, line] of lines.entries()) {
    if (!isChapterHeading(line)) continue;
    closeChapter(at);
    title = cleanHeading(line);
    from = at + 1;
  }
  closeChapter(lines.length);
  if (chapters.length > 0) return { title: titleOf(lines) || fallbackTitle, chapters };

  const paragraphs = paragraphsOf(lines);
  return {
    title: fallbackTitle,
    chapters: paragraphs.length > 0 ? [{ title: BODY_TITLE, isUntitled: true, paragraphs }] : [],
  };
}

function isChapterHeading(line: string): boolean {
  const text = line.trim();
  return text.length <= HEADING_MAX_LENGTH && CHAPTER_PATTERNS.some((pattern) => pattern.test(text));
}

function cleanHeading(line: string): string {
  return line.replace(/^\s*#+\s+/, '').trim();
}

/** A first line marked as the topmost heading names the book. */
function titleOf(lines: readonly string[]): string {
  const first = lines.find((line) => line.trim() !== '') ?? '';
  return /^\s*#\s/.test(first) ? cleanHeading(first) : '';
}

function paragraphsOf(lines: readonly string[]): readonly string[] {
  const whole = splitParagraphs(lines).map((text) => ({ text }));
  return cutLongParagraphs(whole, (first) => first).map(({ text }) => text);
}

function splitParagraphs(lines: readonly string[]): string[] {
  const trimmed = lines.map((line) => line.trim());
  if (!trimmed.includes('')) return trimmed;
  const paragraphs: string[] = [];
  let open: string[] = [];
  for (const line of [...trimmed, '']) {
    if (line) open.push(line);
    else if (open.length > 0) {
      paragraphs.push(open.join(''));
      open = [];
    }
  }
  return paragraphs;
}
