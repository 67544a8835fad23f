import { expect, it } from 'vitest';
import { parseDocx } from './docx.ts';

const p = (text: string, properties = '') => `<w:p w:rsidR="1"><w:pPr>${properties}</w:pPr>${r(text)}</w:p>`;
const r = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
const heading = (level: number, text: string) => p(text, `<w:pStyle w:val="Heading${level}"/>`);

function read(body: string, styles = ''): string[][] {
  const document = `<?xml version="1.0"?><w:document><w:body>${body}<w:sectPr/></w:body></w:document>`;
  const book = parseDocx(
    new Map([
      ['word/document.xml', document],
      ['word/styles.xml', styles],
    ]),
    '档案',
  );
  return [[book.title], ...book.chapters.map(({ title, paragraphs }) => [title, ...paragraphs])];
}

it.each<[what: string, body: string, book: string[][]]>([
  [
    'a title above chapters',
    `${p('序')}${heading(1, '书')}${heading(2, '一')}${p('a')}${heading(3, '节')}${heading(2, '二')}${heading(2, '三')}${p('b')}`,
    [['书'], ['正文', '序'], ['一', 'a', '节'], ['三', 'b']],
  ],
  [
    'one heading of each level',
    `${heading(1, '一')}${heading(2, '二')}${heading(3, '三')}`,
    [['一'], ['一', '二', '三']],
  ],
  [
    'two of the first level',
    `${heading(1, '一')}${p('a')}${heading(1, '二')}${p('b')}`,
    [['一'], ['一', 'a'], ['二', 'b']],
  ],
  [
    'runs, breaks, tabs and entities',
    `<w:p><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr>${r('Hel')}${r('lo ')}<w:r><w:tab/><w:tab/><w:t>&amp;lt;&#x4E00;</w:t><w:br/></w:r>${r('x')}<w:r><w:delText>gone</w:delText></w:r></w:p><w:p w:rsidR="2"/>`,
    [['档案'], ['正文', 'Hello &lt;一\nx']],
  ],
  [
    'lists and tables',
    `${p('a', '<w:numPr><w:numId w:val="1"/></w:numPr>')}<w:tbl><w:tr><w:tc>${p('b')}${p('c')}</w:tc></w:tr></w:tbl>`,
    [['档案'], ['正文', '· a', 'b', 'c']],
  ],
  [
    'a text box in a paragraph',
    `<w:p>${r('前')}<w:r><mc:AlternateContent><mc:Choice><w:txbxContent>${p('框')}${p('里')}</w:txbxContent></mc:Choice>` +
      `<mc:Fallback><w:txbxContent>${p('框')}${p('里')}</w:txbxContent></mc:Fallback></mc:AlternateContent></w:r>${r('后')}</w:p>${p('末')}`,
    [['档案'], ['正文', '前框', '里', '后', '末']],
  ],
  [
    'headings by outline level',
    `${p('一', '<w:pStyle w:val="x"/><w:outlineLvl w:val="2"/>')}${p('a', '<w:outlineLvl w:val="9"/>')}`,
    [['档案'], ['一', 'a']],
  ],
  ['headings by a Chinese style', `${p('一', '<w:pStyle w:val="标题 1"/>')}${p('a')}`, [['一'], ['一', 'a']]],
])('reads %s', (_, body, book) => {
  expect(read(body)).toEqual(book);
});

it('tells how its lines, raised characters and cells are set', () => {
  const raised = (text: string) =>
    `<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>${text}</w:t></w:r>`;
  const item = '<w:pPr><w:numPr/></w:pPr>';
  const cell = (text: string) => `<w:tc>${p(text)}</w:tc>`;
  const document = `<w:p>${item}${r('  10')}${raised('8')}<w:r><w:br/><w:br/></w:r>${r('x')}</w:p>
    <w:tbl><w:tr>${cell('a')}${cell('b')}</w:tr><w:tr>${cell('c')}</w:tr></w:tbl>`;
  const [chapter] = parseDocx(new Map([['word/document.xml', document]])).chapters;
  expect(chapter).toMatchObject({
    paragraphs: ['· 108\n\nx', 'a', 'b', 'c'],
    looks: [
      { spans: [{ start: 4, end: 5, kind: 'sup' }], breaks: [{ at: 7, lines: 2, indent: 0 }] },
      null,
      { joins: 'cell' },
      null,
    ],
  });
});

it('knows the numbered headings of localised documents by the names of their styles', () => {
  const style = (id: string, name: string) =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/></w:style>`;
  const styles = style('1', 'heading 1') + style('2', 'heading 2') + style('a3', 'Title');
  const body = ['1', '2', 'a3'].map((id) => p(id, `<w:pStyle w:val="${id}"/>`)).join('');
  expect(read(body, styles)).toEqual([['1'], ['1', '2', 'a3']]);
});

it('fails with a reason', () => {
  expect(() => parseDocx(new Map())).toThrow('不是有效的 .docx：缺少 word/document.xml');
  expect(() => read(heading(1, '一') + heading(1, '二'))).toThrow('.docx 中未提取到正文');
});
