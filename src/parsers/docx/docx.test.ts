/*
 * Builds small Word documents as strings of XML, hands them to `parseDocx` as a map from archive
 * names to texts, and compares the book that comes back. Where titles and paragraphs are enough,
 * the bodies go through `read`, which flattens the book to nested arrays; tests of looks, kinds
 * and note references call the parser directly. The builders are shared, but no state is.
 */
import { expect, it } from 'vitest';
import { IN_TITLE, noteReferences } from '../../core/book/footnotes.ts';
import { parseDocx } from './docx.ts';

/**
 * Neither text nor properties are escaped, so a caller can pass entities or whole tags; the test
 * of localised styles breaks a title in two that way.
 */
const p = (text: string, properties = '') => `<w:p w:rsidR="1"><w:pPr>${properties}</w:pPr>${r(text)}</w:p>`;
const r = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
const heading = (level: number, text: string) => p(text, `<w:pStyle w:val="Heading${level}"/>`);

/**
 * '档案' comes out as the book's title where the body has neither a title nor a heading of the first
 * level.
 */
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

// Chapters begin at the topmost level that occurs twice, or the topmost of all if none does. In
// the first case the levels are 1, 2, 3, 2, 2, so it is 2: 书 and 一 join into one title above a, 节
// stays a paragraph, and 二 and 三 share a chapter since no text parts them. In the third case 书 is
// higher but begins no chapter, so it is added to the paragraph before it.
it.each<[what: string, body: string, book: string[][]]>([
  [
    'a title above chapters',
    `${p('序')}${heading(1, '书')}${heading(2, '一')}${p('a')}${heading(3, '节')}${heading(2, '二')}${heading(2, '三')}${p('b')}`,
    [['书'], ['正文', '序'], ['书\n一', 'a', '节'], ['二\n三', 'b']],
  ],
  [
    'a title with text of its own, and headings at the end',
    `${heading(1, '书')}${p('a')}${heading(2, '一')}${p('b')}${heading(2, '二')}${heading(2, '三')}`,
    [['书'], ['书', 'a'], ['一', 'b'], ['二', '二'], ['三', '三']],
  ],
  [
    'a higher heading within a chapter',
    `${heading(2, '一')}${p('a')}${heading(1, '书')}${p('b')}${heading(2, '二')}${p('c')}`,
    [['书'], ['一', 'a\n书', 'b'], ['二', 'c']],
  ],
  ['headings alone', `${heading(1, '书')}${heading(2, '一')}`, [['书'], ['书', '一']]],
  [
    'headings in the cells of a table',
    `<w:tbl><w:tr><w:tc>${heading(1, '甲方')}</w:tc><w:tc>${p('a')}</w:tc></w:tr><w:tr><w:tc>${heading(1, '乙方')}</w:tc><w:tc>${p('b')}</w:tc></w:tr></w:tbl>`,
    [['甲方'], ['甲方', 'a'], ['乙方', 'b']],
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

it('goes on with a chapter where its next heading has moved away', () => {
  // The paragraph keeps its style while its runs count as moved away, which leaves a heading that
  // has a level but no text.
  const moved = heading(1, '二').replace(/<w:r>.*<\/w:r>/, '<w:moveFrom w:id="1">$&</w:moveFrom>');
  // Between a and b the empty heading still begins a chapter, which keeps the title 一 and
  // continues it. At the end it makes none, having no text to stand for itself.
  const body = heading(1, '一') + p('a') + moved + p('b') + heading(1, '三') + p('c') + moved;
  const { chapters } = parseDocx(new Map([['word/document.xml', body]]));
  expect(chapters).toEqual([
    { title: '一', paragraphs: ['a'] },
    { title: '一', paragraphs: ['b'], continues: true },
    { title: '三', paragraphs: ['c'] },
  ]);
});

it('tells how its lines, raised characters and cells are set', () => {
  const raised = (text: string) =>
    `<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>${text}</w:t></w:r>`;
  const item = '<w:pPr><w:numPr/></w:pPr>';
  const cell = (text: string) => `<w:tc>${p(text)}</w:tc>`;
  const document = `<w:p>${item}${r('  10')}${raised('8')}<w:r><w:br/><w:br/></w:r>${r('x')}</w:p>
    <w:tbl><w:tr>${cell('a')}${cell('b')}</w:tr><w:tr>${cell('c')}</w:tr></w:tbl>`;
  const [chapter] = parseDocx(new Map([['word/document.xml', document]])).chapters;
  // Offsets count in the finished text, with the '· ' of the item and without the blanks before
  // 10: the 8 is at 4, the line breaks at 5 and 6, and x at 7, where the break is noted. Only b
  // joins a cell before it, since a and c begin their rows.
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

/** Elements by their names; `name=value` is a property. */
function math(name: string, ...parts: readonly string[]): string {
  // `endChr=` gives an empty string, not undefined, and so a property with an empty value: that is
  // how a bracket without a closing sign is written.
  const [tag, value] = name.split('=');
  return value === undefined
    ? `<m:${tag}>${parts.map((part) => (part.startsWith('<') ? part : t(part))).join('')}</m:${tag}>`
    : `<m:${tag} m:val="${value}"/>`;
}
/**
 * The table of formulas is built while the module loads, so this and the helpers below must be
 * declared before it.
 */
const t = (text: string) => `<m:r><w:rPr/><m:t>${text}</m:t></m:r>`;
const power = (base: string, up: string) => math('sSup', math('e', base), math('sup', up));
const over = (up: string, down: string) =>
  math('f', math('fPr', math('type=bar')), math('num', up), math('den', down));
const root = (degree: string, of: string) =>
  math('rad', degree ? math('deg', degree) : '<m:deg/>', math('e', of));
const inBrackets = (properties: string, ...parts: readonly string[]) =>
  math('d', math('dPr', properties), ...parts.map((part) => math('e', part)));

// Raised characters stand between "^" and "^", lowered ones between "_" and "_".
it.each<[formula: string, text: string]>([
  [`${t('E=m')}${power('c', '2')}`, 'E=mc^2^'],
  [
    `${t('x=')}${over(`${t('-b±')}${root('', `${power('b', '2')}${t('-4ac')}`)}`, '2a')}`,
    'x=(-b±√(b^2^-4ac))/2a',
  ],
  [`${over('dy', 'dx')}${t('+')}${over('1', over('a', 'b'))}`, 'dy/dx+1/(a/b)'],
  [root('3', 'x'), '^3^√x'],
  [
    math(
      'nary',
      math('naryPr', math('chr=∑')),
      math('sub', 'i=1'),
      math('sup', 'n'),
      math('e', math('sSub', math('e', 'x'), math('sub', 'i'))),
    ),
    '∑_i=1_^n^x_i_',
  ],
  [
    math('func', math('fName', math('limLow', math('e', 'lim'), math('lim', 'n→∞'))), math('e', 'n')) +
      math('func', math('fName', 'sin'), math('e', inBrackets('', 'x'))),
    'lim_n→∞_ nsin(x)',
  ],
  [power('e', power('x', '2')), 'e^x^2^^'],
  [
    inBrackets(`${math('begChr={')}${math('endChr=')}`, math('eqArr', math('e', 'x &lt; 1'), math('e', 'y'))),
    '{x < 1; y',
  ],
  [
    inBrackets(
      '',
      math('m', math('mr', math('e', 'a'), math('e', 'b')), math('mr', math('e', 'c'), math('e', 'd'))),
    ),
    '(a b; c d)',
  ],
  [
    math('acc', math('accPr', math('chr=⃗')), math('e', 'v')) +
      math('bar', math('barPr', math('pos=top')), math('e', 'x')),
    'v⃗x̅',
  ],
])('reads the formula %s', (formula, text) => {
  const body = `<w:p>${r('公式 ')}<m:oMath>${formula}</m:oMath>${r('。')}</w:p>`;
  const [chapter] = parseDocx(new Map([['word/document.xml', body]])).chapters;
  const spans = chapter!.looks?.[0]?.spans ?? [];
  const marks = spans.flatMap(({ start, end, kind }) =>
    [start, end].map((at) => ({ at, mark: kind === 'sup' ? '^' : '_' })),
  );
  let read = chapter!.paragraphs[0]!;
  // Marks go in from the end backwards, so that the offsets of those still to come hold. Where two
  // spans meet, the later one's mark must go in first, hence the reversal before the stable sort:
  // in ∑_i=1_^n^ both belong at 7, and '_' lands in front of the '^' already there.
  for (const { at, mark } of marks.toReversed().sort((a, b) => b.at - a.at))
    read = read.slice(0, at) + mark + read.slice(at);
  expect(read).toBe(`公式 ${text}。`);
});

it('leaves every paragraph its number where formulas stand for themselves', () => {
  const formula = `<w:p><m:oMathPara><m:oMath>${power('x', '2')}</m:oMath></m:oMathPara></w:p>`;
  const body = `${heading(1, '一')}${formula}${p('如下：')}${formula}<w:p/>${formula}${p('末')}<w:tbl><w:tr><w:tc>${formula}</w:tc></w:tr></w:tbl>${formula}`;
  const [chapter] = parseDocx(new Map([['word/document.xml', body]])).chapters;
  // A formula alone in its paragraph becomes a further line of the text before it, even across an
  // empty paragraph. Right behind the heading, in a cell and behind the table it stays a paragraph
  // of its own.
  expect(chapter!.paragraphs).toEqual(['x2', '如下：\nx2\nx2', '末', 'x2', 'x2']);
  expect(chapter!.looks![1]).toMatchObject({
    breaks: [{ at: 4 }, { at: 7 }],
    spans: [
      { start: 5, end: 6 },
      { start: 8, end: 9 },
    ],
  });
});

it('knows the numbered headings of localised documents by the names of their styles', () => {
  const style = (id: string, name: string) =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/></w:style>`;
  const styles = style('1', 'heading 1') + style('2', 'heading 2') + style('a3', 'Title');
  const body = ['1', '2', 'a3'].map((id) => p(id, `<w:pStyle w:val="${id}"/>`)).join('');
  // Behind a heading, the title style gives an ordinary paragraph. At the beginning, as below, it
  // opens a chapter whose title is in one line while the paragraph keeps its break.
  expect(read(body, styles)).toEqual([['1'], ['1', '2', 'a3']]);
  const titled = `${p('租赁</w:t><w:br/><w:t>合同', '<w:pStyle w:val="a3"/>')}${p('甲方')}${p('第一条', '<w:pStyle w:val="1"/>')}${p('a')}`;
  expect(read(titled, styles)).toEqual([['租赁 合同'], ['租赁 合同', '租赁\n合同', '甲方'], ['第一条', 'a']]);
});

it('keeps footnotes and endnotes behind their chapter, numbered as in the whole document', () => {
  const reference = (kind: string, id: number, own = '') =>
    `<w:r><w:${kind}Reference ${own && 'w:customMarkFollows="1" '}w:id="${id}"/>${own}</w:r>`;
  const star = '<w:t>*</w:t>';
  const dagger = '<w:sym w:font="Arial" w:char="2020"/>';
  // Ids count from 2 in the order of the texts, so 题注 is footnote 4 and 末注 is endnote 4.
  const notes = (kind: string, ...texts: readonly string[]) =>
    texts.map((text, at) => `<w:${kind} w:id="${at + 2}">${text}</w:${kind}>`).join('');
  const titled = heading(1, '书').replace('</w:p>', `${reference('footnote', 4)}</w:p>`);
  // Numbers follow the order of the references, not the ids, and a mark of the author's own takes
  // none: endnote 3 is 'i' although the one with the star comes before it.
  const body = `${titled}${heading(2, '一')}<w:p>${r('甲')}${reference('footnote', 2)}${r('乙')}${reference('endnote', 2, star)}</w:p>
    ${heading(2, '二')}<w:p>${reference('footnote', 3)}</w:p>${p('丙')}<w:p>${r('丁')}${reference('endnote', 3)}${reference('footnote', 5, dagger)}</w:p>
    <w:p>${reference('endnote', 4)}</w:p>`;
  // The separator has the same id as the first footnote and stands before it in the file, yet must
  // not take its place.
  const line = '<w:footnote w:type="separator" w:id="2"><w:p><w:r><w:separator/></w:r></w:p></w:footnote>';
  const { chapters } = parseDocx(
    new Map([
      ['word/document.xml', `<w:body>${body}</w:body>`],
      ['word/footnotes.xml', line + notes('footnote', p('注一') + p('续'), p('注三'), p('题注'), p('† 剑'))],
      ['word/endnotes.xml', notes('endnote', p('* 星'), p('尾注'), p('末注'))],
    ]),
  );
  // The title's own note stands with the first chapter.
  expect(chapters.map(({ paragraphs }) => paragraphs)).toEqual([
    ['甲乙*', '注释', '[1] 题注', '[2] 注一', '续', '* 星'],
    ['丙', '丁†', '注释', '[3] 注三', '[i] 尾注', '† 剑', '[ii] 末注'],
  ]);
  expect(chapters[0]!.kinds).toEqual(['p', 'h3', 'note', 'note', 'note', 'note']);
  // Only the first notes have their line seen above them.
  expect(chapters.map(({ looks }, at) => looks![at + 1]?.isHidden)).toEqual([undefined, true]);
  // A row has the chapter, the paragraph, start, end, the mark and the range of the note's
  // paragraphs, whose end is exclusive.
  const references = chapters.flatMap((_, chapter) =>
    [...noteReferences({ title: '', chapters }, chapter)].flatMap(([paragraph, found]) =>
      found.map(({ start, end, mark, note }) => [chapter, paragraph, start, end, mark, note.from, note.to]),
    ),
  );
  // A numbered reference has no characters in the text, so it starts and ends at one offset, while
  // the star lies from 2 to 3 and has an empty mark. Footnote 3 stands in a paragraph without
  // text, so it moves to the start of 丙 behind it.
  expect(references).toEqual([
    [0, IN_TITLE, 1, 1, '1', 2, 3],
    [0, 0, 1, 1, '2', 3, 5],
    [0, 0, 2, 3, '', 5, 6],
    [1, 0, 0, 0, '3', 3, 4],
    [1, 1, 1, 1, 'i', 4, 5],
    [1, 1, 1, 2, '', 5, 6],
    // It stands alone in the last paragraph.
    [1, 1, 2, 2, 'ii', 6, 7],
  ]);
});

it('fails with a reason', () => {
  expect(() => parseDocx(new Map())).toThrow('不是有效的 .docx：缺少 word/document.xml');
  expect(() => read(p(' '))).toThrow('.docx 中未提取到正文');
});
