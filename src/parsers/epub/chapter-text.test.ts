/*
 * Feeds small pieces of markup to `xhtmlToBlocks` and compares what comes out. The first table
 * looks at the kind, text and picture of each block, with the notes behind them; the second looks
 * only at what stands beside the text, such as spans, breaks and cells. The tests after them cover
 * the number at a note, the ids of blocks, a document without a body, and the time that malformed
 * tags take. Each case is a document of its own, so none depends on another or on their order.
 */
import { expect, it } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { xhtmlToBlocks } from './chapter-text.ts';

/** One line a block: its kind, its text, and its picture. */
function read(body: string, path = 'Text/c.xhtml'): string[] {
  // The title `T` must never turn up in a result, since only what stands inside the body is read.
  // The path matters to links: from `Text/c.xhtml`, `../Images/a%20b.jpg` becomes `Images/a
  // b.jpg`, and `c.xhtml#n1` leads to a note in this same document.
  const { blocks, notes } = xhtmlToBlocks(
    `<html><head><title>T</title></head><body>${body}</body></html>`,
    path,
  );
  // Empty parts drop out, so a figure without words reads `fig Images/a b.jpg` with a single
  // space. Notes come last with a star, even if they stand before their reference in the source.
  return [
    ...blocks.map(({ kind, text, asset }) => [kind, text, asset].filter(Boolean).join(' ')),
    ...notes.map(({ text }) => `* ${text}`),
  ];
}

/**
 * Only the opening tag: a case that uses it has to close the span itself. It makes text bold by
 * style, where other cases use `b` or `strong`.
 */
const BOLD = '<span style="font-weight:bold">';

// A link to a note gets the number in brackets only if it shows no text itself. In the container
// with two notes, the first link shows 1 and stays `a1`, while the second shows just a picture and
// becomes `b[2]`. The space before such a number goes, hence `正文[1]。`. Entities are decoded once:
// `&amp;lt;` ends as `&lt;`, not as a bare sign.
it.each<[what: string, body: string, blocks: string[]]>([
  ['text around a block', '<div>a<p>b</p>c</div>d', ['p a', 'p b', 'p c', 'p d']],
  ['white space and line breaks', '<p>\n a&nbsp;\u3000 b<br/>c </p>', ['p a b c']],
  [
    'cells, items and unknown elements',
    '<table><tr><td>a</td><td>b</td></tr></table><ul><li>c</ul>',
    ['p a', 'p b', 'p c'],
  ],
  ['headings by tag', '<h1>一</h1><h4>二。</h4>', ['h2 一', 'h3 二。']],
  ['a heading that is only bold', `<p>${BOLD}1.1 起源</span></p>`, ['h3 1.1 起源']],
  ['a large one', '<p><span style="font-size:1.2em"><b>起源</b></span></p>', ['h2 起源']],
  ['a centred one', '<p style="text-align: center"><strong>起源</strong></p>', ['h2 起源']],
  ['bold text with white space around', `<p>\n    ${BOLD}起源起源起源</span>\n</p>`, ['p 起源起源起源']],
  ['a bold sentence', '<p><b>他走了。</b></p>', ['p 他走了。']],
  ['a bold list item', '<p><b>1. 准备</b></p>', ['p 1. 准备']],
  ['a bold caption', '<p><b>图2-1 结构</b></p><p>图片很多</p>', ['cap 图2-1 结构', 'p 图片很多']],
  ['a paragraph bold as a whole', '<p style="font-weight:bold">起源</p>', ['p 起源']],
  ['bold after an unknown element', '<x style="font-weight:700">a</x><p>b</p>', ['p a', 'h3 b']],
  [
    'entities, each once',
    '<p>&#x2014;&mdash;&eacute;&amp;lt;&#X2014;&#0;&#xD800;&nope;</p>',
    ['p ——é&lt;&#X2014;&#0;&#xD800;&nope;'],
  ],
  ['a ">" in an attribute', '<p title="a > b">c</p>', ['p c']],
  ['a "<" that is text', '<p>1 < 2 <3</p>', ['p 1 < 2 <3']],
  ['a stray end', '<p>a</o:p></span>b</p>', ['p ab']],
  [
    'what is never shown',
    '<p>a<!-- <p>x</p> --><?page 3?><script>if (a<b) "</p>"</script><STYLE>p</STYLE>b</p>',
    ['p ab'],
  ],
  ['an empty script', '<script src="a.js"/><p>a</p>', ['p a']],
  ['a picture', '<p>a<img src="../Images/a%20b.jpg" alt="封面"/>b</p>', ['p a', 'fig Images/a b.jpg', 'p b']],
  [
    'pictures with odd names',
    `<img src="Don't.png" alt='say "A&amp;B"'/><img src="Q&#x26;A.png"/>`,
    ['fig say "A&B" Text/Don\'t.png', 'fig Text/Q&A.png'],
  ],
  [
    'a drawing in the text, which isn’t read as such, and one that only others use',
    '<p>a</p><svg viewBox="0 0 2 1"><title>b</title><style>g{}</style><linearGradient/><text>c</text></svg><svg width="0"><g>d</g></svg><p>e</p>',
    [
      'p a',
      `fig b data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 2 1"><title>b</title><style>g{}</style><linearGradient/><text>c</text></svg>')}`,
      'p e',
    ],
  ],
  [
    'a picture in the text itself',
    '<img src="data:image/png;base64,AA/+==" alt="a"/>',
    ['fig a data:image/png;base64,AA/+=='],
  ],
  ['a vector picture', '<svg><image xlink:href="/a.svg"/></svg>', ['fig a.svg']],
  [
    'pictures in a text',
    '<p>他姓<img src="a.png" width="20"/>，<a href="#n"><img src="b.png"/></a>名三<img src="c"/></p>',
    ['p 他姓，名三'],
  ],
  [
    'small pictures without a text, and a narrow one that is high',
    '<p><img src="a.png" width="20"/></p>a<img src="b.png" width="20" height="400"/>',
    ['fig Text/a.png', 'p a', 'fig Text/b.png'],
  ],
  ['a picture of a fifth of the width', '<img src="a.png" width="20%"/>', ['fig Text/a.png']],
  [
    'a footnote before its reference',
    '<aside epub:type="footnote" id="n1"><p>说明</p></aside><p>正文 <a href="#n1"><img src="n.png"/></a>。</p>',
    ['p 正文[1]。', '* [1] 说明'],
  ],
  [
    'a reference with a number',
    '<p>a<a href="#n1">1</a></p><aside class="footnote" id="n1">b</aside>',
    ['p a1', '* [1] b'],
  ],
  [
    'footnotes in blocks',
    '<div class="footnotes"><div class="footnote">a<div>b</div></div><div class="endnote-footnote">c</div></div><p>d</p>',
    ['p d', '* [1] a b', '* [2] c'],
  ],
  ['an empty footnote', '<aside epub:type="footnote"/><div class="note"/><p>a</p>', ['p a']],
  [
    'boxes where they stand',
    '<p>a</p><aside><p>不要</p><img src="a.png"/></aside><div class="note"><p>关闭</p><p>电脑</p></div><p>b</p>',
    ['p a', 'p 不要', 'fig Text/a.png', 'p 关闭', 'p 电脑', 'p b'],
  ],
  [
    'a box to which a reference leads, and which leads back',
    '<p>a<a id="r" href="#n">*</a> <a href="#m">b</a></p><aside><p id="n"><a href="#r">*</a> c</p></aside><aside id="m">d</aside>',
    ['p a* b', 'p d', '* [1] * c'],
  ],
  [
    'each note of a container',
    `<p>a<a id="r1" href="c.xhtml#n1">1</a>b<a id="r2" href="#n2"><img src="n.png"/></a></p>
    <div class="footnotes"><h4>注</h4><p id="n1">[<a href="#r1">1</a>] c</p><p>d</p><p><a id="n2" href="#r2">2.</a> e</p></div>`,
    ['p a1b[2]', 'h3 注', '* [1] [ 1 ] c d', '* [2] 2. e'],
  ],
  [
    'a formula without its annotation',
    '<p>a<m:math><m:mi>x</m:mi><m:annotation>\\frac</m:annotation></m:math>b</p>',
    ['p axb'],
  ],
])('%s', (_, body, blocks) => {
  // The whole list is compared, so a block too many, or one in another order, fails as well.
  expect(read(body)).toEqual(blocks);
});

/** What stands beside the text of each block. */
const looks = (body: string) => xhtmlToBlocks(`<body>${body}</body>`).blocks.map(({ look }) => look);

/**
 * A cell that is covered by one from a row above. It counts once for each such cell, not for each
 * column: in the case with `rowspan`, the second row has two of them for `a` and `b`, though `b`
 * is two columns wide. The third row has one, as only `a` reaches that far, and the fourth has
 * none.
 */
const taken = { at: 0, hasDash: false, isTaken: true };

// One look for each block, null where there is nothing to tell. Places count in the finished text,
// after white space is reduced. `10<sup> 8 </sup>` becomes `10 8 `, so the raised 8 is at 3 to 4,
// without the spaces around it. Line breaks at the very start or end of a paragraph leave no
// trace, and two in a row are one break with `lines: 2`.
it.each<[what: string, body: string, looks: unknown[]]>([
  [
    'lines that end',
    '<p><br/>a <br/> b<br/><br/>c<br/></p>',
    [
      {
        breaks: [
          { at: 2, lines: 1, indent: 0 },
          { at: 4, lines: 2, indent: 0 },
        ],
      },
    ],
  ],
  ['lines of code', '<pre>\nif (a)\n\t<b>b</b>\n</pre>', [{ breaks: [{ at: 7, lines: 1, indent: 4 }] }]],
  [
    'raised characters and readings',
    '<p>10<sup> 8 </sup><ruby>春<rp>(</rp><rt>chūn</rt><rp>)</rp></ruby><span style="vertical-align:sub">2</span></p>',
    [
      {
        spans: [
          { start: 3, end: 4, kind: 'sup' },
          { start: 5, end: 12, kind: 'ruby' },
          { start: 6, end: 7, kind: 'rp' },
          { start: 7, end: 11, kind: 'rt' },
          { start: 11, end: 12, kind: 'rp' },
          { start: 12, end: 13, kind: 'sub' },
        ],
      },
    ],
  ],
  [
    'a formula',
    '<m:math><m:mi>x</m:mi><m:mspace width="1em"/></m:math>',
    [{ spans: [{ start: 0, end: 1, kind: 'math', source: '<math><mi>x</mi><mspace width="1em"/></math>' }] }],
  ],
  [
    'pictures of characters',
    '<p>姓<img src="a.png" width="16" alt="喆"/> 名</p>',
    [{ pictures: [{ at: 1, asset: 'a.png', alt: '喆', isSmall: true }] }],
  ],
  [
    'pictures no higher than a line, and signs of notes with their words',
    `<p>姓<img src="a.png" height="20"/>名<img src="b.png" style="line-height: 90px; height: 1em"/>字<img src="c.png" style="height: 9em"/></p>
    <p>船<img class="footnote" src="d.png" alt="渡船。"/>岸<img class="footnote" src="d.png" alt="注"/>灯<img class="footnote" src="d.png" width="9" alt="油灯。"/></p>`,
    [
      null,
      { joins: 'line', sign: 'character' },
      { joins: 'line' },
      { joins: 'line', sign: 'character' },
      { joins: 'line' },
      { joins: 'line' },
      null,
      { joins: 'line', sign: 'note' },
      { joins: 'line' },
      { joins: 'line', sign: 'character' },
      { joins: 'line', pictures: [{ at: 1, asset: 'd.png', alt: '油灯。', isSmall: true, isNote: true }] },
    ],
  ],
  [
    'pictures that part a text, and one on a line of its own',
    '<p>他姓<img src="a.png"/>，名三。<br/><img src="b.png"/><br/>后来</p>',
    [null, { joins: 'line' }, { joins: 'line' }, null, null],
  ],
  [
    'steps with their numbers',
    `<ol start="3"><li>a<ol type="i"><li><p>b</p><p>c</p></li></ol></li><li>5) d</li><li>e</li></ol>
    <ul><li>f</li></ul><nav><ol><li>g</li></ol></nav>`,
    [{ marker: '3.' }, { marker: 'i.' }, null, null, { marker: '5.' }, null, null],
  ],
  [
    'quotations and rules',
    '<hr/><blockquote>a<blockquote><p>b</p></blockquote></blockquote><hr/><p>c</p><hr/>',
    [{ inset: 1 }, { inset: 2 }, { isApart: true }],
  ],
  [
    'stanzas',
    `<p>a<br/>b</p><p>c<br/>d</p><p>e</p><p>f<br/>g</p>
    <table><tr><td>h<br/>i</td></tr><tr><td>j<br/>k</td></tr></table><p>l<br/>m</p><p>n<br/>o</p>`,
    [undefined, true, undefined, undefined, undefined, undefined, undefined, true].map((isApart, at) => {
      // Each stanza is two letters with a space between them, such as `a b`, so its second line
      // begins at 2.
      const breaks = [{ at: 2, lines: 1, indent: 0 }];
      // The third block is the single line `e`, which has no look. Only `c d` and `n o` are apart,
      // each following another stanza directly outside a table; for the others the key is left
      // out.
      return at === 2 ? null : { ...(isApart && { isApart }), breaks };
    }),
  ],
  [
    'paragraphs of prose that break their lines',
    `<p>${'长'.repeat(80)}<br/>a</p><p>b<br/>c</p><p>d<br/>${'长'.repeat(80)}</p>`,
    [81, 2, 2].map((at) => ({ breaks: [{ at, lines: 1, indent: 0 }] })),
  ],
  [
    'stanzas with a long line',
    `<p>a<br/>b</p><p>${'长'.repeat(79)}<br/>c</p>`,
    [
      { breaks: [{ at: 2, lines: 1, indent: 0 }] },
      { isApart: true, breaks: [{ at: 80, lines: 1, indent: 0 }] },
    ],
  ],
  [
    'the cells of a row',
    '<table><tr><td>a</td><td><p>b</p><p>c</p></td></tr><tr><td>d</td></tr></table>',
    [null, { joins: 'cell' }, null, null],
  ],
  [
    'empty cells before others',
    '<table><tr><td/><th>a</th><td> </td><td>b</td><td/></tr><tr><td>c</td></tr></table>',
    [
      { emptyCells: [{ at: 0, hasDash: false }] },
      { joins: 'cell', emptyCells: [{ at: 0, hasDash: true }] },
      null,
    ],
  ],
  [
    'cells beside others that go on from above',
    `<table><tr><td rowspan="3">a</td><td colspan="2" rowspan="2">b</td><td>c</td></tr><tr><td>d</td></tr>
    <tr><td/><td>e</td></tr><tr><td>f</td></tr></table>`,
    [
      null,
      { joins: 'cell' },
      { joins: 'cell' },
      { emptyCells: [taken, taken] },
      { emptyCells: [taken, { at: 0, hasDash: false }] },
      null,
    ],
  ],
])('tells how %s are set', (_, body, expected) => {
  // `toEqual` takes a key that is undefined for one that is missing, but it does tell null from
  // undefined, so a block without a look has to give null.
  expect(looks(body)).toEqual(expected);
});

// The columns are what the reference shows, what the note contains, the note's whole text and what
// is left of it once the hidden part is cut. If the reference shows 7 and the note begins with 7,
// the added `[1]` is hidden. If it shows a picture, the text got `[1]`, so the note's own 7 is
// hidden instead. 1998 and 12 aren't the reference's number, so both notes stay whole.
it.each([
  ['7', '[<a href="#r">7</a>] b', '[1] [ 7 ] b', '[ 7 ] b'],
  ['<img src="n.png"/>', '<sup><a href="#r">7</a></sup> b', '[1] 7 b', '[1] b'],
  ['7', '<p>1998 b</p>', '[1] 1998 b', '[1] 1998 b'],
  ['7', '12', '[1] 12', '[1] 12'],
])('shows the number of the reference %s at the note %s', (reference, body, whole, shown) => {
  const { notes } = xhtmlToBlocks(
    `<p>a<a id="r" href="#n">${reference}</a></p><aside id="n" class="footnote">${body}</aside>`,
  );
  // The cast only satisfies the compiler. Without a note, taking the first one apart throws, and
  // the test fails there.
  const [{ text, look }] = notes as [(typeof notes)[number]];
  // Where nothing is hidden, an empty range at 0 leaves the text as it is.
  const { start, end } = look?.spans?.find(({ kind }) => kind === 'hidden') ?? { start: 0, end: 0 };
  const seen = `${text.slice(0, start)}${text.slice(end)}`;
  // Cutting a part out of the middle can leave two spaces side by side, and cutting the start can
  // leave one in front, so both are evened out before comparing.
  expect([text, seen.replace(/ +/g, ' ').trim()]).toEqual([whole, shown]);
});

it('gives an id to the block that begins with it', () => {
  // Opening the inner paragraph first ends the block `x`, which takes `a`; only then is `b` noted,
  // and `c` joins it before `y` is written. The element with `d` has no text, so its id waits and
  // goes to the next block, `z`.
  const { blocks } = xhtmlToBlocks('<div id="a">x<p id="b"><a id="c"></a>y</p><i id="d"></i></div><p>z</p>');
  expect(blocks.map(({ ids }) => ids)).toEqual([['a'], ['b', 'c'], ['d']]);
});

it('reads a document without a body whole', () => {
  const source = '<?xml version="1.0"?><!DOCTYPE html><html><p>a</p></html>';
  // `toMatchObject` ignores the other keys of the block, but the list must still have exactly one
  // entry, so neither the declaration nor the doctype may become text.
  expect(xhtmlToBlocks(source).blocks).toMatchObject([{ kind: 'p', text: 'a' }]);
});

it('takes no longer for tags that never end', () => {
  // The same piece many times over, so that a reader which searches the rest of the document anew
  // at each tag would show it clearly.
  const timeOf = (piece: string) => {
    const source = piece.repeat(20_000);
    return processorMs(() => xhtmlToBlocks(source));
  };
  // Well-formed tags, measured on the same machine, set the scale, so no fixed number of
  // milliseconds is needed. The factor of 20 leaves room for chance, yet is far below what time
  // growing with the square of 20,000 pieces would come to.
  const closed = timeOf("<p class='a'>b");
  expect(timeOf("<p class='a' b")).toBeLessThan(20 * closed);
  // Here the value opens with one kind of quote and seems to end with the other, so the `>` behind
  // it can be read as part of the value.
  expect(timeOf(`<p class='a">b`)).toBeLessThan(20 * closed);
});
