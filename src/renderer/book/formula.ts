/**
 * A formula of a book, drawn from its MathML. Its characters are in the page as those of any text, so that places are
 * counted on them, but what is seen stands in a shadow root.
 */

import createSanitiser, { type Config } from 'dompurify';
import type { TextSpan } from '../../core/book/document.ts';
import { element } from '../dom/element.ts';

const sanitiser = createSanitiser(window);

const ALLOWED: Config & { RETURN_DOM_FRAGMENT: true } = {
  USE_PROFILES: { mathMl: true },
  FORBID_ATTR: ['style', 'class', 'id', 'href'],
  RETURN_DOM_FRAGMENT: true,
};

/** Marks and fog draw a paragraph again and again. */
const drawings = new WeakMap<TextSpan, DocumentFragment>();

export function formulaElement(span: TextSpan, className: string): HTMLElement {
  const drawing = drawings.get(span) ?? draw(span.source ?? '');
  drawings.set(span, drawing);
  const host = element('span', { className: `formula ${className}`.trim() });
  // For whoever looks for a character at a point.
  host.dataset.drawn = '';
  host.classList.toggle('display', drawing.querySelector('math[display="block"]') !== null);
  host.attachShadow({ mode: 'open' }).append(drawing.cloneNode(true));
  return host;
}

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
