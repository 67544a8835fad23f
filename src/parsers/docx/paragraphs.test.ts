/*
 * Feeds small pieces of a document's markup through readTags, readStyles and readBlocks and
 * compares the text, spans and cells of the blocks that come back. Short helpers build runs,
 * fields, rows and borders as strings, so that a case shows little but the markup it is about.
 * `texts` looks at the words alone, while `shownRows` draws table blocks as one line in which
 * gaps, line breaks and empty cells can be seen. The cases lead from single runs over hidden and
 * struck words to the rules by which an empty cell gets a dash.
 */
import { expect, it } from 'vitest';
import { readTags } from '../markup.ts';
import { readBlocks } from './paragraphs.ts';
import { readStyles } from './styles.ts';

const t = (text: string) => `<w:t xml:space="preserve">${text}</w:t>`;
const r = (content: string, properties = '') => `<w:r><w:rPr>${properties}</w:rPr>${content}</w:r>`;
const p = (...runs: readonly string[]) => `<w:p>${runs.join('')}</w:p>`;
const sign = (font: string, place: string) => r(`<w:sym w:font="${font}" w:char="${place}"/>`);
/**
 * Signs typed as plain text, which the font alone turns into signs: þ is a ticked box in Wingdings
 * and stays þ in Arial.
 */
const inFont = (font: string, text: string) => r(t(text), `<w:rFonts w:ascii="${font}" w:hAnsi="${font}"/>`);
/**
 * No result stands between the two marks, so what is ticked or chosen can come only from the
 * properties of the field.
 */
const field = (content: string) =>
  `${r(`<w:fldChar w:fldCharType="begin"><w:ffData>${content}</w:ffData></w:fldChar>`)}${r('<w:fldChar w:fldCharType="end"/>')}`;
/** `pieces` are those of its code, and the runs behind it. */
const coded = (...pieces: readonly string[]) =>
  [
    r('<w:fldChar w:fldCharType="begin"/>'),
    ...pieces.map((piece) => (piece.startsWith('<') ? piece : r(`<w:instrText>${piece}</w:instrText>`))),
    r('<w:fldChar w:fldCharType="end"/>'),
  ].join('');
/** A raised piece of it. */
const raisedCode = (piece: string) =>
  r(`<w:instrText>${piece}</w:instrText>`, '<w:vertAlign w:val="superscript"/>');
/**
 * Ends the code of a field: the runs from here to the end mark are what it shows.
 */
const SEPARATE = '<w:fldChar w:fldCharType="separate"/>';
const hidden = (text: string) => r(t(text), '<w:vanish/>');
const movedFrom = (text: string) => `<w:moveFrom w:id="1">${r(t(text))}</w:moveFrom>`;
const row = (...cells: readonly string[]) =>
  `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('')}</w:tr>`;

const read = (body: string, styles = '') => readBlocks(readTags(body), readStyles(styles));
const texts = (body: string, styles?: string) => read(body, styles).map(({ text }) => text);

it.each<[what: string, paragraph: string, text: string]>([
  ['a hyphen that never ends a line', r(`${t('10')}<w:noBreakHyphen/>${t('20 人')}`), '10-20 人'],
  ['a carriage return', r(`${t('前')}<w:cr/>${t('后')}`), '前\n后'],
  [
    'boxes',
    ['FE', 'F0A8', 'F0FD', 'F06F'].map((place) => sign('Wingdings', place)).join('') +
      sign('Wingdings 2', 'F052') +
      sign('Wingdings 2', 'F0A3'),
    '☑☐☒□☑□',
  ],
  [
    'ticks, arrows and bullets',
    ['F0FC', 'F0FB', 'F0E0', 'F0DF', 'F0E1', 'F0E6', 'F0A7', 'F06C', 'F0D8']
      .map((place) => sign('Wingdings', place))
      .join(''),
    '✓✗→←↑↘▪●➢',
  ],
  ['Greek', ['F061', 'F057', 'F0A3'].map((place) => sign('Symbol', place)).join(''), 'αΩ≤'],
  [
    'signs of other fonts',
    sign('Arial', '00A7') + sign('MT Extra', 'F04B') + sign('Wingdings', 'F0FF') + sign('Wingdings', ''),
    '§\ufffd\ufffd\ufffd',
  ],
  [
    'signs that are written as letters',
    `${inFont('Wingdings', '\uf0feþ 是')}${inFont('Symbol', 'ab')}${inFont('Arial', 'þb')}`,
    '☑☑ 是αβþb',
  ],
  [
    'fields of a form',
    field('<w:checkBox><w:sizeAuto/><w:default w:val="0"/><w:checked/></w:checkBox>') +
      field('<w:checkBox><w:sizeAuto/><w:default w:val="1"/><w:checked w:val="0"/></w:checkBox>') +
      field(
        '<w:ddList><w:result w:val="1"/><w:listEntry w:val="月付"/><w:listEntry w:val="季付"/></w:ddList>',
      ),
    '☒☐季付',
  ],
  [
    'a sign that only the code of a field tells, in pieces, and once',
    coded('eq \\o\\ac(', '□,√)') + r(t('现金')) + coded('eq \\o\\ac(○,1)', r(SEPARATE + t('①'))),
    '☑现金①',
  ],
  [
    'a formula with a power, and a raised sign',
    r(t('动能')) +
      coded('eq \\f(1,2)mv', raisedCode('2')) +
      coded(raisedCode('eq \\o\\ac(○,'), raisedCode('1)')),
    '动能1/2 mv^2①',
  ],
  [
    'formulas beside words, numbers and each other',
    r(t('3')) + coded('eq \\f(1,x)') + coded('eq \\s(2)') + r(t('y，')) + coded('eq \\r(3)') + r(t('倍')),
    '3 1/x ^2y，√3倍',
  ],
  [
    'a field in the code of another one, with what it shows',
    coded('eq \\r(', coded('eq \\f(1,2)'), '+', coded('=3,5', r(SEPARATE + t('3,5'))), ')'),
    '√(1/2+3,5)',
  ],
  ['a fraction behind a number', r(t('等 2')) + coded('eq \\f(1,2)') + r(t(' 小时')), '等 2 1/2 小时'],
  [
    'moved and deleted text once',
    `${movedFrom('甲')}<w:del w:id="2">${r('<w:delText>乙</w:delText><w:noBreakHyphen/>')}</w:del><w:moveTo w:id="1">${r(t('甲'))}</w:moveTo>`,
    '甲',
  ],
  [
    'no hidden text',
    hidden('甲') +
      r(t('乙'), '<w:vanish w:val="0"/>') +
      r(t('丙'), '<w:rPrChange><w:rPr><w:vanish/></w:rPr></w:rPrChange>'),
    '乙丙',
  ],
])('reads %s', (_, paragraph, text) => {
  expect(texts(p(paragraph))).toEqual([text]);
});

// The first field is still open when the second begins, and both are when the paragraph ends. Each
// formula must still come before the words behind it, and the next paragraph must not be taken for
// code.
it('reads on behind a formula that has no end', () => {
  const endless = r('<w:fldChar w:fldCharType="begin"/><w:instrText>eq \\f(1,2)</w:instrText>');
  expect(texts(p(endless, r(t('小时或')), endless, r(t('天'))) + p(r(t('再来'))))).toEqual([
    '1/2小时或1/2天',
    '再来',
  ]);
});

// The reading comes first in the markup but goes behind its base in the text: 東 takes 1 to 2 and
// とう 2 to 4. The span over both stands before the one for the reading alone, since outer spans
// come first.
it('sets a reading above its text', () => {
  const ruby = `<w:ruby><w:rubyPr/><w:rt>${r(t('とう'))}</w:rt><w:rubyBase>${r(t('東'))}</w:rubyBase></w:ruby>`;
  expect(read(p(r(t('在')), r(ruby), r(t('住'))))).toMatchObject([
    {
      text: '在東とう住',
      look: {
        spans: [
          { start: 1, end: 4, kind: 'ruby' },
          { start: 2, end: 4, kind: 'rt' },
        ],
      },
    },
  ]);
});

it('hides what a style hides, or one that it is based on', () => {
  // Style b hides only through a. Style c is based on itself, so following its chain has to stop
  // somewhere, and its text must stay visible.
  const styles = `<w:style w:styleId="a"><w:rPr><w:vanish/></w:rPr></w:style>
    <w:style w:styleId="b"><w:basedOn w:val="a"/></w:style>
    <w:style w:styleId="c"><w:basedOn w:val="c"/></w:style>`;
  const styled = (id: string) => p(`<w:pPr><w:pStyle w:val="${id}"/></w:pPr>`, r(t(id)));
  // Here the style hides one run and not its paragraph, so y is left.
  const byCharacter = p(r(t('x'), '<w:rStyle w:val="b"/>'), r(t('y')));
  expect(texts(styled('a') + styled('b') + styled('c') + byCharacter, styles)).toEqual(['', '', 'c', 'y']);
});

it('tells which words are struck out', () => {
  const styles = `<w:style w:styleId="a"><w:rPr><w:strike/></w:rPr></w:style>
    <w:style w:styleId="b"><w:basedOn w:val="a"/></w:style>`;
  // 8000 is the only one not struck. 元 turns the single line off but has a double one, 月 gets its
  // line from a style two steps up, and the raised 2 has two spans over the same place, the line
  // outside the raising.
  const words = [
    r(t('3000'), '<w:strike/>'),
    r(t('8000'), '<w:strike w:val="0"/>'),
    r(t('元'), '<w:strike w:val="0"/><w:dstrike/>'),
    r(t('月'), '<w:rStyle w:val="b"/>'),
    r(t('2'), '<w:vertAlign w:val="superscript"/><w:strike/>'),
    `<m:oMath><m:r><w:rPr><w:strike/></w:rPr><m:t>x</m:t></m:r></m:oMath>`,
  ];
  const struck = (paragraph: string) =>
    read(paragraph, styles).map(({ text, look }) =>
      look?.spans?.map(({ kind, start, end }) => `${kind} ${text.slice(start, end)}`),
    );
  expect(struck(p(...words))).toEqual([['s 3000', 's 元', 's 月', 's 2', 'sup 2', 's x']]);
  // A run can take back what the style of its paragraph sets, so the line ends before 部.
  expect(
    struck(p('<w:pPr><w:pStyle w:val="b"/></w:pPr>', r(t('全')), r(t('部'), '<w:strike w:val="0"/>'))),
  ).toEqual([['s 全']]);
});

it('leaves every paragraph with words its number', () => {
  const box = sign('Wingdings', 'F0FE');
  // Seven of these paragraphs have words, seen or not, and seven blocks must come back. The three
  // with only a box get no block of their own: each joins a neighbour, within its row if it stands
  // in a table.
  const body = [
    p(r(t('一'))),
    p(hidden('甲')),
    p(movedFrom('乙')),
    p(r(t('二'))),
    p(box),
    `<w:tbl>${row(p(box), p(r(t('三'))))}${row(p(r(t('四'))), p(box))}</w:tbl>`,
    p(r(t('五'))),
  ];
  expect(texts(body.join(''))).toEqual(['一', '', '', '二\n☑', '☑ 三', '四 ☑', '五']);
  // With no neighbour to join, a box is a paragraph by itself.
  expect(texts(p(box))).toEqual(['☑']);
});

/** Of a table; a cell may have one in it. */
const LINES = '<w:tblPr><w:tblBorders><w:top w:val="single"/></w:tblBorders></w:tblPr>';

/**
 * Rows as the page shows them: "|" between two cells, "/" between lines, "—" for an empty cell, and the room of one: "_", or
 * "×" where the cell is taken.
 */
function shownRows(body: string, styles?: string): string {
  const lines = read(body, styles).map(({ text, look }) => {
    const { joins, spans = [], breaks = [], emptyCells = [] } = look ?? {};
    const gaps = spans.filter(({ kind }) => kind === 'gap').map(({ start }) => [start, '|'] as const);
    // A gap begins at its blank, while a break is placed behind the blank or line end that it
    // stands for, hence the 1 taken off.
    const blanks = new Map([...gaps, ...breaks.map(({ at }) => [at - 1, '/'] as const)]);
    const cellsAt = (place: number) =>
      emptyCells
        .filter(({ at }) => at === place)
        .map(({ hasDash, isTaken }) => (hasDash ? '—|' : isTaken ? '×|' : '_|'))
        .join('');
    // The added blank gives empty cells behind the last character a place to be drawn at; it is
    // cut off again below.
    const line = Array.from(`${text} `, (character, at) => cellsAt(at) + (blanks.get(at) ?? character));
    return `${joins === 'cell' ? '|' : joins ? '' : '/'}${line.join('').slice(0, -1)}`;
  });
  // Drops the mark before the first block, which has nothing to be parted from.
  return lines.join('').slice(1);
}

const word = (text: string) => p(r(t(text)));
const box = p(sign('Wingdings', 'F0FE'));
/**
 * It has no text, yet its cell isn't empty, so it is expected as "×" and not as a dash.
 */
const picture = p(r('<w:drawing/>'));
/**
 * Without a value, vMerge means that the cell goes on from the one above.
 */
const goesOn = '<w:tcPr><w:vMerge/></w:tcPr>';
const begins = '<w:tcPr><w:vMerge w:val="restart"/></w:tcPr>';

// A sign in a cell of its own is parted by "|", but one that shares a cell with words follows a
// plain blank, as in 不 ☑. Empty cells are drawn before the text that follows them, so the one at
// the end of the 运费 row leaves no mark. In the case of hidden words the leading "/" remains
// because hidden 甲 keeps an empty block before the row.
it.each<[what: string, rows: string, shown: string]>([
  ['signs', row(word('付款'), box, word('现金'), box, word('转账')), '付款|☑|现金|☑|转账'],
  ['signs that come first, and one beside words', row(box, word('同意'), word('不') + box), '☑|同意|不 ☑'],
  ['signs alone', row(box, box) + row(word('甲')) + row(p(), box), '☑|☑/甲/_|☑'],
  ['empty cells', row(word('运费'), p(), word('1'), p()) + row(p(), p(), word('2')), '运费|—|1/_|_|2'],
  ['an empty cell before a sign', row(word('运费'), p(), box, p(), word('1')), '运费|—|☑|—|1'],
  ['a cell that begins with an empty line', row(word('甲'), p() + word('乙')), '甲|乙'],
  ['cells that go on from above', row(begins + p(), word('甲')) + row(goesOn + p(), word('乙')), '_|甲/×|乙'],
  [
    'cells that go on from the one before',
    row(word('小计'), `<w:tcPr><w:hMerge w:val="continue"/></w:tcPr>${p()}`, word('900')),
    '小计|×|900',
  ],
  ['pictures', row(picture, word('甲'), picture, picture + word('乙')), '×|甲|×|乙'],
  ['hidden words', row(p(hidden('甲')), word('乙'), p(hidden('丙')), word('丁')), '/_|乙|—|丁'],
  [
    'a table in a cell',
    row(word('甲'), `<w:tbl>${LINES}${row(word('乙'), p(), word('丙'))}</w:tbl>`, p(), word('丁')),
    '甲/乙|—|丙/—|丁',
  ],
  [
    'a sign behind a table in a cell',
    row(word('甲'), `<w:tbl>${row(word('乙'), word('丙'))}</w:tbl>`, box, word('丁')),
    '甲/乙|丙/☑|丁',
  ],
])('keeps the cells of a row apart: %s', (_, rows, shown) => {
  expect(shownRows(`<w:tbl>${LINES}${rows}</w:tbl>`)).toBe(shown);
});

const wide = (columns: number, content: string) =>
  `<w:tcPr><w:gridSpan w:val="${columns}"/></w:tcPr>${content}`;
const header = row(word('姓名'), word('职务'), word('日期'));

// Below 姓名 an empty first cell gets a dash, as if a name were missing there. It gets only its
// room, "_", where the first row has an empty corner, a label with a colon, a title across both
// columns, a heading for row numbers or a sentence. Where 成绩 spans two columns, the second row
// still belongs to the heading: its first cell is "_", and the dash comes only in the third.
it.each<[what: string, rows: string, shown: string]>([
  [
    'names',
    header + row(p(), word('会计'), word('五月')) + row(p(), p(), word('六月')),
    '姓名|职务|日期/—|会计|五月/—|—|六月',
  ],
  [
    'nothing in its corner',
    row(p(), word('甲店'), word('乙店')) + row(p(), word('1'), word('2')),
    '_|甲店|乙店/_|1|2',
  ],
  [
    'labels, signs and numbers',
    row(word('甲方：'), box, word('1'), word('名称')) + row(p(), p(), p(), word('乙')),
    '甲方：|☑|1|名称/_|_|_|乙',
  ],
  ['names of which none is as wide', header + row(wide(2, p()), word('六月')), '姓名|职务|日期/_|六月'],
  [
    'names that the second row divides',
    row(word('姓名'), wide(2, word('成绩'))) +
      row(p(), word('语文'), word('数学')) +
      row(p(), word('90'), word('80')),
    '姓名|成绩/_|语文|数学/—|90|80',
  ],
  [
    'the numbers of its rows',
    row(word('序 号'), word('品名'), word('数量')) + row(p(), word('合计'), word('3')),
    '序 号|品名|数量/_|合计|3',
  ],
  ['a title', row(wide(2, word('名单'))) + row(p(), word('甲')), '名单/_|甲'],
  [
    'what somebody says',
    row(word('甲'), word('天亮了。')) + row(p(), word('（下）')),
    '甲|天亮了。/_|（下）',
  ],
  [
    'what a formula means',
    row(word('式中'), word('x——路程；')) + row(p(), word('t——时间。')),
    '式中|x——路程；/_|t——时间。',
  ],
])('shows a dash for an empty first cell below a name: the first row has %s', (_, rows, shown) => {
  // The table has lines in each case, so a missing dash can't be due to missing borders.
  expect(shownRows(`<w:tbl>${LINES}${rows}</w:tbl>`)).toBe(shown);
});

/**
 * Both `nil` and `none` mean no line. Naming only some sides leaves the others to the style.
 */
const borders = (line: string, sides = ['top', 'insideV']) =>
  `<w:tblBorders>${sides.map((side) => `<w:${side} w:val="${line}"/>`).join('')}</w:tblBorders>`;
const styled = (id: string, more = '') => `<w:tblPr><w:tblStyle w:val="${id}"/>${more}</w:tblPr>`;
const apart = row(word('甲'), p(), word('乙'));
/**
 * A single dotted border on one cell, to show that a line anywhere in the table is enough.
 */
const lined = row(`<w:tcPr><w:tcBorders><w:bottom w:val="dotted"/></w:tcBorders></w:tcPr>${word('丙')}`);
/**
 * Has no text, but Word draws a number in it, so its cell isn't empty to a reader.
 */
const numbered = p('<w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>');
/**
 * Number 0 takes away the counting that the style brings, so this one is empty again and gets a
 * dash.
 */
const uncounted = p('<w:pPr><w:pStyle w:val="list"/><w:numPr><w:numId w:val="0"/></w:numPr></w:pPr>');

// The row 甲, empty, 乙 is the probe throughout. Without lines it shows "_", and a row of three
// texts turns that into a dash only if it comes first. With the style's lines, taking away the top
// border alone keeps the dash, since the inner ones remain. In the tracked change the older
// properties say `nil` and must not count.
it.each<[what: string, table: string, shown: string]>([
  ['without lines', apart, '甲|_|乙'],
  [
    'without lines, whose first row has three texts',
    row(word('1'), word('2'), word('3')) + apart,
    '1|2|3/甲|—|乙',
  ],
  [
    'without lines, whose other rows have more',
    apart + row(word('1'), word('2'), word('3')),
    '甲|_|乙/1|2|3',
  ],
  ['with a line in another row', apart + lined, '甲|—|乙/丙'],
  ['whose style has lines', styled('grid') + apart, '甲|—|乙'],
  ['whose style has lines for its first row', styled('head') + apart, '甲|—|乙'],
  ['that takes the lines of its style away', styled('grid', borders('nil')) + apart, '甲|_|乙'],
  ['that takes some of them away', styled('grid', borders('none', ['top'])) + apart, '甲|—|乙'],
  [
    'of which one row has none',
    styled('grid') + apart.replace('<w:tr>', `<w:tr><w:tblPrEx>${borders('none')}</w:tblPrEx>`),
    '甲|—|乙',
  ],
  [
    'that has got its lines in a tracked change',
    `<w:tblPr>${borders('single')}<w:tblPrChange><w:tblPr>${borders('nil')}</w:tblPr></w:tblPrChange></w:tblPr>${apart}`,
    '甲|—|乙',
  ],
  [
    'with lines, where Word counts',
    LINES + row(word('甲'), numbered, p('<w:pPr><w:pStyle w:val="list"/></w:pPr>'), uncounted, word('乙')),
    '甲|_|_|—|乙',
  ],
])('shows a dash for an empty cell where a reader would miss something: a table %s', (_, table, shown) => {
  // `grid` has no borders itself and gets them from `lines`, which stands behind it. `head` has
  // none for the whole table but one below its first row.
  const styles = `<w:style w:styleId="grid"><w:basedOn w:val="lines"/></w:style>
    <w:style w:styleId="lines"><w:tblPr>${borders('single')}</w:tblPr></w:style>
    <w:style w:styleId="head"><w:tblPr>${borders('none')}</w:tblPr><w:tblStylePr w:type="firstRow"><w:tcPr>
    <w:tcBorders><w:bottom w:val="single"/></w:tcBorders></w:tcPr></w:tblStylePr></w:style>
    <w:style w:styleId="list"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>`;
  expect(shownRows(`<w:tbl>${table}</w:tbl>`, styles)).toBe(shown);
});
