/**
 * Turns a Word document, given as the texts of its archive, into a book: the text of its paragraphs, cut into chapters
 * at the level of heading that the document itself uses for them.
 */

import {
  BODY_TITLE,
  type BookReference,
  type Chapter,
  type DocumentModel,
  type ParagraphKind,
} from '../../core/book/document.ts';
import { inOneLine } from '../../core/text/short-title.ts';
import { cutLongParagraphs } from '../long-paragraphs.ts';
import { readTags } from '../markup.ts';
import { type DocxBlock, type DocxReference, withHeading } from './block.ts';
import { type Notes, numbered } from './notes.ts';
import { readBlocks, readNotes } from './paragraphs.ts';
import { partsOf } from './parts.ts';
import { readStyles } from './styles.ts';
import { notesInTitle, struckInTitle } from './title-places.ts';

const NOTES_TITLE: DocxBlock = { level: 0, text: '注释', look: null, notes: [] };
/** It has its place above the notes of each chapter, and is seen only above the first ones. */
const UNSEEN_NOTES_TITLE: DocxBlock = {
  ...NOTES_TITLE,
  look: { isHidden: true, spans: [{ start: 0, end: NOTES_TITLE.text.length, kind: 'hidden' }] },
};

/** Fails with a sentence for the person. */
export function parseDocx(files: ReadonlyMap<string, string>, fallbackTitle = '未命名'): DocumentModel {
  const parts = partsOf(files);
  const styles = readStyles(files.get(parts.styles) ?? '');
  const blocks = cutLongParagraphs(readBlocks(readTags(files.get(parts.document)!), styles), (first) => ({
    ...first,
    notes: [],
  }));
  const notes = new Map(parts.notes.flatMap((name) => [...readNotes(files.get(name) ?? '', styles)]));
  const chapters = chaptersOf(blocks, numbered(notes, blocks));
  if (!blocks.some(({ text }) => text)) throw new Error('.docx 中未提取到正文');
  const title = blocks.find(({ level, isTitle, text }) => (isTitle || level === 1) && text);
  return { title: title ? inOneLine(title.text) : fallbackTitle, chapters, chaptersSharePages: true };
}

interface ChapterDraft {
  /** Those above the text, from the outermost on. None where a hidden one parts it from the text before. */
  readonly headings: readonly DocxBlock[];
  readonly blocks: readonly DocxBlock[];
}

function chaptersOf(blocks: readonly DocxBlock[], notes: Notes): Chapter[] {
  let title = BODY_TITLE;
  let isUntitled = true;
  let notesTitle = NOTES_TITLE;
  return draftsOf(blocks).map(({ headings, blocks }, index) => {
    const continues = index > 0 && headings.length === 0;
    if (headings.length > 0) {
      title = headings.map(({ text }) => inOneLine(text)).join('\n');
      isUntitled = false;
    }
    const referred = [...headings, ...blocks].flatMap((block) => block.notes.map(({ note }) => note));
    const known = referred.filter((note) => notes.has(note));
    const own = new Map(known.map((note) => [note, notes.get(note)!]));
    const inTitle = notesInTitle(headings);
    const chapter =
      own.size > 0 ? withNotes(title, inTitle, blocks, index, notesTitle, own) : plain(title, blocks);
    if (own.size > 0) notesTitle = UNSEEN_NOTES_TITLE;
    const struckTitle = struckInTitle(headings);
    return {
      ...chapter,
      ...(struckTitle.length > 0 && { struckTitle }),
      ...(isUntitled && { isUntitled }),
      ...(continues && { continues }),
    };
  });
}

/**
 * A chapter begins with the text behind a heading of the chapters' level. Marks, places and fog count chapters and paragraphs
 * that have text: whatever headings stand between two texts, neither gets another number.
 */
function draftsOf(blocks: readonly DocxBlock[]): readonly ChapterDraft[] {
  const chapterLevel = chapterLevelOf(blocks);
  const drafts: { headings: readonly DocxBlock[]; blocks: DocxBlock[] }[] = [];
  /** Those that no text has followed yet. */
  let headings: DocxBlock[] = [];
  let beginsChapter = true;
  for (const block of blocks) {
    if (block.level > 0 && block.level <= chapterLevel) {
      if (block.text) headings.push(block);
      beginsChapter ||= block.level === chapterLevel;
      continue;
    }
    if (beginsChapter) drafts.push({ headings, blocks: [block] });
    else {
      // A higher heading within a chapter is a line of its own there.
      const open = drafts.at(-1)!.blocks;
      open.push(headings.reduce(withHeading, open.pop()!), block);
    }
    headings = [];
    beginsChapter = false;
  }
  // At the end, a heading is itself the text of a chapter, as the document's title is at the beginning.
  const last = headings.map((heading) => titledByText(heading, []));
  const [first, ...rest] = drafts;
  const [title, ...text] = first?.headings.length === 0 ? first.blocks : [];
  return title?.isTitle && title.text ? [titledByText(title, text), ...rest, ...last] : [...drafts, ...last];
}

const titledByText = (title: DocxBlock, blocks: readonly DocxBlock[]): ChapterDraft => ({
  headings: [{ ...title, notes: [] }],
  blocks: [{ ...title, look: { ...title.look, isTitle: true } }, ...blocks],
});

function plain(title: string, blocks: readonly DocxBlock[]): Chapter {
  return {
    title,
    paragraphs: blocks.map(({ text }) => text),
    ...(blocks.some(({ look }) => look) && { looks: blocks.map(({ look }) => look) }),
    ...(blocks.some(({ isInTable }) => isInTable) && {
      areInTables: blocks.map(({ isInTable = false }) => isInTable),
    }),
  };
}

/** Puts the notes behind the last paragraph. */
function withNotes(
  title: string,
  inTitle: readonly DocxReference[],
  blocks: readonly DocxBlock[],
  chapter: number,
  notesTitle: DocxBlock,
  notes: Notes,
): Chapter {
  const behind = [notesTitle];
  const places = new Map<string, BookReference['note']>();
  for (const [note, paragraphs] of notes) {
    const from = blocks.length + behind.length;
    behind.push(...paragraphs);
    places.set(note, { chapter, from, to: blocks.length + behind.length });
  }
  const referencesOf = (notes: readonly DocxReference[]): readonly BookReference[] =>
    notes.flatMap(({ start, end, note }) => {
      const place = places.get(note);
      return place ? [{ start, end, note: place }] : [];
    });
  const titleReferences = referencesOf(inTitle);
  const text = blocks.map((block) => {
    const references = referencesOf(block.notes);
    return references.length > 0 ? { ...block, look: { ...block.look, references } } : block;
  });
  const kinds: readonly ParagraphKind[] = [
    ...blocks.map(() => 'p' as const),
    'h3',
    ...behind.slice(1).map(() => 'note' as const),
  ];
  return {
    ...plain(title, [...text, ...behind]),
    ...(titleReferences.length > 0 && { titleReferences }),
    kinds,
  };
}

/** The topmost level that occurs twice: a single heading above the others is the title. 0 without headings. */
function chapterLevelOf(blocks: readonly DocxBlock[]): number {
  const levels = new Set<number>();
  const repeated = new Set<number>();
  for (const { level } of blocks) if (level > 0) (levels.has(level) ? repeated : levels).add(level);
  const candidates = repeated.size > 0 ? repeated : levels;
  return candidates.size > 0 ? Math.min(...candidates) : 0;
}
