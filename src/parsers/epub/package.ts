/** What an EPUB says about itself: its title, its documents in reading order, and where its table of contents is. */

import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, collapseSpace, readTags, type Tag } from '../markup.ts';
import { readLink, resolvePath } from './links.ts';
import { isPictureName } from './pictures.ts';

/** The texts of an archive by their entry names. */
export type Entries = ReadonlyMap<string, string>;

export interface ManifestItem {
  /** Its entry name. */
  readonly path: string;
  readonly mediaType: string;
  readonly properties: string;
  /** The id of an item that can be shown in its place, or empty. */
  readonly fallback: string;
}

export interface SpineItem {
  /** Its entry name. */
  readonly path: string;
  readonly isPicture: boolean;
  /** False for what the book shows only to those who are led there. */
  readonly isLinear: boolean;
}

export interface EpubPackage {
  /** Empty when the book names none. */
  readonly title: string;
  /** By id, in the order in which they are listed. */
  readonly manifest: ReadonlyMap<string, ManifestItem>;
  /** In reading order; one may come again. */
  readonly spine: readonly SpineItem[];
  /** The entry names of covers and tables of contents. */
  readonly guides: ReadonlySet<string>;
  /** The id of the table of contents of the older kind. */
  readonly ncxId: string | null;
}

const CONTAINER = 'META-INF/container.xml';

/** Fails with a sentence for the person. */
export function readPackage(files: Entries): EpubPackage {
  const container = files.get(CONTAINER);
  if (container === undefined) throw new Error(`不是有效的 EPUB：缺少 ${CONTAINER}`);
  const rootFile = openingTags([...readTags(container)], 'rootfile')[0];
  const fullPath = rootFile && attrOf(rootFile.attributes, 'full-path');
  if (!fullPath) throw new Error('不是有效的 EPUB：container.xml 未指向 OPF');
  const path = readLink(fullPath).path ?? '';
  const source = files.get(path);
  if (source === undefined) throw new Error(`EPUB 损坏：找不到 ${fullPath}`);

  const tags = [...readTags(source)];
  const manifest = readManifest(tags, path);
  const spine = openingTags(tags, 'itemref').flatMap(({ attributes }): SpineItem[] => {
    const item = readableItem(manifest, attrOf(attributes, 'idref'));
    if (!item?.path) return [];
    const isLinear = attrOf(attributes, 'linear')?.toLowerCase() !== 'no';
    return [{ path: item.path, isPicture: isPicture(item), isLinear }];
  });
  if (spine.length === 0) throw new Error('EPUB 无有效阅读顺序（spine 为空）');
  const ncxId = attrOf(openingTags(tags, 'spine')[0]?.attributes ?? '', 'toc');
  return { title: readTitle(tags), manifest, spine, guides: readGuides(tags, path, manifest), ncxId };
}

/** The entry names of what can't be read without a key. Often these are fonts alone. */
export function readEncrypted(files: Entries): ReadonlySet<string> {
  const tags = openingTags([...readTags(files.get('META-INF/encryption.xml') ?? '')], 'cipherreference');
  return new Set(tags.map(({ attributes }) => readLink(attrOf(attributes, 'uri') ?? '').path ?? ''));
}

function isPicture({ mediaType, path }: ManifestItem): boolean {
  return /^image\//i.test(mediaType) || (mediaType === '' && isPictureName(path));
}

/** What no reader can be asked to show names another item that says the same. */
function readableItem(
  manifest: ReadonlyMap<string, ManifestItem>,
  id: string | null,
): ManifestItem | undefined {
  const first = manifest.get(id ?? '');
  const passed = new Set<ManifestItem>();
  let item = first;
  while (item && !passed.has(item)) {
    if (isPicture(item) || /html/i.test(item.mediaType)) return item;
    passed.add(item);
    item = manifest.get(item.fallback);
  }
  return first;
}

function readGuides(
  tags: readonly Tag[],
  packagePath: string,
  manifest: ReadonlyMap<string, ManifestItem>,
): ReadonlySet<string> {
  const guides = openingTags(tags, 'reference')
    .filter(({ attributes }) => /^(?:cover|toc|title-?page)$/i.test(attrOf(attributes, 'type') ?? ''))
    .map(({ attributes }) => resolvePath(packagePath, readLink(attrOf(attributes, 'href') ?? '').path));
  const navs = [...manifest.values()].filter(isNav).map(({ path }) => path);
  return new Set([...guides, ...navs]);
}

export function isNav({ properties }: ManifestItem): boolean {
  return /(?:^|\s)nav(?:\s|$)/.test(properties);
}

function readManifest(tags: readonly Tag[], packagePath: string): ReadonlyMap<string, ManifestItem> {
  const manifest = new Map<string, ManifestItem>();
  for (const { attributes } of openingTags(tags, 'item')) {
    const id = attrOf(attributes, 'id');
    const href = attrOf(attributes, 'href');
    if (!id || !href) continue;
    manifest.set(id, {
      path: resolvePath(packagePath, readLink(href).path),
      mediaType: attrOf(attributes, 'media-type') ?? '',
      properties: attrOf(attributes, 'properties') ?? '',
      fallback: attrOf(attributes, 'fallback') ?? '',
    });
  }
  return manifest;
}

/** The first of several. */
function readTitle(tags: readonly Tag[]): string {
  const start = tags.findIndex(({ name, closing }) => name === 'dc:title' && !closing);
  const end = tags.findIndex(({ name, closing }, at) => at > start && name === 'dc:title' && closing);
  if (start < 0 || end < 0 || tags[start]!.selfClosing) return '';
  const text = tags.slice(start + 1, end + 1).map((tag) => tag.text);
  return collapseSpace(decodeEntities(text.join('')));
}

/** Some tools write these elements with a prefix. */
export function localName(tag: Tag): string {
  return tag.name.slice(tag.name.indexOf(':') + 1);
}

function openingTags(tags: readonly Tag[], name: string): Tag[] {
  return tags.filter((tag) => !tag.closing && localName(tag) === name);
}
