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
import { cutLongParagraphs } from '../long-paragraphs.ts';
import { readTags } from '../markup.ts';
import { type DocxBlock, readBlocks, readHeadingStyles, readNotes } from './paragraphs.ts';

const DOCUMENT = 'word/document.xml';
const STYLES = 'word/styles.xml';
const NOTES = ['word/footnotes.xml', 'word/endnotes.xml'];
const NOTES_TITLE = '注释';

/** Fails with a sentence for the person. */
export function parseDocx(files: ReadonlyMap<string, string>, fallbackTitle = '未命名'): DocumentModel {
  const source = files.get(DOCUMENT);
  if (source === undefined) throw new Error(`不是有效的 .docx：缺少 ${DOCUMENT}`);
  const styles = readHeadingStyles(files.get(STYLES) ?? '');
  const blocks = cutLongParagraphs(readBlocks(readTags(source), styles), (first) => ({
    ...first,
    notes: [],
  }));
  const notes = new Map(NOTES.flatMap((name) => [...readNotes(files.get(name) ?? '')]));
  const chapters = chaptersOf(blocks, notes);
  if (chapters.length === 0) throw new Error('.docx 中未提取到正文');
  const title = blocks.find(({ level }) => level === 1)?.text ?? fallbackTitle;
  return { title, chapters, chaptersSharePages: true };
}

type Notes = ReadonlyMap<string, readonly DocxBlock[]>;

interface Draft {
  readonly title: string;
  readonly blocks: DocxBlock[];
  /** The notes to which its text refers, in their order. */
  readonly notes: string[];
}

function chaptersOf(blocks: readonly DocxBlock[], notes: Notes): Chapter[] {
  const chapterLevel = chapterLevelOf(blocks);
  const drafts: Draft[] = [];
  /** The notes of a title that is no paragraph: they go with the text that follows. */
  let waiting: string[] = [];
  for (const block of blocks) {
    const referred = block.notes.map(({ note }) => note).filter((note) => notes.has(note));
    if (block.level > 0 && block.level === chapterLevel) {
      drafts.push({ title: block.text, blocks: [], notes: [] });
      waiting.push(...referred);
    } else if (block.level === 0 || block.level > chapterLevel) {
      if (drafts.length === 0) drafts.push({ title: BODY_TITLE, blocks: [], notes: [] });
      const chapter = drafts.at(-1)!;
      chapter.blocks.push(block);
      chapter.notes.push(...waiting, ...referred);
      waiting = [];
    } else waiting.push(...referred);
  }
  return drafts
    .filter((chapter) => chapter.blocks.length > 0)
    .map((chapter, index) => (chapter.notes.length > 0 ? withNotes(chapter, index, notes) : plain(chapter)));
}

function plain({ title, blocks }: Pick<Draft, 'title' | 'blocks'>): Chapter {
  return {
    title,
    paragraphs: blocks.map(({ text }) => text),
    ...(blocks.some(({ look }) => look) && { looks: blocks.map(({ look }) => look) }),
  };
}

/** Puts the notes behind the last paragraph, each with its number. */
function withNotes({ title, blocks, notes: referred }: Draft, chapter: number, notes: Notes): Chapter {
  const behind: DocxBlock[] = [{ level: 0, text: NOTES_TITLE, look: null, notes: [] }];
  const places = new Map<string, BookReference['note']>();
  for (const note of new Set(referred)) {
    const from = blocks.length + behind.length;
    const [first, ...rest] = notes.get(note)!;
    behind.push(numbered(first!, `[${places.size + 1}] `), ...rest);
    places.set(note, { chapter, from, to: blocks.length + behind.length });
  }
  const text = blocks.map((block) => {
    const references = block.notes.flatMap(({ start, end, note }) => {
      const place = places.get(note);
      return place ? [{ start, end, note: place }] : [];
    });
    return references.length > 0 ? { ...block, look: { ...block.look, references } } : block;
  });
  const kinds: readonly ParagraphKind[] = [
    ...blocks.map(() => 'p' as const),
    'h3',
    ...behind.slice(1).map(() => 'note' as const),
  ];
  return { ...plain({ title, blocks: [...text, ...behind] }), kinds };
}

function numbered(note: DocxBlock, number: string): DocxBlock {
  const { breaks = [], spans = [] } = note.look ?? {};
  const by = number.length;
  const look = note.look && {
    ...note.look,
    breaks: breaks.map((each) => ({ ...each, at: each.at + by })),
    spans: spans.map((span) => ({ ...span, start: span.start + by, end: span.end + by })),
  };
  return { ...note, text: `${number}${note.text}`, look };
}

/** The topmost level that occurs twice: a single heading above the others is the title. 0 without headings. */
function chapterLevelOf(blocks: readonly DocxBlock[]): number {
  const levels = new Set<number>();
  const repeated = new Set<number>();
  for (const { level } of blocks) if (level > 0) (levels.has(level) ? repeated : levels).add(level);
  const candidates = repeated.size > 0 ? repeated : levels;
  return candidates.size > 0 ? Math.min(...candidates) : 0;
}
