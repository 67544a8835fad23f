/**
 * Books as the common ways of making EPUB files write them, each with the habits that readers stumble over: a novel
 * converted from a text, one from a publisher, one written in a word processor, one in a markup language, an old one
 * converted from another format, and the manual of a program with boxes, steps and a chapter that goes over two documents.
 */

const CHINESE = [
  '我冒了严寒，回到相隔二千余里，别了二十余年的故乡去。',
  '时候既然是深冬；渐近故乡时，天气又阴晦了，冷风吹进船舱中，呜呜的响，从篷隙向外一望，苍黄的天底下，远近横着几个萧索的荒村，没有一些活气。',
  '我的心禁不住悲凉起来了。',
  '“你放心罢，”他说，“这路我走过三回——不会错的……”',
  '希望是本无所谓有，无所谓无的。这正如地上的路；其实地上本没有路，走的人多了，也便成了路。',
];
/**
 * The third sentence holds a bare "&" and "<", so it must go through `escaped` before it enters
 * markup. The others can be put in as they are.
 */
const ENGLISH = [
  'It is a truth universally acknowledged, that a single man in possession of a good fortune, must be in want of a wife.',
  '“My dear Mr. Bennet,” said his lady to him one day, “have you heard that Netherfield Park is let at last?”',
  'However little known the feelings or views of such a man may be on his first entering a neighbourhood, this truth is so well fixed in the minds of the surrounding families — 1 & 2 < 3 — that he is considered as the rightful property of some one or other of their daughters.',
  'Mr. Bennet replied that he had not.',
];

/**
 * The ampersand has to come first; the other way round "<" would become "&lt;" and then
 * "&amp;lt;". Quotes are left alone, so the result fits between tags but not any attribute.
 */
function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
}

/** `count` sentences, from another one on for each chapter. */
function prose(sentences: readonly string[], chapter: number, count: number): string[] {
  // Steps of three go through the whole list before repeating: chapter 0 takes 0, 3, 1, 4, 2 of
  // the five Chinese sentences and 0, 3, 2, 1 of the four English ones. A list whose length is a
  // multiple of three would lose most of its sentences.
  return Array.from({ length: count }, (_, at) => escaped(sentences[(at * 3 + chapter) % sentences.length]!));
}

/**
 * The samples all keep this default head, so each document bears the same title, and the name of a
 * chapter has to come from elsewhere.
 */
function xhtml(body: string, head = '<title>未知</title>'): string {
  // The style holds a bare ">", which XML allows in text. Taking out just the tags would leave the
  // rule standing among the words.
  return `<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.1//EN" "http://www.w3.org/TR/xhtml11/DTD/xhtml11.dtd">
<html xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops" xml:lang="zh">
<head>${head}<style type="text/css">p > i { color: red }</style></head>
${body}
</html>`;
}

/** `names` are the documents in reading order, as their references are written. */
function container(path: string, names: readonly string[], extra = '', spine = ''): Record<string, string> {
  // The names go into the attribute unchanged, so the caller must already have escaped and
  // percent-encoded them. They are relative to the folder of `path`.
  const items = names.map(
    (name, at) => `<item id="x${at}" href="${name}" media-type="application/xhtml+xml"/>`,
  );
  // The ids repeat the numbering of the manifest. What comes in by `extra` gets no reference here,
  // so contents documents stay out of the reading order.
  const refs = names.map((_, at) => `<itemref idref="x${at}"/>`);
  return {
    'META-INF/container.xml': `<?xml version="1.0"?>
<container version="1.0" xmlns="urn:oasis:names:tc:opendocument:xmlns:container"><rootfiles>
<rootfile full-path="${path}" media-type="application/oebps-package+xml"/></rootfiles></container>`,
    [path]: `<?xml version="1.0"?><package xmlns="http://www.idpf.org/2007/opf" version="3.0">
<metadata xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title id="t">样书</dc:title></metadata>
<manifest>${items.join('\n')}${extra}</manifest><spine ${spine}>${refs.join('\n')}</spine></package>`,
  };
}

/**
 * Thirteen documents but twelve rows: the cover is read first and has no entry in the contents.
 */
function chineseNovel(): Record<string, string> {
  const chapters = Array.from({ length: 12 }, (_, at) => ({
    name: `Text/Chapter${String(at + 1).padStart(3, '0')}.html`,
    title: `第${'一二三四五六七八九十'[at] ?? `十${'一二'[at - 10]}`}章　故乡之${at + 1}`,
    paragraphs: prose(CHINESE, at, 40),
  }));
  const points = chapters.map(
    ({ name, title }, at) => `<navPoint id="n${at}" playOrder="${at + 1}">
  <navLabel><text>${title}</text></navLabel><content src="${name}"/></navPoint>`,
  );
  // The indent of a paragraph is typed as two wide spaces in its text, and each chapter ends with
  // a rule and an empty block. The picture of the cover sits inside an SVG instead of an `img`.
  return {
    ...container(
      'OEBPS/content.opf',
      ['Text/cover.html', ...chapters.map(({ name }) => name)],
      '<item id="ncx" href="toc.ncx" media-type="application/x-dtbncx+xml"/>',
      'toc="ncx"',
    ),
    'OEBPS/toc.ncx': `<ncx><docTitle><text>故乡</text></docTitle><navMap>${points.join('\n')}</navMap></ncx>`,
    'OEBPS/Text/cover.html':
      xhtml(`<body><div style="text-align: center"><svg xmlns="http://www.w3.org/2000/svg"
  xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 600 800"><image width="600" height="800" xlink:href="../Images/cover.jpg"/></svg></div></body>`),
    ...Object.fromEntries(
      chapters.map(({ name, title, paragraphs }) => [
        `OEBPS/${name}`,
        xhtml(`<body class="chapter">
<h2 class="title"><a id="top"></a>${title}</h2>
${paragraphs.map((text) => `<p class="text">　　${text}</p>`).join('\n')}
<hr/><div><br/></div>
</body>`),
      ]),
    ),
  };
}

function publishedBook(): Record<string, string> {
  // These are spelled as references: a plain apostrophe, an encoded space and an escaped
  // ampersand. The entries below have the decoded names, such as "ch 02.xhtml" and "Q&A.xhtml", so
  // both decodings are needed to find them.
  const names = ["Don't_Go.xhtml", 'ch%2002.xhtml', 'Q&amp;A.xhtml'];
  const chapter = (at: number, title: string) => {
    // The first character gets a span of its own and must join the rest without a space: "I" and
    // "t is a truth". In the second chapter it is the opening quotation mark.
    const [first, ...rest] = prose(ENGLISH, at, 30);
    // The page breaks are spans closed in their own tag. That is right in XHTML, while an HTML
    // parser ignores the slash and takes the following text into the span.
    return xhtml(`<body epub:type="bodymatter"><section epub:type="chapter" id="c${at}">
<header><h1><span class="number">${at + 1}</span> <span class="small-caps">${title}</span></h1></header>
<p class="first"><span class="drop">${first!.slice(0, 1)}</span>${first!.slice(1)}<a epub:type="noteref" href="#fn${at}">1</a></p>
${rest.map((text, line) => `<p><span epub:type="pagebreak" id="p${at}-${line}" title="${line}"/>${text.replace('that', '<em>that</em>')}</p>`).join('\n')}
<section id="s${at}"><h2>Of ${title}</h2>
<blockquote><p>A line of verse,<br/>and one more.</p></blockquote>
<figure><img src="../images/a.png" alt="A house"/><figcaption>Figure 1. A house</figcaption></figure>
<p>${escaped(ENGLISH[0]!)}</p></section>
<aside epub:type="footnote" id="fn${at}"><p>A note of the editor.</p></aside></section></body>`);
  };
  const titles = ['Do Not Go', 'The Ball', 'Questions'];
  // A row for the chapter and one nested in it make six for three documents. The inner link is in
  // single quotes, so its apostrophe has to be written as a character reference or it would end
  // the attribute.
  const rows = names.map(
    (name, at) =>
      `<li><a href="text/${name}">${titles[at]}</a><ol><li><a href='text/${name.replace("'", '&#39;')}#s${at}'>Of ${titles[at]}</a></li></ol></li>`,
  );
  // The navigation document also holds a list of pages, which must not add to the six rows.
  return {
    ...container(
      'EPUB/package.opf',
      names.map((name) => `text/${name}`),
      '<item id="nav" href="nav.xhtml" media-type="application/xhtml+xml" properties="nav"/>',
    ),
    'EPUB/nav.xhtml':
      xhtml(`<body><nav epub:type="toc" id="toc"><h2>Contents</h2><ol>${rows.join('')}</ol></nav>
<nav epub:type="page-list" hidden=""><ol><li><a href="text/Q&amp;A.xhtml#p2-1">1</a></li></ol></nav></body>`),
    "EPUB/text/Don't_Go.xhtml": chapter(0, titles[0]!),
    'EPUB/text/ch 02.xhtml': chapter(1, titles[1]!),
    'EPUB/text/Q&A.xhtml': chapter(2, titles[2]!),
  };
}

function exportedReport(): Record<string, string> {
  // Wraps each bit of text in a styled span, so formatting says nothing about structure and a
  // sentence may be spread over several spans.
  const run = (text: string, style = '') =>
    `<span lang="zh-CN" style="font-family:宋体;${style}">${text}</span>`;
  // No heading elements here: titles are centred or bold paragraphs. Sentences are cut after nine
  // characters, which can't split an entity because the Chinese ones contain none.
  const section = (at: number) => `
<p class="Normal" style="text-align:center">${run(`${at}　概况`, 'font-size:18.0pt;font-weight:bold')}</p>
<p class="Normal"><a name="_Toc${at}" id="_Toc${at}"></a><b>${run(`${at}.1 范围`)}</b><o:p></o:p></p>
${prose(CHINESE, at, 12)
  .map(
    (text) =>
      `<p class="Normal">${run(text.slice(0, 9))}${run(text.slice(9), 'color:black')}<o:p>&nbsp;</o:p></p>`,
  )
  .join('\n')}
<ul type="disc"><li class="Normal">${run('甲项')}</li><li class="Normal">${run('乙项')}<ol><li>${run('其一')}</li></ol></li></ul>
<table border="1"><tr><td><p>${run('年份')}</p></td><td>${run('数量')}</td></tr><tr><td>1921</td><td>3&nbsp;&lt;&nbsp;4</td></tr></table>
<p class="Caption">${run(`表 ${at} 数量`)}</p>`;
  // All three rows lead into one document and differ only by fragment. Each anchor stands in the
  // second line of its section, below the centred title.
  const rows = [1, 2, 3].map((at) => `<li><a href="report.xhtml#_Toc${at}">${at}.1 范围</a></li>`);
  return {
    ...container('content.opf', ['report.xhtml'], '<item id="toc" properties="nav" href="toc.xhtml"/>'),
    'toc.xhtml': xhtml(`<body><nav epub:type="toc"><ol>${rows.join('')}</ol></nav></body>`),
    'report.xhtml': xhtml(
      `<body lang="zh-CN" xmlns:o="urn:o"><div class="Section1">${[1, 2, 3].map(section).join('')}</div></body>`,
    ),
  };
}

function markupManual(): Record<string, string> {
  const names = ['ch001.xhtml', 'ch002.xhtml'];
  // Both documents use the same ids for code, notes and references, so an id is unique only
  // together with its document. In the code, line breaks inside `pre` carry meaning, and the empty
  // links must leave no text.
  const chapter = (at: number) =>
    xhtml(`<body epub:type="bodymatter">
<section id="part-${at}" class="level1" data-number="${at}">
<h1 data-number="${at}"><span class="header-section-number">${at}</span> Part ${at}</h1>
${prose(ENGLISH, at, 9)
  .map((text) => `<p>${text}</p>`)
  .join('\n')}
<section id="use-${at}" class="level2"><h2>Use ${at}</h2>
<div class="sourceCode" id="cb1"><pre class="sourceCode"><code><span id="cb1-1"><a href="#cb1-1"></a>let a = <span class="st">&quot;b&quot;</span>;</span>
<span id="cb1-2"><a href="#cb1-2"></a>if (a &lt; 2) { go(); }</span></code></pre></div>
<dl><dt>Term</dt><dd><p>What it means.</p></dd></dl>
<p>Text with a note<a href="#fn1" id="fnref1" epub:type="noteref">1</a> and <code>code</code>.</p></section></section>
<section id="footnotes" class="footnotes" epub:type="footnotes"><hr/><ol><li id="fn1"><p>The note.<a href="#fnref1">↩︎</a></p></li></ol></section></body>`);
  // Two rows for each document, the part and the section nested in it, make four.
  const rows = [1, 2].map(
    (
      at,
    ) => `<li id="toc-li-${at}"><a href="text/${names[at - 1]}#part-${at}"><span>${at}</span> Part ${at}</a>
<ol class="toc"><li><a href="text/${names[at - 1]}#use-${at}">Use ${at}</a></li></ol></li>`,
  );
  // The entry for the contents names its properties before its id and has no media type, so
  // neither the order nor the presence of that attribute can be relied on.
  return {
    ...container(
      'EPUB/content.opf',
      names.map((name) => `text/${name}`),
      '<item properties="nav" id="nav" href="nav.xhtml"/>',
    ),
    'EPUB/nav.xhtml': xhtml(
      `<body><nav epub:type="toc" id="toc"><h1>Manual</h1><ol class="toc">${rows.join('')}</ol></nav></body>`,
    ),
    'EPUB/text/ch001.xhtml': chapter(1),
    'EPUB/text/ch002.xhtml': chapter(2),
  };
}

function convertedBook(): Record<string, string> {
  // The anchor comes before the heading, which is a mere paragraph with a large font. After it
  // follows text outside any element, and the quotation separates its two paragraphs by a line
  // break alone.
  const part = (at: number) => `
<a id="filepos${at}000"/><div height="2em"></div><p height="1em" width="0pt" align="center"><font size="5"><b>回 ${at}</b></font></p>loose text ${at}
${prose(CHINESE, at, 25)
  .map((text) => `<p height="0pt" width="2em">${text}<br/></p>`)
  .join('')}
<blockquote height="0pt">　　${CHINESE[4]}<br/>　　${CHINESE[2]}</blockquote><mbp:pagebreak/>`;
  // Each element has a prefix, unlike in the Chinese novel. Rows 1 and 2 lead into the first
  // document, 3 and 4 into the second, so chapters begin in the middle of a document.
  const points = [1, 2, 3, 4].map(
    (at) => `<ncx:navPoint><ncx:navLabel><ncx:text>回 ${at}</ncx:text></ncx:navLabel>
<ncx:content src="%E6%AD%A3%E6%96%87_${at < 3 ? 1 : 2}.html#filepos${at}000"/></ncx:navPoint>`,
  );
  const page = (...parts: readonly number[]) =>
    xhtml(`<body xmlns:mbp="urn:m">${parts.map(part).join('')}</body>`);
  // The references are percent-encoded, while the entries have the decoded Chinese names. The
  // spine names no contents here, so they can be found only by the manifest.
  return {
    ...container(
      'metadata.opf',
      ['%E6%AD%A3%E6%96%87_1.html', '%E6%AD%A3%E6%96%87_2.html'],
      '<item id="ncx" href="toc.ncx" media-type="application/x-dtbncx+xml"/>',
    ),
    'toc.ncx': `<ncx:ncx><ncx:navMap>${points.join('')}</ncx:navMap></ncx:ncx>`,
    '正文_1.html': page(1, 2),
    '正文_2.html': page(3, 4),
  };
}

function programManual(): Record<string, string> {
  // The last document is in the reading order but not in the contents. It goes on with the
  // sentence that the one before breaks off, so it belongs to the chapter "Use".
  const names = ['index.xhtml', 'use.xhtml', 'use_split.xhtml'];
  const box = (kind: string, ...texts: readonly string[]) =>
    `<div class="admonition ${kind}">${texts.map((text) => `<p>${text}</p>`).join('\n')}</div>`;
  // Bracket, number and bracket are separate elements that read "[1]" only when joined, and the
  // number links back to the reference.
  const label = (at: number) =>
    `<span class="label"><span>[</span><a role="doc-backlink" href="#r${at}">${at}</a><span>]</span></span>`;
  const page = (body: string) => xhtml(`<body><div class="body" role="main">${body}</div></body>`);
  // The formula is there twice, as elements and as a TeX annotation, so taking all the text would
  // repeat it. Not each `aside` is a note either: one is a sidebar, and one only wraps the real
  // note.
  return {
    ...container('a.opf', names, '<item id="nav" href="nav.xhtml" properties="nav"/>'),
    'nav.xhtml': xhtml(
      '<body><nav epub:type="toc"><ol><li><a href="index.xhtml">Manual</a></li><li><a href="use.xhtml">Use</a></li></ol></nav></body>',
    ),
    'index.xhtml': page(`<section><h1>Manual</h1><p>${ENGLISH[0]}</p></section>`),
    'use.xhtml': page(`<section><h1><span class="section-number">1. </span>Use</h1>
<p>Before<a role="doc-noteref" id="r1" href="#n1">[1]</a> 10<sup>8</sup> and <math xmlns="http://www.w3.org/1998/Math/MathML"><semantics>
<mrow><mn>3</mn><mo>+</mo><mn>4</mn></mrow><annotation encoding="TeX">3 + 4</annotation></semantics></math></p>
${box('note', 'Note', 'Do not turn off the computer.')}<aside class="sidebar"><p>Aside</p><p>${ENGLISH[3]}</p></aside>
<ol class="arabic"><li><p>Open it.</p></li><li><p>Close it.</p><blockquote><div>Quoted</div></blockquote></li></ol>
<table><thead><tr><th><p>Key</p></th><th><p>Use</p></th></tr></thead><tbody><tr><td>a</td><td>b</td></tr></tbody></table>
<aside class="footnote-list"><aside class="footnote" id="n1" role="doc-footnote">${label(1)}<p>A note.</p></aside></aside>
<p>The sentence goes</p></section>`),
    'use_split.xhtml': page(`<p>on in another document.</p><pre>if (a) {\n  b();\n}</pre>`),
  };
}

/**
 * Rows and documents are counted apart: the word processor's export has one document and three
 * rows, the manual of a program three documents and two rows.
 */
export interface Sample {
  /** The texts of the archive by entry name. */
  readonly files: Readonly<Record<string, string>>;
  /** How many rows the contents show. */
  readonly rows: number;
}

/**
 * The books are built once, when the module is loaded. A change to the contents of a sample needs
 * its number of rows changed here by hand.
 */
export const SAMPLES: Readonly<Record<string, Sample>> = {
  'a Chinese novel of version 2': { files: chineseNovel(), rows: 12 },
  'a publisher’s book': { files: publishedBook(), rows: 6 },
  'a word processor’s export': { files: exportedReport(), rows: 3 },
  'a book written in markup': { files: markupManual(), rows: 4 },
  'the manual of a program': { files: programManual(), rows: 2 },
  'an old book from another format': { files: convertedBook(), rows: 4 },
};
