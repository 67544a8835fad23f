/** The paragraphs of a Word document's XML with what tells headings and list items. Paragraphs in tables are like any other. */

import type { LineBreak, ParagraphLook, TextSpan } from '../../core/book/document.ts';
import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, readTags } from '../markup.ts';

export interface DocxBlock {
  /** Of a heading, 1 to 6; 0 for body text. */
  readonly level: number;
  /** Never empty; manual line breaks are line feeds, and an item of a list begins with a dot. */
  readonly text: string;
  readonly look: ParagraphLook | null;
}

/** A paragraph while it is read. */
interface Draft {
  text: string;
  endsBlank: boolean;
  style?: string;
  outline?: string;
  list: boolean;
  /** Stands in a further cell of a table's row. */
  readonly joins: boolean;
  readonly spans: TextSpan[];
}

const newDraft = (joins = false): Draft => ({
  text: '',
  endsBlank: false,
  list: false,
  joins,
  spans: [],
});

const LIST_MARK = '· ';

const RAISED: Readonly<Record<string, TextSpan['kind']>> = { superscript: 'sup', subscript: 'sub' };

export function readBlocks(source: string, styles: string): DocxBlock[] {
  const headingStyles = readHeadingStyles(styles);
  const blocks: DocxBlock[] = [];
  let draft = newDraft();
  /** The blocks before the row of the table that is read. */
  let row = 0;
  const endParagraph = () => {
    const level = headingLevel(draft, headingStyles);
    const mark = draft.list && level === 0 ? LIST_MARK : '';
    const text = `${mark}${draft.text.trimEnd()}`;
    if (text !== mark) blocks.push({ level, text, look: lookOf(draft, text, mark.length) });
    draft = newDraft();
  };
  /** Text boxes come twice: the second time for programs that can't show the first. */
  let fallbacks = 0;
  let inText = false;
  let raised: TextSpan['kind'] | undefined;
  for (const { name, closing, selfClosing, attributes, text } of readTags(source)) {
    if (name === 'mc:fallback' && !selfClosing) fallbacks += closing ? -1 : 1;
    if (fallbacks > 0) continue;
    if (inText) addText(draft, decodeEntities(text), raised);
    inText = name === 'w:t' && !closing && !selfClosing;
    if (closing) {
      // A text box stands inside a paragraph. What follows its first paragraph is one of its own.
      if (name === 'w:p') endParagraph();
    } else if (name === 'w:tab') addText(draft, '\t');
    else if (name === 'w:br') addText(draft, '\n');
    else if (name === 'w:r') raised = undefined;
    else if (name === 'w:vertalign') raised = RAISED[attrOf(attributes, 'w:val') ?? ''];
    else if (name === 'w:tr') row = blocks.length;
    else if (name === 'w:tc') draft = newDraft(blocks.length > row);
    else if (name === 'w:numpr') draft.list = true;
    else if (name === 'w:pstyle') draft.style ??= attrOf(attributes, 'w:val') ?? undefined;
    else if (name === 'w:outlinelvl') draft.outline ??= attrOf(attributes, 'w:val') ?? undefined;
  }
  return blocks;
}

/** Blanks in a row are one, and none begins the paragraph. */
function addText(draft: Draft, text: string, raised?: TextSpan['kind']): void {
  const start = draft.text.length;
  const single = text.replace(/[ \t]+/g, ' ');
  const added = start === 0 ? single.trimStart() : draft.endsBlank ? single.replace(/^ /, '') : single;
  if (!added) return;
  draft.text += added;
  draft.endsBlank = added.endsWith(' ');
  if (raised) draft.spans.push({ start, end: draft.text.length, kind: raised });
}

/** The draft's text stands in the whole one from `start` on. */
function lookOf({ joins, spans }: Draft, text: string, start: number): ParagraphLook | null {
  const breaks = Array.from(text.matchAll(/\n+/g), ({ 0: ends, index }): LineBreak => {
    return { at: index + ends.length, lines: ends.length, indent: 0 };
  });
  const raised = spans
    .map((span) => ({ ...span, start: start + span.start, end: Math.min(start + span.end, text.length) }))
    .filter((span) => span.end > span.start);
  if (!joins && breaks.length === 0 && raised.length === 0) return null;
  return {
    ...(joins && { joins: 'cell' }),
    ...(breaks.length > 0 && { breaks }),
    ...(raised.length > 0 && { spans: raised }),
  };
}

function headingLevel(
  { style = '', outline = '' }: Draft,
  headingStyles: ReadonlyMap<string, number>,
): number {
  const named = /^(?:heading|标题)\s*([1-6])$/i.exec(style)?.[1];
  if (named) return Number(named);
  if (/^[0-5]$/.test(outline)) return Number(outline) + 1;
  return headingStyles.get(style) ?? 0;
}

/** By style id. Localised programs number their styles, but keep the English names of the built-in ones. */
function readHeadingStyles(source: string): ReadonlyMap<string, number> {
  const levels = new Map<string, number>();
  let id = '';
  for (const { name, closing, attributes } of readTags(source)) {
    if (closing) continue;
    if (name === 'w:style') id = attrOf(attributes, 'w:styleid') ?? '';
    const level = name === 'w:name' && /^heading ([1-6])$/i.exec(attrOf(attributes, 'w:val') ?? '')?.[1];
    if (level && id) levels.set(id, Number(level));
  }
  return levels;
}
