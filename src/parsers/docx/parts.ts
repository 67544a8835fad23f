/**
 * Where the parts of a Word document stand in its archive. Most have the usual names; of others, such as those that Word on
 * the web writes, the relations tell.
 */

import { resolvePath } from '../epub/links.ts';
import { attrOf, readTags } from '../markup.ts';

type Files = ReadonlyMap<string, string>;

export interface DocxParts {
  readonly document: string;
  readonly styles: string;
  readonly notes: readonly string[];
}

const USUAL: DocxParts = {
  document: 'word/document.xml',
  styles: 'word/styles.xml',
  notes: ['word/footnotes.xml', 'word/endnotes.xml'],
};

/**
 * The usual names count wherever they are there, whatever the relations say: other styles would give the chapters other
 * numbers. Fails with a sentence for the person.
 */
export function partsOf(files: Files): DocxParts {
  if (files.has(USUAL.document)) return USUAL;
  const document = related(files, '', 'officeDocument').find((path) => files.has(path));
  if (document === undefined) throw new Error(`不是有效的 .docx：缺少 ${USUAL.document}`);
  return {
    document,
    styles: related(files, document, 'styles')[0] ?? '',
    notes: [...related(files, document, 'footnotes'), ...related(files, document, 'endnotes')],
  };
}

/** The parts of this kind that belong to another part, or with an empty name to the whole document. */
export function related(files: Files, part: string, kind: string): readonly string[] {
  const name = part.slice(part.lastIndexOf('/') + 1);
  const relations = `${part.slice(0, part.length - name.length)}_rels/${name}.rels`;
  return Array.from(readTags(files.get(relations) ?? '')).flatMap(({ attributes }) =>
    // Two standards have addresses of their own for the same kinds.
    attrOf(attributes, 'type')?.endsWith(`/${kind}`) ? resolvePath(part, attrOf(attributes, 'target')) : [],
  );
}
