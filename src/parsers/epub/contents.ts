/** A book's own table of contents, as it was written: from its navigation document, else from the older NCX file. */

import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, collapseSpace, readTags, type Tag } from '../markup.ts';
import { type Link, readLink, resolvePath } from './links.ts';
import { type Entries, type EpubPackage, isNav, localName } from './package.ts';

export interface ContentsEntry {
  /** Never empty. */
  readonly label: string;
  /** From 1. */
  readonly depth: number;
  /** The entry name of the document it leads to; null without a link. */
  readonly path: string | null;
  /** The id of the element it leads to, or empty. */
  readonly fragment: string;
}

/** An entry while it is read. */
interface Draft {
  readonly depth: number;
  label: string;
  /** The words for its first picture. */
  alt?: string;
  link?: Link;
}

export function readContents(files: Entries, { manifest, ncxId }: EpubPackage): readonly ContentsEntry[] {
  const items = [...manifest.values()];
  const nav = items.find(isNav);
  const ncx = manifest.get(ncxId ?? '') ?? items.find(({ mediaType }) => /dtbncx/i.test(mediaType));
  const read = (path: string | undefined, scan: (tags: readonly Tag[]) => readonly Draft[]) => {
    const source = files.get(path ?? '');
    return source === undefined ? [] : finished(scan([...readTags(source)]), path ?? '');
  };
  const entries = read(nav?.path, scanNavToc);
  return entries.length > 0 ? entries : read(ncx?.path, scanNcxToc);
}

function finished(drafts: readonly Draft[], base: string): ContentsEntry[] {
  return drafts
    .map(({ depth, label, alt = '', link }) => ({
      label: collapseSpace(decodeEntities(label)) || collapseSpace(decodeEntities(alt)),
      depth,
      path: link?.path ? resolvePath(base, link.path) : null,
      fragment: link?.fragment ?? '',
    }))
    .filter(({ label }) => label !== '');
}

const TOC_TYPE = /(?:^|\s)(?:[\w-]+:)?type\s*=\s*(["'])(?:(?!\1).)*\btoc\b/is;

/** Lists in lists. A part without a link stands before the chapters in it. */
function scanNavToc(document: readonly Tag[]): Draft[] {
  const start = document.findIndex((tag) => isOpening(tag, 'nav') && TOC_TYPE.test(tag.attributes));
  const end = document.findIndex((tag, at) => at > start && tag.closing && localName(tag) === 'nav');
  const tags = start < 0 ? document : document.slice(start, end < 0 ? undefined : end + 1);

  const drafts: Draft[] = [];
  const open: { readonly draft: Draft; readonly lists: number }[] = [];
  let lists = 0;
  for (const tag of tags) {
    const item = open.at(-1);
    // What stands in a list inside an item belongs to the items of that list.
    if (item?.lists === lists) item.draft.label += tag.text;
    const name = localName(tag);
    if (name === 'ol' || name === 'ul') {
      if (!tag.selfClosing) lists = tag.closing ? Math.max(0, lists - 1) : lists + 1;
    } else if (name === 'li' && tag.closing) {
      open.pop();
    } else if (isOpening(tag, 'li') && !tag.selfClosing) {
      const draft = { depth: Math.max(1, lists), label: '' };
      drafts.push(draft);
      open.push({ draft, lists });
    } else if (item && isOpening(tag, 'a')) {
      item.draft.link ??= linkOf(tag, 'href');
    } else if (item && isOpening(tag, 'img')) {
      item.draft.alt ??= attrOf(tag.attributes, 'alt') ?? undefined;
    }
  }
  return drafts;
}

/** An entry that is never closed is left out. */
function scanNcxToc(document: readonly Tag[]): Draft[] {
  const start = document.findIndex((tag) => isOpening(tag, 'navmap'));
  const end = document.findLastIndex((tag) => tag.closing && localName(tag) === 'navmap');
  const tags = document.slice(Math.max(0, start), end > start ? end + 1 : undefined);

  const drafts: Draft[] = [];
  const open: Draft[] = [];
  let labelled: Draft | undefined;
  for (const tag of tags) {
    if (labelled) labelled.label += tag.text;
    const name = localName(tag);
    if (name === 'text') labelled = tag.closing || tag.selfClosing ? undefined : open.at(-1);
    else if (name === 'navpoint' && tag.closing) open.pop();
    else if (isOpening(tag, 'navpoint') && !tag.selfClosing) {
      const draft = { depth: open.length + 1, label: '' };
      drafts.push(draft);
      open.push(draft);
    } else if (isOpening(tag, 'content')) {
      const draft = open.at(-1);
      if (draft) draft.link ??= linkOf(tag, 'src');
    }
  }
  const unfinished = new Set(open);
  return drafts.filter((draft) => !unfinished.has(draft));
}

function isOpening(tag: Tag, name: string): boolean {
  return !tag.closing && localName(tag) === name;
}

function linkOf(tag: Tag, attribute: string): Link | undefined {
  const reference = attrOf(tag.attributes, attribute);
  return reference === null ? undefined : readLink(reference);
}
