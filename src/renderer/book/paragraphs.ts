/**
 * The elements of a book's text. Everything a book or a note says becomes text nodes, never markup, and a paragraph's
 * element always has exactly the paragraph's characters: places in the book are counted on them.
 */

import { type Annotation, mergeOverlaps } from '../../core/book/annotation.ts';
import type { BookRange, Chapter, ParagraphKind } from '../../core/book/document.ts';
import { hasDensePunctuation } from '../../core/book/length.ts';
import { LINE_LENGTH } from '../../core/paper/layout.ts';
import { element } from '../dom/element.ts';
import { textPointAt } from '../fog/hit.ts';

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

export function headingElement(title: string, chapter: number): HTMLElement {
  const heading = element('h2', { className: 'chapter' });
  heading.dataset.ch = String(chapter);
  const [number = ''] = NUMBERED_TITLE.exec(title) ?? [];
  if (number) heading.append(element('span', { className: 'chapter-number' }, number));
  heading.append(title.slice(number.length));
  return heading;
}

/** A line of nothing but ornaments. Dots are none: they can be all that somebody says. */
const SCENE_BREAK = /^[*＊✻✽※◆◇●○★☆■□▲△#＃~～=＝+·•–—-][\s*＊✻✽※◆◇●○★☆■□▲△#＃~～=＝+·•–—-]*$/;

/** Without its text yet. A figure's picture comes first in it. */
export function paragraphElement(
  { kinds, paragraphs }: Chapter,
  chapter: number,
  paragraph: number,
  figure: HTMLElement | null,
): HTMLElement {
  const made = element('p', { className: KIND_CLASS[kinds?.[paragraph] ?? 'p'] ?? '' });
  if (hasDensePunctuation(paragraphs[paragraph]!, LINE_LENGTH.MAX, LINE_LENGTH.MAX - LINE_LENGTH.IDEAL)) {
    made.classList.add('wide-set');
  }
  if (SCENE_BREAK.test(paragraphs[paragraph]!)) made.classList.add('scene-break');
  made.dataset.ch = String(chapter);
  made.dataset.p = String(paragraph);
  if (figure) made.append(figure);
  return made;
}

/** Gives a paragraph new text nodes; its picture stays. */
export function replaceText(paragraph: HTMLElement, text: Node): void {
  const figure = paragraph.querySelector(':scope > .fig-wrap');
  paragraph.replaceChildren(...(figure ? [figure] : []), text);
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
