/** Tells headings and captions from paragraphs where the markup doesn't say: many books only make them bold and large. */

import type { ParagraphKind } from '../../core/book/document.ts';

/** A block of text as it was set. */
export interface BlockLook {
  readonly tag: string;
  readonly centred: boolean;
  readonly isCaption: boolean;
  readonly boldLength: number;
  /** In px; 0 when none is set. */
  readonly fontSize: number;
}

/** It decides which words of pictures go. In another form it would change the strings of books, and so where notes stand. */
const CAPTION = /^(?:图|表|式|figure|fig\.?|table)\s*[0-9ivxlcdm一二三四五六七八九十]/i;
/** For what is only drawn otherwise: also as Taiwan and Japan write it, and before no word that begins as a number does. */
const NUMBERED = /^(?:[图圖図表式]|figure|fig\.?|table)\s*(?:[0-9０-９一二三四五六七八九十]|[ivxlcdm]+\b)/i;
const CAPTION_MAX_LENGTH = 80;
const LIST_ITEM = /^\d{1,2}[.、)）]\s/;
const SENTENCE_END = /[。！？；，、,.;:!?]$/;

const HEADING_MAX_LENGTH = 40;
const HEADING_BOLD_SHARE = 0.85;
const LARGE_PX = 18;

const BOLD_STYLE = /font-weight\s*:\s*(?:bold|bolder|[6-9]00)\b/i;
const TEXT_ALIGN_CENTER = /text-align\s*:\s*center\b/i;
const FONT_SIZE_STYLE = /font-size\s*:\s*([\d.]+)\s*(px|pt|em|rem|%)?/i;
const PX_BY_UNIT: Readonly<Record<string, number>> = { px: 1, pt: 4 / 3, em: 16, rem: 16, '%': 16 / 100 };

/** `length` counts all characters, white space between the tags included. */
export function blockKind(text: string, look: BlockLook, length: number): ParagraphKind {
  if (/^h[12]$/.test(look.tag)) return 'h2';
  if (/^h[3-6]$/.test(look.tag)) return 'h3';
  if (isNumberedCaption(text)) return 'cap';
  if (!isHeadingByLook(text, look, length)) return look.isCaption ? 'cap' : 'p';
  return look.fontSize >= LARGE_PX || look.centred ? 'h2' : 'h3';
}

/** Known without any markup. */
export const isNumberedCaption = (text: string): boolean =>
  text.length <= CAPTION_MAX_LENGTH && CAPTION.test(text);

/** Whether a text is a caption beside a picture, however long. */
export const beginsAsCaption = (text: string): boolean => NUMBERED.test(text);

function isHeadingByLook(text: string, { tag, boldLength }: BlockLook, length: number): boolean {
  return (
    (tag === 'p' || tag === 'div' || tag === 'li') &&
    text.length <= HEADING_MAX_LENGTH &&
    boldLength / length >= HEADING_BOLD_SHARE &&
    !SENTENCE_END.test(text) &&
    !LIST_ITEM.test(text)
  );
}

export function isBoldStyle(attributes: string): boolean {
  return BOLD_STYLE.test(attributes);
}

export function isCentredStyle(attributes: string): boolean {
  return TEXT_ALIGN_CENTER.test(attributes);
}

/** Null on the line. */
export function raisedBy(attributes: string): 'sup' | 'sub' | null {
  const [, align] = /vertical-align\s*:\s*(super|sub)\b/i.exec(attributes) ?? [];
  return align ? (align.toLowerCase() === 'super' ? 'sup' : 'sub') : null;
}

/** 0 when the size isn't set as a number. */
export function fontSizePx(attributes: string): number {
  const [, size, unit = 'px'] = FONT_SIZE_STYLE.exec(attributes) ?? [];
  const px = Number(size) * PX_BY_UNIT[unit.toLowerCase()]!;
  return Number.isFinite(px) && px > 0 ? px : 0;
}
