/**
 * Tells which parts of a document are footnotes, and so leave the text for the chapter's end. Only what is marked as a note
 * or what a reference leads to is one: a box with a warning stays where it stands.
 */

import { firstWhere } from '../../core/book/first-where.ts';
import { attrOf, type Tag } from '../markup.ts';
import { BLOCK_TAGS, OpenElements } from './elements.ts';
import { readLink, resolvePath } from './links.ts';
import { isNoteMark, isReferenceMark, LABEL_MAX_LENGTH, SHORT_LABEL } from './references.ts';

export interface Note {
  /** The tag with which it begins. */
  readonly from: number;
  /** The tag that ends it. */
  readonly to: number;
  /** From 1. */
  readonly number: number;
  /** A reference shows nothing of its own, so that this number stands in the text. */
  readonly isNumbered: boolean;
}

export interface Notes {
  /** In their order; none stands within another. */
  readonly all: readonly Note[];
  /** The number of the note that a link leads to. */
  numberOf(href: string): number | undefined;
}

/** An element that can hold paragraphs, by its tags. */
interface Part {
  readonly tag: string;
  readonly from: number;
  to: number;
  /** The nearest box in which it stands, or itself. */
  readonly box: Box | null;
}

/** What may be a note, or hold several. */
interface Box {
  readonly isMarked: boolean;
  readonly outer: Box | null;
  part: Part | null;
  /** Where references lead within it. */
  readonly targets: Set<Part>;
  holdsNotes: boolean;
}

interface Link {
  readonly at: number;
  readonly within: Part;
  readonly id: string;
  readonly isMarked: boolean;
  readonly isBehindText: boolean;
  label: string;
}

/** `path` is the document's entry name. */
export function findNotes(tags: readonly Tag[], path: string): Notes {
  if (!tags.some(isBox)) return { all: [], numberOf: () => undefined };
  const outline = readOutline(tags, path);
  const ranges = notesIn(outline);
  const numberWith = (id: string) => {
    const from = outline.ids.get(id)?.from ?? -1;
    const number = firstWhere(ranges.length, (at) => ranges[at]!.from > from);
    return number > 0 && ranges[number - 1]!.to > from ? number : undefined;
  };
  const numbered = new Set(
    outline.links.filter(({ label }) => label.trim() === '').map(({ id }) => numberWith(id)),
  );
  return {
    all: ranges.map(({ from, to }, at) => {
      return { from, to, number: at + 1, isNumbered: numbered.has(at + 1) };
    }),
    numberOf: (href) => numberWith(localId(href, path)),
  };
}

interface Outline {
  readonly boxes: readonly Box[];
  readonly links: readonly Link[];
  /** The parts in which the elements with these ids stand, or which they are. */
  readonly ids: ReadonlyMap<string, Part>;
}

function readOutline(tags: readonly Tag[], path: string): Outline {
  const boxes: Box[] = [];
  const links: Link[] = [];
  const ids = new Map<string, Part>();
  const whole: Part = { tag: '', from: -1, to: tags.length, box: null };
  const open = new OpenElements<Part>();
  let link: Link | null = null;
  /** Where the last text stands. */
  let text = -1;
  for (const [at, tag] of tags.entries()) {
    const { name, closing, attributes } = tag;
    if (/\S/.test(tag.text)) text = at;
    if (link) link.label += tag.text;
    const isPart = BLOCK_TAGS.has(name) || name === 'aside';
    if (closing) {
      if (name === 'a') link = null;
      if (isPart) open.close(name, (part) => (part.to = at));
      continue;
    }
    const around = open.innermost ?? whole;
    let part = around;
    if (isPart && !tag.selfClosing) {
      const box = boxOf(tag, around.box);
      if (box) boxes.push(box);
      part = { tag: name, from: at, to: tags.length, box: box ?? around.box };
      if (box) box.part = part;
      open.open(part);
    }
    const id = attrOf(attributes, 'id');
    if (id && !ids.has(id)) ids.set(id, part);
    const target = name === 'a' ? localId(attrOf(attributes, 'href') ?? '', path) : '';
    if (!target) continue;
    const isMarked = isReferenceMark(attributes);
    link = { at, within: part, id: target, isMarked, isBehindText: text > part.from, label: '' };
    links.push(link);
  }
  return { boxes, links, ids };
}

/** A box that some tools name like this may be a note as well. */
const BOX_CLASS = /footnote|(?:^|[\s_-])note(?:$|[\s_-])/i;

function isBox({ name, closing, attributes }: Tag): boolean {
  if (closing || (name !== 'aside' && name !== 'div')) return false;
  return (
    name === 'aside' ||
    /footnote|endnote/i.test(attrOf(attributes, 'epub:type') ?? '') ||
    BOX_CLASS.test(attrOf(attributes, 'class') ?? '')
  );
}

function boxOf(tag: Tag, outer: Box | null): Box | null {
  if (!isBox(tag)) return null;
  return { isMarked: isNoteMark(tag.attributes), outer, part: null, targets: new Set(), holdsNotes: false };
}

function notesIn({ boxes, links, ids }: Outline): readonly Pick<Note, 'from' | 'to'>[] {
  /** The links that lead back into a part. */
  const back = new Map<Part | undefined, number[]>();
  for (const { at, id } of links) {
    const target = ids.get(id);
    const known = back.get(target);
    if (known) known.push(at);
    else back.set(target, [at]);
  }
  const leadsBack = ({ within }: Link, { from, to }: Part) => {
    const places = back.get(within) ?? [];
    return (places[firstWhere(places.length, (at) => places[at]! > from)] ?? to) < to;
  };
  for (const link of links) {
    const target = ids.get(link.id);
    if (!target?.box || target === link.within) continue;
    const isShort = link.label.length < LABEL_MAX_LENGTH && SHORT_LABEL.test(link.label);
    const isReference =
      link.isMarked ||
      // Nothing to read, or a picture: who presses it wants to see the box.
      (target === target.box.part && link.label.trim() === '') ||
      (isShort && (target.box.isMarked || (link.isBehindText && leadsBack(link, target))));
    if (isReference) target.box.targets.add(target);
  }

  const notes: Part[] = [];
  for (const box of boxes.toReversed()) {
    const { isMarked, outer, targets, holdsNotes } = box;
    const part = box.part!;
    const within = [...targets].filter((target) => target !== part).sort(byStart);
    if (within.length > 1 || holdsNotes) {
      for (const [at, target] of within.entries()) {
        // Further paragraphs of a note have no element around them.
        const goesOn = target.tag === 'p' && !holdsNotes;
        notes.push(goesOn ? { ...target, to: within[at + 1]?.from ?? part.to } : target);
      }
    } else if (isMarked || targets.size > 0) notes.push(part);
    else continue;
    if (outer) outer.holdsNotes = true;
  }
  let end = -1;
  return notes.sort(byStart).filter(({ from, to }) => {
    if (from < end) return false;
    end = to;
    return true;
  });
}

function byStart(one: Part, other: Part): number {
  return one.from - other.from;
}

/** The id in this document that a link leads to; empty for any other link. */
function localId(href: string, document: string): string {
  const { path, fragment } = readLink(href);
  return path === null || resolvePath(document, path) === document ? fragment : '';
}
