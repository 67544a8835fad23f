/** What a document of a book is as a chapter, beside its title: blocks, and then the lists of the model. */

import type { BookReference, Chapter, ParagraphLook } from '../../core/book/document.ts';
import { cutLongParagraphs } from '../long-paragraphs.ts';
import type { Block, ChapterText } from './blocks.ts';

export interface Content extends Pick<ChapterText, 'lengths'> {
  readonly blocks: readonly Block[];
  /** The first block that carries each element id. */
  readonly anchors: ReadonlyMap<string, number>;
}

export function contentOf(texts: readonly Block[], lengths: Content['lengths']): Content {
  const blocks = cutLongParagraphs(texts, ({ kind, text, isHidden }) => ({ kind, text, isHidden }));
  return { blocks, anchors: anchorsOf(blocks), lengths };
}

function anchorsOf(blocks: readonly Block[]): ReadonlyMap<string, number> {
  const anchors = new Map<string, number>();
  for (const [at, { ids = [] }] of blocks.entries()) {
    for (const id of ids) if (!anchors.has(id)) anchors.set(id, at);
  }
  return anchors;
}

/**
 * `references` are those of each block, `notes` the blocks to which any leads: these are shown, also where the book hides them
 * in its text. What says nothing of any paragraph is left out.
 */
export function listsOf(
  { blocks }: Content,
  references: ReadonlyMap<Block, readonly BookReference[]>,
  notes: ReadonlySet<Block>,
): Omit<Chapter, 'title' | 'continues'> {
  const paragraphs = blocks.map((block) => {
    const found = references.get(block);
    const whole = found ? withReferences(block, found) : block;
    if (!block.isHidden) return whole;
    return { ...whole, look: notes.has(block) ? shownLook(whole) : hiddenLook(whole) };
  });
  return {
    paragraphs: paragraphs.map(({ text }) => text),
    ...(paragraphs.some(({ kind }) => kind !== 'p') && { kinds: paragraphs.map(({ kind }) => kind) }),
    ...(paragraphs.some(({ asset }) => asset) && { assets: paragraphs.map(({ asset }) => asset ?? null) }),
    ...(paragraphs.some(({ look }) => look) && { looks: paragraphs.map(({ look }) => look ?? null) }),
    ...(paragraphs.some(({ isInTable }) => isInTable) && {
      areInTables: paragraphs.map(({ isInTable = false }) => isInTable),
    }),
  };
}

function shownLook({ look }: Block): ParagraphLook | null {
  const { spans, ...rest } = look ?? {};
  const left = spans?.filter(({ kind }) => kind !== 'hidden') ?? [];
  return { ...rest, ...(left.length > 0 && { spans: left }) };
}

/** Only what stands in the line that it ends or goes on stays where it is. */
function hiddenLook({ text, look }: Block): ParagraphLook {
  const spans = [{ start: 0, end: text.length, kind: 'hidden' }] as const;
  return { ...(look?.joins && { joins: look.joins }), isHidden: true, ...(text && { spans }) };
}

/** A picture that was a reference gives way to it. */
function withReferences(block: Block, references: readonly BookReference[]): Block {
  const { kind, text } = block;
  if (kind === 'fig') {
    const [first] = references;
    const look = { ...block.look, references: [{ ...first!, end: text.length }] };
    return { kind: 'p', text, look };
  }
  const points = new Set(references.filter(({ start, end }) => start === end).map(({ start }) => start));
  const { pictures = [], ...rest }: ParagraphLook = block.look ?? {};
  const left = pictures.filter(({ at }) => !points.has(at));
  return { ...block, look: { ...rest, ...(left.length > 0 && { pictures: left }), references } };
}
