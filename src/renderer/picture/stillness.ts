/**
 * Tells which drawings (SVG) stay as they are: in a moment, in another size, on another paper. What isn't known to be harmless
 * counts as what may change. The browser reads rules and addresses in its own way, and so does this.
 */

const SVG = 'http://www.w3.org/2000/svg';

/** Whatever isn't listed here may bring rules, movement or other documents along. */
const STILL_ELEMENT =
  /^(?:svg|g|defs|symbol|use|switch|a|title|desc|metadata|path|rect|circle|ellipse|line|polyline|polygon|text|tspan|textPath|linearGradient|radialGradient|stop|pattern|clipPath|mask|marker|image|filter|fe[A-Z]\w+)$/;
/** Elements of other languages that the browser draws or obeys. */
const LIVING = /xhtml|MathML/;
/** Attributes that nothing of a picture obeys. */
const UNSEEN = /^(?:id$|on|aria-|data-)/;
/** Any other function may compute something from the size of the whole. */
const PLAIN_FUNCTIONS =
  'url|rgba?|hsla?|hwb|(?:ok)?(?:lab|lch)|color|matrix|translate[XY]?|scale[XY]?|rotate|skew[XY]|blur|brightness|contrast|drop-shadow|grayscale|hue-rotate|invert|opacity|saturate|sepia|not|is|where|has|lang|nth-(?:last-)?(?:child|of-type)';
/** Escapes may hide one. */
const COMPUTED = new RegExp(String.raw`\\|\((?<=[\w-]\()(?<!(?<![\w-])(?:${PLAIN_FUNCTIONS})\()`, 'i');
/** In rules. */
const MOVING = /@|animation|transition/i;
/** In rules or attributes that ask on which paper the drawing lies. */
const ASKING = /\\|color-scheme|light-dark/i;
/** A document, or what may be one. The browser passes over breaks in an address. */
const HOLDING = /d[\t\n\r]*a[\t\n\r]*t[\t\n\r]*a[\t\n\r]*:(?!font\/|application\/(?:x-)?font-)/i;
const BITMAP = /^data:image\/(?:png|jpe?g|gif|webp|bmp|avif)[;,]/i;

const elementsOf = (root: Element) => [root, ...root.querySelectorAll('*')];

const hasSheetBeside = ({ ownerDocument }: Element) =>
  [...ownerDocument.childNodes].some(({ nodeName }) => nodeName === 'xml-stylesheet');

/** Whether it looks the same at any time, in any size and on any paper. */
export const isStill = (root: Element) => !hasSheetBeside(root) && elementsOf(root).every(isStillElement);

function isStillElement(element: Element): boolean {
  const { namespaceURI, localName } = element;
  if (namespaceURI !== SVG) return !LIVING.test(namespaceURI ?? '');
  return (
    (localName === 'style' ? isPlainSheet(element) : STILL_ELEMENT.test(localName)) &&
    valuesOf(element).every((value) => !COMPUTED.test(value) && !holdsDocument(value))
  );
}

function isPlainSheet(sheet: Element): boolean {
  const rules = rulesOf(sheet);
  return !sheet.hasAttribute('media') && ![MOVING, COMPUTED, HOLDING].some((sign) => sign.test(rules));
}

/** Whether the paper may change how it looks. */
export function mayLookDark(root: Element): boolean {
  const texts = (element: Element) => [...valuesOf(element), rulesOf(element)];
  const isAsking = (text: string) => ASKING.test(text) || holdsDocument(text);
  return hasSheetBeside(root) || elementsOf(root).some((element) => texts(element).some(isAsking));
}

const valuesOf = ({ attributes }: Element) =>
  Array.from(attributes).flatMap(({ name, value }) => (UNSEEN.test(name) ? [] : value));

/** As the browser reads a style sheet: without what stands between its texts. */
const rulesOf = (element: Element) =>
  element.localName === 'style'
    ? Array.from(element.childNodes, (node) => (node instanceof Text ? node.data : '')).join('')
    : '';

const holdsDocument = (text: string) => HOLDING.test(BITMAP.test(text) ? text.slice('data:'.length) : text);
