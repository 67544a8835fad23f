/*
 * Small books are built in memory as maps from entry name to text, passed through parseEpub, and
 * judged by the book that comes out. `entries` writes the container, the package and the chapters,
 * and `nav` adds a contents list as an extra file. `rows` and `references` flatten a parsed book
 * into short strings, so that one expectation shows order, level and target together. Each test
 * builds its own map, so they share no state and can run in any order. The last one compares times
 * rather than texts.
 */
import { describe, expect, it } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { drawnTitle } from '../../core/book/title.ts';
import { parseEpub } from './epub.ts';

/** The texts of a book from its chapters, by file name in reading order; `files` are added or replace others. */
function entries(chapters: Record<string, string>, files: Record<string, string> = {}): Map<string, string> {
  // The order of the keys is the reading order: the third chapter gets the id c2 in the manifest
  // and the third place in the spine.
  const names = Object.keys(chapters);
  // Later tests rewrite the package by searching for these exact attribute strings and for ids
  // like c3, so a change of format here would leave their replacements without effect.
  const items = names.map(
    (name, at) => `<item id="c${at}" href="Text/${name}" media-type="application/xhtml+xml"/>`,
  );
  const refs = names.map((_, at) => `<itemref idref="c${at}"/>`);
  // `files` is spread last, so an entry of the same name wins, the container and the package
  // included. The manifest names nav.xhtml and toc.ncx even when a test supplies neither; the
  // reader of the contents then finds no source and gets an empty list.
  return new Map(
    Object.entries({
      'META-INF/container.xml':
        '<container><rootfiles><rootfile full-path="OEBPS/a.opf"/></rootfiles></container>',
      'OEBPS/a.opf': `<package><metadata><dc:title>书</dc:title><dc:title>二</dc:title></metadata>
        <manifest>${items.join('')}
          <item id="nav" href="nav.xhtml" properties="scripted nav"/><item id="ncx" href="toc.ncx"/></manifest>
        <spine toc="ncx">${refs.join('')}</spine></package>`,
      ...Object.fromEntries(names.map((name) => [`OEBPS/Text/${name}`, chapters[name]!])),
      ...files,
    }),
  );
}

/**
 * The landmarks list stands first and links to a chapter under another label, so a reader that
 * took the first nav would fail. The heading 目录 stands outside the list items and must not end up
 * in any label.
 */
const nav = (list: string) => ({
  'OEBPS/nav.xhtml': `<nav epub:type="landmarks"><ol><li><a href="Text/a.xhtml">封面</a></li></ol></nav>
    <nav epub:type="toc"><h1>目录</h1><ol>${list}</ol></nav>`,
});

/** Each row as it shows: its level, label and target. */
const rows = (book: ReturnType<typeof parseEpub>) =>
  book.toc?.map(
    ({ depth, label, chapter, paragraph }) => `${'-'.repeat(depth)} ${label} ${chapter}:${paragraph}`,
  );

const page = (text: string) => `<body><p>${text}</p></body>`;

describe('chapters', () => {
  it('are named by the contents, their headings, the cover or their place, and repeat no title', () => {
    // Seven documents give six chapters, as the empty one yields none. Only three have an entry in
    // the contents; the others show where a title comes from without one.
    const book = parseEpub(
      entries(
        {
          'Cover.xhtml': '<body><img src="../a.png"/></body>',
          'a.xhtml': '<body><h1>第一章</h1><h2>春・雨</h2><p>甲</p></body>',
          'b.xhtml': '<body><h2>乙</h2><p>丙</p></body>',
          'c.xhtml': page('丁'),
          'd.xhtml': '<body><h1>完</h1></body>',
          'e.xhtml':
            '<body><h1>卷一</h1><h1>戊</h1><p>己<a href="#n"></a></p><aside id="n" class="note">注</aside></body>',
          'empty.xhtml': '<body></body>',
        },
        nav(
          '<li><a href="Text/a.xhtml">第一章：春雨</a></li><li><a href="Text/d.xhtml">完</a></li>' +
            '<li><a href="Text/e.xhtml">戊</a></li>',
        ),
      ),
    );
    expect(book.title).toBe('书');
    // Headings that together say the title are dropped: 第一章 and 春・雨 make 第一章：春雨. In the last
    // chapter 卷一 is not part of the title 戊 and stays. Its empty link gets the sign [1], and the
    // note moves to the end under a heading of its own.
    expect(book.chapters.map(({ title, paragraphs }) => [title, ...paragraphs])).toEqual([
      ['正文', ''],
      ['第一章：春雨', '甲'],
      ['乙', '丙'],
      ['乙', '丁'],
      ['完'],
      ['戊', '卷一', '己[1]', '注释', '[1] 注'],
    ]);
    // The two that continue are the picture page before the first titled chapter and 丁, which has
    // neither heading nor entry and so repeats the title 乙.
    expect(book.chapters.map(({ continues = false }) => continues)).toEqual([
      ...[true, false, false, true, false, false],
    ]);
    expect(book.chapters[0]).toMatchObject({ kinds: ['fig'], assets: ['OEBPS/a.png'] });
    expect(book.chapters[5]!.kinds).toEqual(['h2', 'p', 'h3', 'note']);
  });

  it('are found under names with quotes, entities, spaces and folders above', () => {
    // The second href has to be decoded, stripped of its query and fragment, unescaped and taken
    // one folder up to give the entry name `Q&A "1".xhtml`. The item in the comment reuses the id
    // b and must not replace it. With no title in the package, the second argument is used.
    const book = parseEpub(
      new Map([
        ['META-INF/container.xml', `<rootfile full-path='R&amp;D/a.opf'/>`],
        [
          'R&D/a.opf',
          `<opf:package><opf:manifest><opf:item id="a" href="Don't_Go.xhtml"/><opf:item id='b' href='../Q&#38;A%20"1".xhtml?x#y'/>
           <opf:item id="c" href="c.xhtml"/><!-- <opf:item id="b" href="old.xhtml"/> --></opf:manifest>
           <opf:spine><opf:itemref idref="a"/><opf:itemref idref="b"/><opf:itemref linear="NO" idref="c"/></opf:spine></opf:package>`,
        ],
        ["R&D/Don't_Go.xhtml", page('a')],
        ['Q&A "1".xhtml', page('b')],
        ['R&D/c.xhtml', page('c')],
      ]),
      '档案',
    );
    // toMatchObject compares the length of arrays too, so this also proves that the document with
    // linear="NO" is left out.
    expect(book).toMatchObject({ title: '档案', chapters: [{ paragraphs: ['a'] }, { paragraphs: ['b'] }] });
    expect(book.toc).toBeUndefined();
  });
});

it('names chapters without contents by their headings, the cover or their place', () => {
  // The second document has no heading, so it is named by its place, counted from 1 with the cover
  // included.
  const files = {
    'Cover.xhtml': page('甲'),
    'a.xhtml': page('乙<aside class="footnote">注</aside>'),
    'b.xhtml': '<body><h1>丙</h1><p>丁</p></body>',
  };
  expect(parseEpub(entries(files)).chapters.map(({ title }) => title)).toEqual(['封面', '第 2 节', '丙']);
});

// The number is the index of the paragraph expected to carry the title, or undefined for none.
// Numbers match across scripts, as 12 with 十二 or IV with 4, but a different number or unit does
// not match, nor does a bare number, a longer text, or a title that other text precedes.
it.each<[label: string, body: string, title: number | undefined]>([
  ['故人来信', '<p>故人・来信</p><p>甲</p>', 0],
  ['故人来信', '<p><img src="a.png"/></p><p>第二章 故人来信</p>', 1],
  ['2. The Ball', '<p>The Ball</p>', 0],
  ['The Ball', '<h1>2 The Ball</h1><p>甲</p>', 0],
  ['河灯', '<p>3.2. 河灯</p>', 0],
  ['2. Leadership', '<h2>Chapter 2. Leadership</h2>', 0],
  ['第12章 河灯', '<p>第十二章　河灯</p>', 0],
  ['Part IV: Home', '<p>4 Home</p>', 0],
  ['第12章', '<p>第十二章</p>', 0],
  ['2. Leadership', '<p>Chapter 3. Leadership</p>', undefined],
  ['第二章 河灯', '<p>第二卷 河灯</p>', undefined],
  ['第一章', '<p>1.</p><p>甲</p>', undefined],
  ['天', '<p>一天</p>', undefined],
  ['故人来信', '<p>甲</p><p>故人来信</p>', undefined],
])('draws the title %j where %s says it', (label, body, title) => {
  const list = `<li><a href="Text/a.xhtml">${label}</a></li>`;
  const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` }, nav(list))).chapters;
  // A chapter without looks and one where none is a title both come out as -1, which the next line
  // turns into undefined.
  const at = chapter!.looks?.findIndex((look) => look?.isTitle) ?? -1;
  expect(at < 0 ? undefined : at).toBe(title);
});

it.each<[label: string, body: string, head: string[]]>([
  ['第一章 河灯', '<h1>第一章</h1><p>河灯</p>', ['第一章', '河灯']],
  ['第一章 河灯', '<h1>第一章 河灯</h1><p>河灯</p>', ['第一章', '河灯']],
  ['第三章 山路', '<p>第三章</p><p>山路</p>', ['第三章', '山路']],
  ['归途', '<h1>卷二</h1><h2>第四章</h2><h3>归途</h3><p>甲</p>', ['卷二', '第四章', '归途']],
  ['归途', '<h1>归途</h1><h2>一</h2><p>归途</p>', ['归途']],
])('keeps the number above the title %j in %s', (label, body, head) => {
  const list = `<li><a href="Text/a.xhtml">${label}</a></li>`;
  const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` }, nav(list))).chapters;
  const { paragraphs, looks = [] } = chapter!;
  const above = paragraphs.filter((_, at) => looks[at]?.isAboveTitle);
  const title = paragraphs.filter((_, at) => looks[at]?.isTitle);
  // The title may come from drawnTitle or from a marked paragraph; empty texts are dropped, and
  // the comparison fails if it shows twice. In the last row 一 stands below the title, so it is not
  // counted as above it.
  expect([...above, drawnTitle(chapter!), ...title].filter((text) => text)).toEqual(head);
});

it('keeps no words of a picture that say nothing, or that its caption says', () => {
  // The words are dropped when they repeat the file name, in any case and with or without its
  // ending, when the caption below has them, or when several pictures share them, as 饰 does three
  // times. 渡口 appears once and stays.
  const figure = (alt: string, rest = '') => `<p><img src="i/house.png" alt="${alt}"/></p>${rest}`;
  const body = `${figure('house.PNG')}${figure('house')}${figure('一所房子', '<p>图 1. 一所房子</p>')}
    ${figure('饰').repeat(3)}${figure('渡口')}`;
  const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` })).chapters;
  expect(chapter!.paragraphs.filter((text) => text)).toEqual(['图 1. 一所房子', '渡口']);
});

it.each(['圖 1-2 渡口的船', '図１ 渡口的船', `图3 渡口的船，${'摄于冬天。'.repeat(20)}`])(
  'hides the words of a picture that the caption %s says',
  (caption) => {
    const body = `<p><img src="a.png" alt="渡口的船"/></p><p>${caption}</p>`;
    const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` })).chapters;
    const { paragraphs, looks = [] } = chapter!;
    expect(paragraphs).toEqual(['渡口的船', caption]);
    // The words stay in the text and a span over all four characters hides them. There is no
    // isHidden, the mark of a paragraph hidden as a whole.
    expect(looks[0]).toEqual({ spans: [{ start: 0, end: 4, kind: 'hidden' }] });
  },
);

it('takes what a book calls a caption for one, and only hides what that says of its picture', () => {
  // Six characters twenty times make 120, so the test covers long descriptions as well as short
  // ones.
  const words = '渡口的老船，'.repeat(20);
  const figure = (caption: string) => `<figure><img src="a.png" alt="${words}"/>${caption}</figure>`;
  const body = `${figure(`<figcaption>摄于冬天：${words}</figcaption>`)}<p>甲</p>${figure('<figcaption><p>乙</p></figcaption>')}`;
  const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` })).chapters;
  const { paragraphs, kinds, looks } = chapter!;
  expect(kinds).toEqual(['fig', 'cap', 'p', 'fig', 'cap']);
  expect([paragraphs[0], paragraphs[3]]).toEqual([words, words]);
  // The first caption contains the words of its picture, so a span hides them. The second says
  // only 乙, so its picture has no look and its words remain visible.
  expect(looks).toEqual([
    { spans: [{ start: 0, end: words.length, kind: 'hidden' }] },
    null,
    null,
    null,
    null,
  ]);
});

describe('the contents', () => {
  const chapters = {
    'a.xhtml': '<body><p>甲</p><h2 id="S1">一</h2><p>乙</p></body>',
    'b.xhtml': page('丙'),
    'c.xhtml': page('丁'),
  };

  it('lead to headings, parts to their first chapter, and have every chapter', () => {
    // The label 上卷 is gathered across the inner tag, while text of nested lists goes to their own
    // items. The link to #s1 still finds the id S1, and an unknown id falls back to the start of
    // its document. An entry for an absent document, or one with no link and nothing below it, is
    // dropped.
    const list = `<li><span>上<b>卷</b></span><ol><li><span>第一编</span><ol>
      <li><a href="Text/a.xhtml">甲 &amp; 乙</a><ol><li><a href="Text/a.xhtml#s1">一</a></li></ol></li></ol></li></ol></li>
      <li><a href="Text/gone.xhtml">无</a></li><li><span>空</span></li><li><a href="Text/c.xhtml#none">丁</a></li>`;
    expect(rows(parseEpub(entries(chapters, nav(list))))).toEqual([
      '- 上卷 0:0',
      '-- 第一编 0:0',
      '--- 甲 & 乙 0:0',
      '---- 一 0:1',
      '- 丁 2:0',
    ]);
  });

  it('keep an order of their own', () => {
    // With a heading, b becomes a chapter of its own that the list does not name, so it gets an
    // added row after 甲, the chapter before it.
    const headed = { ...chapters, 'b.xhtml': '<body><h1>丙</h1><p>戊</p></body>' };
    const list = '<li><a href="Text/c.xhtml">丁</a></li><li><a href="Text/a.xhtml">甲</a>';
    expect(rows(parseEpub(entries(headed, nav(list))))).toEqual(['- 丁 2:0', '- 甲 0:0', '- 丙 1:0']);
  });

  it('come from the older file where the newer has none', () => {
    // The text in docTitle lies outside navMap and labels nothing. The navPoint for 丁 is never
    // closed, so it is left out while the three closed ones remain.
    const ncx = `<ncx><docTitle><text>书</text></docTitle><navMap>
      <navPoint><navLabel><text>甲</text></navLabel><content src="Text/a.xhtml"/>
        <navPoint><navLabel><text>一</text></navLabel><content src="Text/a.xhtml#S1"/></navPoint></navPoint>
      <navPoint><navLabel><text>丙</text></navLabel><content src="Text/b.xhtml"/></navPoint>
      <navPoint><navLabel><text>丁</text></navLabel><content src="Text/c.xhtml"/></navMap></ncx>`;
    // The newer file is there but its toc list is empty, and that is what makes the reader turn to
    // the NCX.
    const book = parseEpub(entries(chapters, { ...nav(''), 'OEBPS/toc.ncx': ncx }));
    expect(rows(book)).toEqual(['- 甲 0:0', '-- 一 0:1', '- 丙 1:0']);
  });
});

/** Each reference of a book with the paragraphs that it leads to. */
const references = ({ chapters }: ReturnType<typeof parseEpub>) =>
  chapters.flatMap(({ paragraphs, looks = [] }) =>
    looks.flatMap((look, at) =>
      (look?.references ?? []).map(({ start, end, note }) => {
        const { chapter, from, to } = note;
        // The outer brackets belong to this format, so `[[2]]` means that the reference covers the
        // brackets in the text as well. An empty pair stands for a reference of no length, such as
        // one in place of a picture. `to` is exclusive.
        return `${paragraphs[at]!.slice(0, start)}[${paragraphs[at]!.slice(start, end)}] ${chapter}: ${chapters[chapter]!.paragraphs.slice(from, to).join('|')}`;
      }),
    ),
  );

describe('references', () => {
  it.each<[what: string, body: string, expected: string[]]>([
    [
      'to list items that lead back, of signs that are the same each time',
      `<p>甲<a id="r1" href="#n1">*</a>乙<a id="r2" href="#n2"><img src="n.png"/></a>丙</p>
      <ol><li id="n1"><a href="#r1">*</a> 一</li><li id="n2"><p><a href="#r2">↑</a>二</p><p>三</p></li></ol>`,
      ['甲[*] 0: * 一', '甲*乙[] 0: ↑二|三'],
    ],
    [
      'to terms with a number, and to what an id stands in',
      `<p>甲<a id="r1" href="#n1">1</a> [<a id="r2" href="#n2">2</a>]</p><dl><dt id="n1"><a href="#r1">1</a></dt><dd>一</dd></dl>
      <p>[<a id="n2" href="#r2">2</a>] 二</p><p>三</p>`,
      ['甲[1] 0: 一', '甲1 [[2]] 0: [2] 二'],
    ],
    [
      'to marked notes, past a warning with the same number',
      `<p>甲<a href="#n1">[1]</a></p><p>[1] 小心</p><table><tr><td><a id="r" href="#n1">a</a></td></tr></table>
      <section class="footnotes"><p id="n1"><a href="#r">[1]</a> 一</p></section>`,
      ['甲[[1]] 0: [1] 一', '[a] 0: [1] 一'],
    ],
    [
      'and no other links: in headings, contents, text, or to what never leads back',
      `<h2 id="h">甲<a href="#n1">1</a><a epub:type="noteref" href="#n1">2</a></h2><nav><p>乙<a href="#n1">1</a></p></nav><p id="p">丙<a href="#n1">见注</a> 第<a href="#h">1</a>章</p>
      <p>丁<a href="#p">2</a></p><p id="n1" class="footnote">一<a href="#h">1</a></p>`,
      [],
    ],
  ])('lead %s', (_, body, expected) => {
    expect(references(parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` })))).toEqual(expected);
  });

  it('lead over chapters, also beside the reading order, which stays as it is', () => {
    const files = entries(
      {
        'a.xhtml':
          '<body><h1>甲</h1><p>一<a id="r" href="n.xhtml#n1">1</a>二<a href="m.xhtml#m1"><img src="i.png"/></a>三<a id="q" href="n.xhtml#n2"><img src="i.png"/></a></p></body>',
        'n.xhtml':
          '<body><p id="n1"><a href="a.xhtml#r">1</a> 注一</p><p id="n2"><a href="a.xhtml#q">↑</a>注三</p></body>',
        'cover.xhtml': page('封'),
        'unseen.xhtml': page('无人'),
        'list.xhtml': page('甲乙'),
        'more.xhtml': '<body><h1>附录</h1><p>图</p></body>',
        'm.xhtml': '<body><aside epub:type="footnote" id="m1">注二</aside></body>',
        'b.xhtml': '<body><h1>乙</h1><p>四</p></body>',
      },
      nav(['a', 'more', 'b'].map((name) => `<li><a href="Text/${name}.xhtml">${name}</a></li>`).join('')),
    );
    const opf = files.get('OEBPS/a.opf')!;
    // This puts n, cover, unseen, list and more beside the reading order; a, m and b stay in it.
    const beside = opf.replace(/idref="c[1-5]"/g, '$& linear="no"');
    const book = parseEpub(new Map([...files, ['OEBPS/a.opf', beside]]));
    // The chapters in reading order come first. Of the others, n is added because a links to its
    // notes and more because the contents list it; the rest do not appear. The document m holds
    // nothing but a note, so that note comes last, under a heading of its own.
    expect(book.chapters.map(({ title, paragraphs }) => [title, ...paragraphs])).toEqual([
      ['a', '甲', '一1二', '', '三', ''],
      ['b', '乙', '四'],
      ['注释', '1 注一', '↑注三'],
      ['more', '附录', '图'],
      ['注释', '[1] 注二'],
    ]);
    expect(references(book)).toEqual(['一[1] 2: 1 注一', '[] 4: [1] 注二', '[] 2: ↑注三']);
    // The listed entries keep the order of the contents, even where it jumps from chapter 3 back
    // to 1. The two note chapters, which have no entry, follow them.
    expect(rows(book)).toEqual(['- a 0:0', '- more 3:0', '- b 1:0', '- 注释 2:0', '- 注释 4:0']);
  });
});

it('hides what the book hides, but no note, and keeps its place', () => {
  const numbers =
    '<nav hidden=""><ol><li><a href="#p1">1</a></li><li>2<img src="a.png" width="9"/></li></ol></nav>';
  const body = `<p>甲<i hidden="">乙<br/></i>丙<a id="r" href="#n">1</a></p>${numbers}<p class="a hidden b">丁</p>
    <section HIDDEN><hr/><img src="a.png" alt="戊"/><p id="n"><a href="#r">1</a> 己</p></section><div hidden="">庚`;
  const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` })).chapters;
  const { paragraphs, looks = [] } = chapter!;
  expect(paragraphs).toEqual(['甲乙 丙1', '1', '2', '丁', '戊', '1 己', '庚']);
  // The span covers 乙 at index 1 and ends before the space that the line break left, so that space
  // still parts the visible words.
  expect(looks[0]!.spans).toEqual([{ start: 1, end: 2, kind: 'hidden' }]);
  const hidden = (length: number) => ({ isHidden: true, spans: [{ start: 0, end: length, kind: 'hidden' }] });
  // 丁 has hidden only as a class name, which hides nothing. The note gets an empty look because it
  // is shown although its section is hidden. 庚 stands in a hidden element that is never closed,
  // and stays visible too.
  expect(looks.slice(1)).toEqual([hidden(1), hidden(1), null, hidden(1), {}, null]);
});

it('tells which paragraphs stand in a table', () => {
  // The empty cell gives no paragraph, so there are five values, three of them true.
  const body =
    '<p>甲</p><table><tr><td>乙</td><td/></tr><tr><td><p>丙</p><p>丁</p></td></tr></table><p>戊</p>';
  const [chapter] = parseEpub(entries({ 'a.xhtml': `<body>${body}</body>` })).chapters;
  expect(chapter!.areInTables).toEqual([false, true, true, true, false]);
});

it('shows the pages of a book of pictures, each as a chapter', () => {
  const files = entries({
    '1.jpg': '',
    '2.svg': '',
    '3.pdf': '',
    '3.xhtml': '<body><img src="3.png"/></body>',
  });
  // The first two spine items become pictures themselves. The third is a PDF whose fallback is the
  // XHTML page, and removing that page's own itemref leaves the fallback as the only way to reach
  // it.
  const opf = files
    .get('OEBPS/a.opf')!
    .replace('1.jpg" media-type="application/xhtml+xml', '1.jpg" media-type="image/jpeg')
    .replace('2.svg" media-type="application/xhtml+xml', '2.svg" media-type="image/svg+xml')
    .replace('3.pdf" media-type="application/xhtml+xml', '3.pdf" fallback="c3" media-type="application/pdf')
    .replace('<itemref idref="c3"/>', '');
  const { chapters } = parseEpub(new Map([...files, ['OEBPS/a.opf', opf]]));
  expect(chapters.map(({ kinds, assets }) => [...kinds!, ...assets!])).toEqual([
    ['fig', 'OEBPS/Text/1.jpg'],
    ['fig', 'OEBPS/Text/2.svg'],
    ['fig', 'OEBPS/Text/3.png'],
  ]);
});

// Each row spoils one stage on the way to the text: the container, its pointer, the package, the
// spine, the chapter, and last the words themselves. In the encrypted book the URI has an escaped
// space and must still be matched to the entry name.
it.each<[message: string, files: Record<string, string>]>([
  ['不是有效的 EPUB：缺少 META-INF/container.xml', {}],
  ['不是有效的 EPUB：container.xml 未指向 OPF', { 'META-INF/container.xml': '<rootfile/>' }],
  ['EPUB 损坏：找不到 a%20b.opf', { 'META-INF/container.xml': '<rootfile full-path="a%20b.opf"/>' }],
  ['EPUB 无有效阅读顺序（spine 为空）', Object.fromEntries(entries({}))],
  [
    '有版权保护',
    Object.fromEntries(
      entries(
        { 'a b.xhtml': '\u0001\ufffd' },
        {
          'META-INF/encryption.xml':
            '<enc:CipherReference URI="a.otf"/><enc:CipherReference URI="OEBPS/Text/a%20b.xhtml"/>',
        },
      ),
    ),
  ],
  [
    'EPUB 中未提取到正文',
    Object.fromEntries(entries({ 'a.xhtml': '<body><aside class="footnote">a</aside></body>' })),
  ],
])('fails with "%s"', (message, files) => {
  // With a string, toThrow asks only that the message contains it, so a row may give just a part.
  expect(() => parseEpub(new Map(Object.entries(files)))).toThrow(message);
});

it('takes no longer for a book whose tags are never closed, or that repeats itself', () => {
  const timeOf = (body: string, list = '', spine = '') => {
    const files = entries({ 'a.xhtml': `<body><p>a</p>${body}</body>` }, nav(list));
    const book = files.get('OEBPS/a.opf')!.replace('</spine>', `${spine}</spine>`);
    return processorMs(() => parseEpub(new Map([...files, ['OEBPS/a.opf', book]])));
  };
  // An orderly book of the same size sets the scale, so the limit follows the speed of the
  // machine.
  const honest = timeOf('<p>a</p>'.repeat(20_000));
  const size = 'style="font-size:9px"';
  // Each body invites repeated work. In the third, the first end tag closes 10,000 open i elements
  // and one b, and each later one must close just one. In the sixth, one document of some 2000
  // paragraphs is named 2000 times more in the spine, which would make about four million
  // paragraphs if each were read.
  for (const time of [
    timeOf('<p>a</li>'.repeat(20_000)),
    timeOf('<a href="x"><img src="a.png"/>'.repeat(20_000)),
    timeOf(`<b ${size}>`.repeat(10_000) + `<i ${size}>`.repeat(10_000) + '</b>'.repeat(10_000)),
    timeOf('', `${'<li>x</li>'.repeat(20_000)}<li><a href="Text/a.xhtml">a</a></li>`),
    timeOf('', '<li>x'.repeat(20_000)),
    timeOf('<p>a</p>'.repeat(2000), '', '<itemref idref="c0"/>'.repeat(2000)),
    timeOf(`<a epub:type="noteref" href="#n">1</a><aside id="n">${'\u3000'.repeat(40_000)}a</aside>`),
  ]) {
    // If the orderly book takes 20 ms, the limit is 290 ms; the added 50 keeps very short times
    // from failing by chance. Work that grows with the square of 20,000 elements would mean 400
    // million steps.
    expect(time).toBeLessThan(12 * honest + 50);
  }
});
