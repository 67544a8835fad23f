/** Sets the field like the page under it: what is edited stands where it was read, in the same type and the same lines. */

import type { TextView } from '../text-view/text-view.ts';

const COPIED = [
  'fontFamily',
  'fontSize',
  'lineHeight',
  'letterSpacing',
  'fontVariantLigatures',
  'fontVariantEastAsian',
  'textAlign',
] as const;

/** For a page without rows to measure. */
const PLAIN_MARGIN = '8%';

/** The page is laid out, though it may be covered. Both lie in the same frame. */
export function setLikePage(fields: readonly HTMLElement[], { host, options }: TextView): void {
  const frame = getComputedStyle(host);
  // The field has one style: of a mixed text that of its Chinese.
  const bodyOf = (kind: string) => host.querySelector<HTMLElement>(`.line:not(.blank) .line-body${kind}`);
  const body = bodyOf(':not(.ragged, [lang])') ?? bodyOf('');
  const set = getComputedStyle(body ?? host);
  const [left, right] = body ? marginsOf(body, host) : [PLAIN_MARGIN, PLAIN_MARGIN];
  const wraps = options.wrap === 'on';
  for (const { style } of fields) {
    style.top = frame.top;
    style.left = frame.left;
    style.width = `calc(100% - ${frame.left} - ${frame.right})`;
    style.maxHeight = `calc(100% - ${frame.top} - ${frame.bottom})`;
    for (const property of COPIED) style[property] = set[property];
    style.setProperty('text-spacing-trim', set.getPropertyValue('text-spacing-trim'));
    style.paddingLeft = left;
    style.paddingRight = right;
    style.whiteSpace = wraps ? 'pre-wrap' : 'pre';
  }
}

/** From the edges of the page to the text, without the scrollbar, which the field has too. */
function marginsOf(body: HTMLElement, host: HTMLElement): [left: string, right: string] {
  const { paddingLeft, paddingRight } = getComputedStyle(body);
  const [text, page] = [body.getBoundingClientRect(), host.getBoundingClientRect()];
  const left = text.left - page.left - host.clientLeft + host.scrollLeft + Number.parseFloat(paddingLeft);
  const right = page.left + host.clientLeft + host.clientWidth - text.right + Number.parseFloat(paddingRight);
  return [`${left}px`, `${Math.max(0, right)}px`];
}
