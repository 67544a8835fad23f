/**
 * From the HTML of a Markdown text to a document fragment that is safe to show: only known elements, no style but a
 * column's alignment, no link that leaves by itself, and every picture a button that has asked nobody for anything yet.
 */

import createSanitiser, { type Config } from 'dompurify';
import { isEnglish, isRagged } from '../../core/paper/passage.ts';
import { areNumbers } from '../../table/numbers.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';

const PLACEHOLDER_ATTRIBUTES = ['data-md-src', 'data-md-alt', 'data-source-line'];

const ALLOWED: Config & { RETURN_DOM_FRAGMENT: true } = {
  ALLOWED_TAGS: [
    ...[
      'section',
      'div',
      'p',
      'h1',
      'h2',
      'h3',
      'h4',
      'h5',
      'h6',
      'strong',
      'em',
      's',
      'a',
      'button',
      'input',
    ],
    ...['sup', 'ul', 'ol', 'li', 'blockquote', 'pre', 'code', 'hr', 'br'],
    ...['table', 'thead', 'tbody', 'tr', 'th', 'td'],
  ],
  ALLOWED_ATTR: [
    ...['href', 'title', 'class', 'id', 'start', 'type', 'disabled', 'checked', 'style', 'aria-expanded'],
    ...PLACEHOLDER_ATTRIBUTES,
  ],
  // Their values are read as text, never followed.
  ADD_URI_SAFE_ATTR: PLACEHOLDER_ATTRIBUTES,
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  RETURN_DOM_FRAGMENT: true,
};

/** The blocks that are set as their own script asks for. */
const BLOCKS = 'p, h1, h2, h3, h4, h5, h6, li, th, td';

export function createDocument(html: string): DocumentFragment {
  const fragment = createSanitiser(window).sanitize(html, ALLOWED) ?? new DocumentFragment();
  for (const element of fragment.querySelectorAll<HTMLElement>('[style]')) keepAlignment(element);
  for (const link of fragment.querySelectorAll('a')) restrictLink(link);
  for (const table of fragment.querySelectorAll<HTMLTableElement>('table:not(.md-fm-fields)')) {
    alignAmounts(table);
  }
  for (const block of fragment.querySelectorAll<HTMLElement>(BLOCKS)) setScript(block);
  for (const words of fragment.querySelectorAll('em')) {
    if (/\p{Script=Han}/u.test(words.textContent)) words.classList.add('md-dotted');
  }
  return fragment;
}

function setScript(block: HTMLElement): void {
  // A list's item may hold several blocks.
  const inner = block.querySelector('p, ul, ol, pre, blockquote, div, table');
  const text = inner ? textBefore(inner, block) : block.textContent;
  block.dir = 'auto';
  block.lang = isEnglish(text) ? 'en' : 'zh-CN';
  block.classList.toggle('md-ragged', isRagged(text));
  narrowApostrophes(block, inner);
}

function textBefore(inner: Element, block: HTMLElement): string {
  const range = document.createRange();
  range.selectNodeContents(block);
  range.setEndBefore(inner);
  return range.toString();
}

function keepAlignment(element: HTMLElement): void {
  const { textAlign } = element.style;
  element.removeAttribute('style');
  if (/^(?:left|right|center)$/.test(textAlign)) element.style.textAlign = textAlign;
}

/** Columns of numbers stand flush right, unless the writer has aligned them. */
function alignAmounts({ rows }: HTMLTableElement): void {
  const [head, ...body] = [...rows].map(({ cells }) => [...cells]);
  for (const [col, name] of (head ?? []).entries()) {
    const cells = body.flatMap((row) => row[col] ?? []);
    if (name.style.textAlign || !areNumbers(cells.map(({ textContent }) => textContent))) continue;
    for (const cell of [name, ...cells]) cell.style.textAlign = 'right';
  }
}

function restrictLink(link: HTMLAnchorElement): void {
  const address = link.getAttribute('href') ?? '';
  if (/^(?:https?|mailto):/i.test(address)) {
    link.target = '_blank';
    link.rel = 'noopener noreferrer';
  } else if (!address.startsWith('#')) {
    link.removeAttribute('href');
    link.title = '本地文档链接请通过“打开”选择文件';
  }
}
