/** The paragraphs of a Word document's XML with what tells headings and list items. Paragraphs in tables are like any other. */

import { attrOf, decodeEntities, readTags } from '../markup.ts';

export interface DocxBlock {
  /** Of a heading, 1 to 6; 0 for body text. */
  readonly level: number;
  readonly list: boolean;
  /** Never empty; manual line breaks are line feeds. */
  readonly text: string;
}

/** A paragraph while it is read. */
interface Draft {
  text: string;
  style?: string;
  outline?: string;
  list: boolean;
}

export function readBlocks(source: string, styles: string): DocxBlock[] {
  const headingStyles = readHeadingStyles(styles);
  const blocks: DocxBlock[] = [];
  let draft: Draft = { text: '', list: false };
  const endParagraph = () => {
    const text = draft.text.replace(/[ \t]+/g, ' ').trim();
    if (text) blocks.push({ level: headingLevel(draft, headingStyles), list: draft.list, text });
    draft = { text: '', list: false };
  };
  /** Text boxes come twice: the second time for programs that can't show the first. */
  let fallbacks = 0;
  let inText = false;
  for (const { name, closing, selfClosing, attributes, text } of readTags(source)) {
    if (name === 'mc:fallback' && !selfClosing) fallbacks += closing ? -1 : 1;
    if (fallbacks > 0) continue;
    if (inText) draft.text += decodeEntities(text);
    inText = name === 'w:t' && !closing && !selfClosing;
    if (closing) {
      // A text box stands inside a paragraph. What follows its first paragraph is one of its own.
      if (name === 'w:p') endParagraph();
    } else if (name === 'w:tab') draft.text += '\t';
    else if (name === 'w:br') draft.text += '\n';
    else if (name === 'w:numpr') draft.list = true;
    else if (name === 'w:pstyle') draft.style ??= attrOf(attributes, 'w:val') ?? undefined;
    else if (name === 'w:outlinelvl') draft.outline ??= attrOf(attributes, 'w:val') ?? undefined;
  }
  return blocks;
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
