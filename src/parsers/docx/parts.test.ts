import { expect, it } from 'vitest';
import { parseDocx } from './docx.ts';

const relation = (kind: string, target: string) =>
  `<Relationship Id="${kind}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${kind}" Target="${target}"/>`;
const styled = (style: string, text: string) =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
const note = '<w:p><w:r><w:t>甲</w:t><w:footnoteReference w:id="2"/></w:r></w:p>';

it('reads a document whose parts have other names, as Word on the web gives them', () => {
  const files = {
    '_rels/.rels': relation('officeDocument', '/word/document2.xml'),
    'word/document2.xml': `<w:body>${styled('a1', '第一条')}${note}</w:body>`,
    'word/_rels/document2.xml.rels':
      relation('styles', 'styles2.xml') + relation('footnotes', '/word/footnotes2.xml'),
    'word/styles2.xml': '<w:style w:styleId="a1"><w:name w:val="heading 1"/></w:style>',
    'word/footnotes2.xml': `<w:footnote w:id="2">${styled('', '注')}</w:footnote>`,
  };
  const [chapter, ...others] = parseDocx(new Map(Object.entries(files))).chapters;
  expect([chapter!.title, chapter!.paragraphs[0], chapter!.paragraphs.at(-1), others]).toEqual([
    '第一条',
    '甲',
    expect.stringMatching(/注$/),
    [],
  ]);
  const { 'word/document2.xml': _, ...rest } = files;
  expect(() => parseDocx(new Map(Object.entries(rest)))).toThrow('缺少 word/document.xml');
});
