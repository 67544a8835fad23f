/**
 * A formula of a book, drawn from its MathML. Its characters are in the page as those of any text, so that places are
 * counted on them, but what is seen stands in a shadow root. One that is wider or higher than the column is drawn smaller,
 * and a press shows it whole.
 */

import createSanitiser, { type Config } from 'dompurify';
import type { TextSpan } from '../../core/book/document.ts';
import { LINE_LENGTH } from '../../core/paper/line-length.ts';
import { element } from '../dom/element.ts';
import type { Paper } from './paper.ts';

const sanitiser = createSanitiser(window);

const ALLOWED: Config & { RETURN_DOM_FRAGMENT: true } = {
  USE_PROFILES: { mathMl: true },
  FORBID_ATTR: ['style', 'class', 'id', 'href'],
  RETURN_DOM_FRAGMENT: true,
};

/** In characters. */
interface Size {
  readonly width: number;
  readonly height: number;
}

interface Drawing {
  readonly content: DocumentFragment;
  /** The largest that it has had; null until it is laid out for the first time. */
  size: Size | null;
  /** The last one on which it was fitted. */
  paper: Paper | null;
}

/** A low window may have no room for a higher one. */
const TALL = 15;
/** Times that a formula may be larger than its room: the style sheet leaves more than that free. */
const SLACK = 1.002;

/** Marks and fog draw a paragraph again and again. */
const drawings = new WeakMap<TextSpan, Drawing>();
const drawn = new WeakMap<Element, Drawing>();

export function formulaElement(span: TextSpan, className: string): HTMLElement {
  const drawing = drawings.get(span) ?? { content: draw(span.source ?? ''), size: null, paper: null };
  drawings.set(span, drawing);
  return hostOf(drawing, className);
}

function hostOf(drawing: Drawing, className: string): HTMLElement {
  const { content, size } = drawing;
  // In Chinese, systems choose a font for it whose brackets don't grow.
  const host = element('span', { className: `formula ${className}`.trim(), lang: 'en' });
  // For whoever looks for a character at a point.
  host.dataset.drawn = '';
  host.classList.toggle('display', content.querySelector('math[display="block"]') !== null);
  host.attachShadow({ mode: 'open' }).append(content.cloneNode(true));
  drawn.set(host, drawing);
  if (size) setSize(host, size);
  return host;
}

/** Has those that are new on this paper fit into their column. Reads them all before it changes any. */
export function fitFormulas(text: HTMLElement, paper: Paper): void {
  let hosts = [...text.querySelectorAll<HTMLElement>('.formula')].filter(
    (host) => drawn.get(host)!.paper !== paper,
  );
  // The room between signs doesn't shrink as they do: drawn smaller, a formula may take more characters than before.
  while (hosts.length > 0) {
    const sizes = hosts.map(sizeOf);
    hosts = hosts.filter((host, at) => {
      const drawing = drawn.get(host)!;
      const { width, height } = drawing.size ?? { width: 0, height: 0 };
      const size = { width: Math.max(width, sizes[at]!.width), height: Math.max(height, sizes[at]!.height) };
      Object.assign(drawing, { size, paper });
      setSize(host, size);
      return size.width > SLACK * width || size.height > SLACK * height;
    });
  }
}

function sizeOf(host: HTMLElement): Size {
  const parts = document.createRange();
  // One between two lines is itself as wide as the column.
  parts.selectNodeContents(host.shadowRoot!.querySelector('math') ?? host.shadowRoot!);
  const character = Number.parseFloat(getComputedStyle(host).fontSize);
  const { width, height } = parts.getBoundingClientRect();
  return { width: width / character, height: height / character };
}

function setSize(host: HTMLElement, { width, height }: Size): void {
  host.classList.toggle('wide', width > LINE_LENGTH.IDEAL);
  host.classList.toggle('tall', height > TALL);
  host.style.setProperty('--wide', String(width));
  host.style.setProperty('--tall', String(height));
}

/** Once more and on its own. */
export const wholeFormula = (host: Element): HTMLElement => hostOf(drawn.get(host)!, '');

function draw(source: string): DocumentFragment {
  const drawing = sanitiser.sanitize(source, ALLOWED) ?? new DocumentFragment();
  const fenced = [...drawing.querySelectorAll('mfenced')];
  // The inner ones first.
  for (const each of fenced.reverse()) each.replaceWith(bracketed(each));
  return drawing;
}

/** Browsers no longer know the element that stands for brackets and commas. */
function bracketed(fenced: Element): Element {
  const make = (name: string, text = '') => {
    const made = document.createElementNS('http://www.w3.org/1998/Math/MathML', name);
    made.textContent = text;
    return made;
  };
  const separators = [...(fenced.getAttribute('separators') ?? ',').replace(/\s/g, '')];
  const items = [...fenced.children].flatMap((child, at) => {
    const separator = separators[Math.min(at, separators.length) - 1] ?? separators.at(-1);
    return at > 0 && separator ? [make('mo', separator), child] : [child];
  });
  const row = make('mrow');
  row.append(
    make('mo', fenced.getAttribute('open') ?? '('),
    ...items,
    make('mo', fenced.getAttribute('close') ?? ')'),
  );
  return row;
}
