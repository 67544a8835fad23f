/**
 * A drawing costs what its references come to, not what is written: a few that use each other make billions of elements.
 * They are counted before anything is drawn. Nothing else ends a picture that the browser is at.
 */

import { textToBytes } from '../bridge/byte-text.ts';

export const DRAWING_TYPE = 'image/svg+xml';

export interface CountedDrawing {
  readonly root: Element;
  /** Bytes of memory that it takes as long as it shows. */
  readonly bytes: number;
}

/** Elements. So many keep the page silent for two or three seconds. */
const MOST_DRAWN = 200_000;
const BYTES_AN_ELEMENT = 1000;
/** How deep elements may stand in each other, those that are only referred to included. */
const DEEPEST = 1000;

const XLINK = 'http://www.w3.org/1999/xlink';
/** Elements that the rules of style sheets are compared with, all rules together. */
const MOST_COMPARED = 20_000_000;

/** By their attributes they ask for other elements, as a fill, a mask or a clip path. */
const REFERENCE = /url\(\s*["']?#([^"')]+)/g;

/** Null for one that comes to too much. */
export function countDrawing(source: string): CountedDrawing | null {
  const most = { left: MOST_DRAWN };
  const root = readWithin(source, most);
  return root && { root, bytes: BYTES_AN_ELEMENT * (MOST_DRAWN - most.left) };
}

export const addressIn = (element: Element): string | null =>
  element.getAttribute('href') ?? element.getAttributeNS(XLINK, 'href');

function readWithin(source: string, most: { left: number }): Element | null {
  if (!hasFewTags(source, most.left)) return null;
  const { documentElement } = new DOMParser().parseFromString(source, DRAWING_TYPE);
  most.left -= createCount(documentElement.ownerDocument, most)(documentElement, 0);
  return most.left >= 0 ? documentElement : null;
}

/** Parsing alone would take too long otherwise. */
function hasFewTags(source: string, most: number): boolean {
  let tags = 0;
  for (let at = source.indexOf('<'); at >= 0; at = source.indexOf('<', at + 1)) {
    if (source[at + 1] !== '/' && ++tags > most) return false;
  }
  return true;
}

/** Counts an element with all that it holds and refers to. What refers to itself never ends. */
function createCount(document: Document, most: { left: number }) {
  const counts = new Map<Element, number>();
  const styled = referencesInSheets(document);

  return function count(element: Element, depth: number): number {
    const known = counts.get(element);
    if (known !== undefined) return known;
    if (depth > DEEPEST || !styled) return Number.POSITIVE_INFINITY;
    counts.set(element, Number.POSITIVE_INFINITY);
    let sum = 1;
    for (const child of element.children) sum += count(child, depth + 1);
    for (const id of [...referencesOf(element), ...(styled.get(element) ?? [])]) {
      const target = document.getElementById(id);
      // The colours of a gradient are no elements of the picture.
      if (target && !target.localName.endsWith('Gradient')) sum += count(target, depth + 1);
    }
    const address = /^(?:fe)?image$/i.test(element.localName) ? addressIn(element) : null;
    // Another drawing, written into the address.
    if (address?.startsWith(`data:${DRAWING_TYPE}`) && !readWithin(textWithin(address), most)) {
      sum = Number.POSITIVE_INFINITY;
    }
    counts.set(element, sum);
    return sum;
  };
}

function referencesOf(element: Element): readonly string[] {
  const ids = Array.from(element.attributes).flatMap(({ value }) => referencesIn(value));
  const used = /^(?:use|feImage)$/.test(element.localName) ? addressIn(element) : null;
  if (used?.startsWith('#')) ids.push(readEscapes(used.slice(1)));
  return ids;
}

const referencesIn = (style: string): readonly string[] =>
  style.includes('url(') ? Array.from(style.matchAll(REFERENCE), ([, id]) => id!) : [];

/** What the rules of its style sheets have an element ask for. Null when there are too many. */
function referencesInSheets(document: Document): ReadonlyMap<Element, ReadonlySet<string>> | null {
  const found = new Map<Element, ReadonlySet<string>>();
  const elements = document.getElementsByTagName('*').length;
  let compared = 0;
  for (const { textContent } of document.querySelectorAll('style')) {
    for (const rule of textContent.split('}')) {
      const [selector = '', declarations = ''] = rule.split('{').slice(-2);
      const ids = referencesIn(declarations);
      if (ids.length === 0) continue;
      compared += elements;
      if (compared > MOST_COMPARED) return null;
      for (const element of elementsAt(document, selector)) {
        found.set(element, new Set([...(found.get(element) ?? []), ...ids]));
      }
    }
  }
  return found;
}

function elementsAt(document: Document, selector: string): Iterable<Element> {
  try {
    return document.querySelectorAll(selector);
  } catch {
    // The browser passes over such a rule, too.
    return [];
  }
}

function textWithin(address: string): string {
  const comma = address.indexOf(',');
  const text = readEscapes(address.slice(comma + 1));
  if (!/;\s*base64$/i.test(address.slice(0, comma))) return text;
  try {
    return new TextDecoder().decode(textToBytes(text));
  } catch {
    return '';
  }
}

/** "" for what is damaged. */
function readEscapes(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}
