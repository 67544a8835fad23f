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
  const blocks = cutLongParagraphs(texts, ({ kind, text }) => ({ kind, text }));
  return { blocks, anchors: anchorsOf(blocks), lengths };
}

function anchorsOf(blocks: readonly Block[]): ReadonlyMap<string, number> {
  const anchors = new Map<string, number>();
  for (const [at, { ids = [] }] of blocks.entries()) {
    for (const id of ids) if (!anchors.has(id)) anchors.set(id, at);
  }
  return anchors;
}

/** `references` are those of each block. What says nothing of any paragraph is left out. */
export function listsOf(
  { blocks }: Content,
  references: ReadonlyMap<Block, readonly BookReference[]>,
): Omit<Chapter, 'title' | 'continues'> {
  const paragraphs = blocks.map((block) => {
    const found = references.get(block);
    return found ? withReferences(block, found) : block;
  });
  return {
    paragraphs: paragraphs.map(({ text }) => text),
    ...(paragraphs.some(({ kind }) => kind !== 'p') && { kinds: paragraphs.map(({ kind }) => kind) }),
    ...(paragraphs.some(({ asset }) => asset) && { assets: paragraphs.map(({ asset }) => asset ?? null) }),
    ...(paragraphs.some(({ look }) => look) && { looks: paragraphs.map(({ look }) => look ?? null) }),
  };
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
