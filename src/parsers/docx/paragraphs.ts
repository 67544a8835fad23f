/** The paragraphs of a Word document's XML with what tells headings and list items. Paragraphs in tables are like any other. */

import type { LineBreak, ParagraphLook, TextSpan } from '../../core/book/document.ts';
import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, readTags, type Tag } from '../markup.ts';
import type { DocxBlock } from './block.ts';
import { FormulaText } from './formulas.ts';

/** A paragraph while it is read. */
interface Draft {
  text: string;
  endsBlank: boolean;
  style?: string;
  outline?: string;
  list: boolean;
  /** There is more than formulas in it. */
  hasWords: boolean;
  /** Stands in a further cell of a table's row. */
  readonly joins: boolean;
  readonly spans: TextSpan[];
  readonly notes: { readonly start: number; end: number; readonly note: string }[];
}

const newDraft = (joins = false, notes: Draft['notes'] = []): Draft => ({
  text: '',
  endsBlank: false,
  list: false,
  hasWords: false,
  joins,
  spans: [],
  notes,
});

const LIST_MARK = '· ';

const RAISED: Readonly<Record<string, TextSpan['kind']>> = { superscript: 'sup', subscript: 'sub' };

const NOTE_TAGS = ['footnote', 'endnote'] as const;

/** The paragraphs of each footnote and endnote that has any. The lines that part them from the text are no notes. */
export function readNotes(source: string): ReadonlyMap<string, readonly DocxBlock[]> {
  const notes = new Map<string, readonly DocxBlock[]>();
  let note = '';
  let tags: Tag[] = [];
  for (const tag of readTags(source)) {
    const kind = NOTE_TAGS.find((kind) => tag.name === `w:${kind}`);
    if (!kind) tags.push(tag);
    else if (tag.closing) {
      const blocks = note ? readBlocks(tags, new Map()) : [];
      if (blocks.length > 0) notes.set(note, blocks);
      note = '';
    } else {
      const isText = (attrOf(tag.attributes, 'w:type') ?? 'normal') === 'normal';
      note = isText ? `${kind} ${attrOf(tag.attributes, 'w:id')}` : '';
      tags = [];
    }
  }
  return notes;
}

/** `headingStyles`: the levels of styles by their ids. */
export function readBlocks(tags: Iterable<Tag>, headingStyles: ReadonlyMap<string, number>): DocxBlock[] {
  const drafts: Draft[] = [];
  let draft = newDraft();
  let formula: FormulaText | null = null;
  /** The paragraphs before the row of the table that is read. */
  let row = 0;
  /** Nothing stands before the paragraph in its cell or its box. */
  let isFirst = true;
  const add = (text: string, raised?: TextSpan['kind']) => {
    draft.hasWords ||= formula === null && /\S/.test(text);
    if (formula) formula.add(text);
    else addText(draft, text, raised);
  };
  const endFormula = () => {
    if (formula) addFormula(draft, formula);
    formula = null;
  };
  const endParagraph = () => {
    endFormula();
    const isEmpty = draft.text.trim() === '';
    const before = isFirst ? undefined : drafts.at(-1);
    // Notes and marks know a paragraph by its number: a formula for itself is a line of the one before.
    if (before && !isEmpty && !draft.hasWords && headingLevel(before, headingStyles) === 0) {
      addLine(before, draft);
    } else if (!isEmpty) drafts.push(draft);
    isFirst &&= isEmpty;
    // A paragraph that only refers to a note leaves that to the next one.
    draft = newDraft(false, isEmpty ? draft.notes.map(({ note }) => ({ start: 0, end: 0, note })) : []);
  };
  /** Text boxes come twice: the second time for programs that can't show the first. */
  let fallbacks = 0;
  let inText = false;
  /** The text of this run is the number or the sign of the last note. */
  let hasOwnMark = false;
  let raised: TextSpan['kind'] | undefined;
  for (const tag of tags) {
    const { name, closing, selfClosing, attributes, text } = tag;
    if (name === 'mc:fallback' && !selfClosing) fallbacks += closing ? -1 : 1;
    if (fallbacks > 0) continue;
    if (inText) {
      add(decodeEntities(text), raised);
      if (hasOwnMark) draft.notes.at(-1)!.end = draft.text.length;
    }
    inText = (name === 'w:t' || name === 'm:t') && !closing && !selfClosing;
    if (APART.has(name)) isFirst = true;
    if (name === 'm:omath') {
      endFormula();
      if (!closing && !selfClosing) formula = new FormulaText();
    } else if (formula && name.startsWith('m:')) {
      formula.take(name.slice(2), tag);
    } else if (closing) {
      // A text box stands inside a paragraph. What follows its first paragraph is one of its own.
      if (name === 'w:p') endParagraph();
    } else if (name === 'w:tab') add('\t');
    else if (name === 'w:br') add('\n');
    else if (name === 'w:r') {
      raised = undefined;
      hasOwnMark = false;
    } else if (name === 'w:footnotereference' || name === 'w:endnotereference') {
      const at = draft.text.length;
      const note = `${name.slice(2, -'reference'.length)} ${attrOf(attributes, 'w:id')}`;
      draft.notes.push({ start: at, end: at, note });
      hasOwnMark = /^(?:1|true|on)$/.test(attrOf(attributes, 'w:custommarkfollows') ?? '');
    } else if (name === 'w:vertalign') raised = RAISED[attrOf(attributes, 'w:val') ?? ''];
    else if (name === 'w:tr') row = drafts.length;
    else if (name === 'w:tc') draft = newDraft(drafts.length > row, draft.notes);
    else if (name === 'w:numpr') draft.list = true;
    else if (name === 'w:pstyle') draft.style ??= attrOf(attributes, 'w:val') ?? undefined;
    else if (name === 'w:outlinelvl') draft.outline ??= attrOf(attributes, 'w:val') ?? undefined;
  }
  return drafts.map((draft) => blockOf(draft, headingLevel(draft, headingStyles)));
}

/** What parts the text in it from the text around it. */
const APART: ReadonlySet<string> = new Set(['w:tbl', 'w:tc', 'w:txbxcontent']);

function blockOf(draft: Draft, level: number): DocxBlock {
  const mark = draft.list && level === 0 ? LIST_MARK : '';
  const text = `${mark}${draft.text.trimEnd()}`;
  const place = (at: number) => Math.min(mark.length + at, text.length);
  const notes = draft.notes.map((each) => ({ ...each, start: place(each.start), end: place(each.end) }));
  return { level, text, look: lookOf(draft, text, mark.length), notes };
}

function addFormula(draft: Draft, formula: FormulaText): void {
  const spans = formula.writeTo((piece) => {
    addText(draft, piece);
    return draft.text.length;
  });
  for (const span of spans) draft.spans.push(span);
}

function addLine(draft: Draft, { text, spans, notes }: Draft): void {
  draft.text += '\n';
  const by = draft.text.length;
  const placed = <Place extends { readonly start: number; readonly end: number }>(each: Place): Place => ({
    ...each,
    start: each.start + by,
    end: each.end + by,
  });
  draft.text += text;
  for (const span of spans) draft.spans.push(placed(span));
  for (const note of notes) draft.notes.push(placed(note));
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
export function readHeadingStyles(source: string): ReadonlyMap<string, number> {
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
