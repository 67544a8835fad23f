/**
 * The elements of a book's text. Everything a book or a note says becomes text nodes, never markup, and a paragraph's
 * element always has exactly the paragraph's characters: places in the book are counted on them.
 */

import { type Annotation, mergeOverlaps } from '../../core/book/annotation.ts';
import type {
  BookRange,
  Chapter,
  ParagraphKind,
  ParagraphLook,
  ParagraphPlace,
  TextPicture,
  TextStretch,
} from '../../core/book/document.ts';
import { hasDensePunctuation } from '../../core/book/length.ts';
import { LINE_PICTURE_PX } from '../../core/book/signs.ts';
import { headingsOf } from '../../core/book/title.ts';
import { LINE_LENGTH } from '../../core/paper/line-length.ts';
import { isEnglish, isNarrow } from '../../core/paper/passage.ts';
import { beginningOf } from '../../core/text/short-title.ts';
import { element } from '../dom/element.ts';
import { textPointAt } from '../fog/hit.ts';
import { leadToNote } from './note-numbers.ts';
import { setText } from './set-text.ts';

const KIND_CLASS: Readonly<Partial<Record<ParagraphKind, string>>> = {
  h2: 'sec sec-1',
  h3: 'sec sec-2',
  cap: 'fig-cap',
  note: 'note',
  fig: 'fig',
};

/** A title that begins by counting: the number stands on a line of its own. */
const NUMBERED_TITLE =
  /^(?:第\s*[\d〇零一二三四五六七八九十百千万两]+\s*[章回节卷部篇集折幕话]|(?:chapter|part|book)\s+[\divxlc]+)[\s:：.、—-]+(?=\S)/i;

/** A text of many pages is no title, whatever the book calls it. */
const LONGEST_HEADING = 2000;

/** So many lines have room above a chapter: the outermost ones of more are left out. */
const MOST_HEADINGS = 1000;

/** `struck` are the stretches of the title that are struck out. */
export function headingElement(
  title: string,
  chapter: number,
  struck: readonly TextStretch[] = [],
): HTMLElement {
  const made = element('h2', { className: 'chapter', dir: 'auto' });
  made.dataset.ch = String(chapter);
  const headings = headingsOf(title).slice(-MOST_HEADINGS);
  /** Where the heading begins in the title. */
  let from = title.length - headings.join('\n').length;
  for (const [at, whole] of headings.entries()) {
    const heading = beginningOf(whole, LONGEST_HEADING);
    const [number = ''] = NUMBERED_TITLE.exec(heading) ?? [];
    const line = headings.length > 1 ? element('span', { className: 'heading-line', dir: 'auto' }) : made;
    if (number) line.append(element('span', { className: 'chapter-number' }, number));
    line.append(heading.slice(number.length));
    strikeOut(line, struck, from, from + whole.length);
    from += whole.length + 1;
    if (at > 0) made.append('\n');
    if (line !== made) made.append(line);
  }
  return made;
}

/** `from` and `to` are the line's places in the title. */
function strikeOut(line: HTMLElement, struck: readonly TextStretch[], from: number, to: number): void {
  const spans = struck
    .filter(({ start, end }) => start >= from && end <= to)
    .map(({ start, end }) => ({ start: start - from, end: end - from, kind: 's' as const }));
  if (spans.length === 0) return;
  const words = document.createDocumentFragment();
  words.append(...line.childNodes);
  line.append(setText(words, { spans }, glyphElement));
}

/** A line of nothing but ornaments. Dots are none: they can be all that somebody says. */
const SCENE_BREAK = /^[*＊✻✽※◆◇●○★☆■□▲△#＃~～=＝+·•–—-][\s*＊✻✽※◆◇●○★☆■□▲△#＃~～=＝+·•–—-]*$/;

/** The element of a paragraph, without its text yet. A figure's picture comes first in it. */
export function paragraphElement(
  { kinds, paragraphs, looks, assets, areInTables }: Chapter,
  place: ParagraphPlace,
  figure: HTMLElement | null,
): HTMLElement {
  const { paragraph } = place;
  const look = looks?.[paragraph] ?? {};
  if (look.isHidden) return placedElement('unseen', place);
  const title = look.isTitle ? 'chapter' : look.isAboveTitle && 'chapter chapter-number';
  const sign = assets?.[paragraph] && !figure ? 'sign' : '';
  const made = placedElement(title || sign || (KIND_CLASS[kinds?.[paragraph] ?? 'p'] ?? ''), place);
  if (isEnglish(paragraphs[paragraph]!)) made.lang = 'en';
  setOff(made, look);
  if (hasDensePunctuation(paragraphs[paragraph]!, LINE_LENGTH.MAX, LINE_LENGTH.MAX - LINE_LENGTH.IDEAL)) {
    made.classList.add('wide-set');
  }
  if (SCENE_BREAK.test(paragraphs[paragraph]!)) made.classList.add('scene-break');
  if (areInTables?.[paragraph]) made.classList.add('in-table');
  if (figure) addFigure(made, figure, paragraphs[paragraph]!);
  return made;
}

function addFigure(paragraph: HTMLElement, figure: HTMLElement, words: string): void {
  paragraph.classList.toggle('worded', words !== '');
  paragraph.prepend(figure);
}

/** For a picture that is too high for a line, which only its file has told. Its text is to be drawn anew. */
export function becomeFigure(sign: HTMLElement, figure: HTMLElement, words: string): void {
  sign.classList.replace('sign', 'fig');
  addFigure(sign, figure, words);
  fitInLine(figure);
}

function placedElement(className: string, { chapter, paragraph }: ParagraphPlace): HTMLElement {
  // Each paragraph is set in the direction of its own script.
  const made = element('p', { className, dir: 'auto' });
  made.dataset.ch = String(chapter);
  made.dataset.p = String(paragraph);
  return made;
}

function setOff({ classList, dataset, style }: HTMLElement, look: ParagraphLook): void {
  if (look.marker) dataset.marker = look.marker;
  if (look.inset) style.setProperty('--inset', String(Math.min(look.inset, MOST_INSET)));
  classList.toggle('apart', look.isApart === true);
  classList.toggle('next-cell', look.joins === 'cell');
}

/** Deeper quotations would leave no room for a line. */
const MOST_INSET = 4;

/** What stands behind so many begins another line: the browser goes through all of them for each column. */
const MOST_IN_LINE = 200;

/** Puts an element around paragraphs that stand in one line. It is set as the first text in it, and English if all are. */
export function inLines(
  paragraphs: readonly HTMLElement[],
  { paragraphs: texts, looks }: Chapter,
): readonly HTMLElement[] {
  const rows: HTMLElement[][] = [];
  for (const paragraph of paragraphs) {
    const row = rows.at(-1);
    const joins = looks?.[Number(paragraph.dataset.p)]?.joins !== undefined;
    if (row && row.length < MOST_IN_LINE && joins) row.push(paragraph);
    else rows.push([paragraph]);
  }
  return rows.map((row) => {
    const [first] = row;
    if (row.length === 1) return first!;
    const cells = row.filter((cell) => !cell.matches('.fig, .sign, .unseen'));
    const text = cells[0] ?? first!;
    const line = element('div', { className: `${text.className} one-line`, dir: 'auto' }, ...row);
    const areNarrow = cells.every(({ dataset }) => isNarrow(texts[Number(dataset.p)]!));
    if (areNarrow) line.lang = cells.find(({ lang }) => lang)?.lang ?? '';
    line.style.setProperty('--inset', text.style.getPropertyValue('--inset'));
    for (const wrap of line.querySelectorAll<HTMLElement>('.fig-wrap')) fitInLine(wrap);
    return line;
  });
}

/** Decides how a picture stands that the text goes around, once its size is known. `wrap` holds it. */
export function fitInLine(wrap: HTMLElement): void {
  const [width, height] = ['--natural-width', '--natural-height'].map((name) =>
    Number(wrap.style.getPropertyValue(name)),
  );
  const isHigh = height! > LINE_PICTURE_PX;
  // One that the book shows as narrow as a character can still be as high as a page.
  const isLarge = isHigh && (!wrap.matches('.small') || height! > 3 * width!);
  const picture = wrap.matches('.glyph') ? wrap : wrap.closest('.one-line > .fig');
  picture?.classList.toggle('large', isLarge);
}

/** Gives a paragraph new text nodes; its pictures stay. */
export function replaceText(
  paragraph: HTMLElement,
  text: DocumentFragment,
  look?: ParagraphLook | null,
): void {
  const figure = paragraph.querySelector(':scope > .fig-wrap');
  const pictures = paragraph.querySelectorAll<HTMLElement>('.glyph').values();
  const set = look ? setText(text, look, (picture) => pictures.next().value ?? glyphElement(picture)) : text;
  paragraph.replaceChildren(...(figure ? [figure] : []), set);
}

/** A character that no font has, or a sign. It comes as the book's other pictures do. */
export function glyphElement({ asset, alt, isSmall, isNote }: TextPicture): HTMLElement {
  const image = element('img', { alt, title: alt, decoding: 'async' });
  image.dataset.asset = asset;
  const glyph = element('span', { className: isSmall ? 'glyph small' : 'glyph' }, image);
  if (isNote) leadToNote(glyph, alt);
  return glyph;
}

/** Marks of one type that touch become one; where marks of different types overlap, the earlier one has the text. */
export function markedText(text: string, annotations: readonly Annotation[]): DocumentFragment {
  const content = document.createDocumentFragment();
  let done = 0;
  for (const { id, type, note, start, end } of mergeOverlaps(annotations)) {
    if (end <= done || end > text.length) continue;
    const from = Math.max(start, done);
    const mark = element('mark', { className: `mark-${type}`, title: note }, text.slice(from, end));
    if (id) mark.dataset.id = id;
    if (from > done) content.append(text.slice(done, from));
    content.append(mark);
    done = end;
  }
  if (done < text.length) content.append(text.slice(done));
  return content;
}

/** Colours one stretch of the book, or none. The colour goes with the paragraph's text when that is replaced. */
export function colourFound(paragraph: HTMLElement | null, found: BookRange | null): void {
  CSS.highlights.delete('found');
  if (!paragraph || !found) return;
  const range = document.createRange();
  range.setStart(...textPointAt(paragraph, found.start));
  range.setEnd(...textPointAt(paragraph, found.end));
  CSS.highlights.set('found', new Highlight(range));
}
