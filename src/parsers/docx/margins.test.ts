/*
 * Checks that the words of headers and footers come out as distinct, sorted lines, without the
 * numbers that page fields show. The helpers write PAGE as separate field marks and NUMPAGES as a
 * simple field, and `words` puts them into a map of files with the relations that lead to each
 * part.
 */
import { expect, it } from 'vitest';
import { marginWords } from './margins.ts';

const r = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
const step = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
const page = (at: number) =>
  `${step('begin')}<w:r><w:instrText> PAGE </w:instrText></w:r>${step('separate')}${r(`${at}`)}${step('end')}`;
const pages = (count: number) => `<w:fldSimple w:instr="NUMPAGES \\* Arabic">${r(`${count}`)}</w:fldSimple>`;

it('tells what headers and footers say, but for what Word counts', () => {
  const words = (headers: readonly string[], at: number, count: number) => {
    const parts = headers.map(
      (text, part) => [`word/header${part + 1}.xml`, `<w:p>${r(text)}</w:p>`] as const,
    );
    const footer = `<w:p>${r('第')}${page(at)}${r('页，共')}${pages(count)}${r('页')}</w:p>`;
    const relations = [...parts.map(([name]) => name), 'word/footer1.xml'].map(
      (name) => `<Relationship Type="x/${name.includes('header') ? 'header' : 'footer'}" Target="/${name}"/>`,
    );
    const files = [
      ...parts,
      ['word/document.xml', ''],
      ['word/footer1.xml', footer],
      ['word/_rels/document.xml.rels', relations.join('')],
    ] as const;
    return marginWords(new Map(files));
  };
  expect(words(['合同编号：A-1', ''], 1, 12).split('\n')).toEqual(['合同编号：A-1', '第页，共页']);
  // The contract number moves to the second header and page 1 of 12 becomes 2 of 13. Neither may
  // change the result.
  expect(words(['', '合同编号：A-1'], 2, 13)).toBe(words(['合同编号：A-1'], 1, 12));
});
