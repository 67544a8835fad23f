/** What the headers and footers of a Word document say. A reader doesn't show them; a contract's number may stand there. */

import { attrOf, readTags, type Tag } from '../markup.ts';
import { readBlocks } from './paragraphs.ts';
import { partsOf, related } from './parts.ts';
import { readStyles } from './styles.ts';

/** Their paragraphs, a line each, the same whatever order and number the parts have in which they stand. */
export function marginWords(files: ReadonlyMap<string, string>): string {
  const { document, styles } = partsOf(files);
  const known = readStyles(files.get(styles) ?? '');
  const words = ['header', 'footer'].flatMap((kind) =>
    related(files, document, kind).flatMap((part) =>
      readBlocks(withoutCounted(readTags(files.get(part) ?? '')), known).map(({ text }) => text),
    ),
  );
  return [...new Set(words)].sort().join('\n');
}

/** Fields that Word works out anew wherever it shows them: what the file holds is how they once were. */
const COUNTED = /^\s*(?:page|numpages|sectionpages|date|time|savedate|printdate|filename)\b/i;

function* withoutCounted(tags: Iterable<Tag>): Generator<Tag, void, undefined> {
  /** Those around the tag, from the outermost on. */
  const fields: { instruction: string; isResult: boolean }[] = [];
  for (const tag of tags) {
    const { name, attributes, closing, selfClosing, text } = tag;
    if (name === 'w:instrtext' && closing && fields.length > 0) fields.at(-1)!.instruction += text;
    else if (name === 'w:fldsimple' && closing) fields.pop();
    else if (name === 'w:fldsimple' && !selfClosing) {
      fields.push({ instruction: attrOf(attributes, 'w:instr') ?? '', isResult: true });
    } else if (name === 'w:fldchar') {
      const step = attrOf(attributes, 'w:fldchartype');
      if (step === 'begin') fields.push({ instruction: '', isResult: false });
      else if (step === 'end') fields.pop();
      else if (step === 'separate' && fields.length > 0) fields.at(-1)!.isResult = true;
    }
    const isCounted = fields.some(({ instruction, isResult }) => isResult && COUNTED.test(instruction));
    if (!isCounted || name !== 'w:t') yield tag;
  }
}
