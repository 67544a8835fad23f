import { expect, it } from 'vitest';
import { xhtmlToBlocks } from './chapter-text.ts';

/** One line a block: its kind, its text, and its picture. */
function read(body: string, path = 'Text/c.xhtml'): string[] {
  const { blocks, notes } = xhtmlToBlocks(
    `<html><head><title>T</title></head><body>${body}</body></html>`,
    path,
  );
  return [
    ...blocks.map(({ kind, text, asset }) => [kind, text, asset].filter(Boolean).join(' ')),
    ...notes.map((note) => `* ${note}`),
  ];
}

const BOLD = '<span style="font-weight:bold">';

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
  ['a vector picture', '<svg><image xlink:href="/a.svg"/></svg>', ['fig a.svg']],
  ['what is no figure', '<img src="a.png" width="20"/><img src="a"/><a href="#n"><img src="a.png"/></a>', []],
  ['a picture of a fifth of the width', '<img src="a.png" width="20%"/>', ['fig Text/a.png']],
  [
    'a footnote before its reference',
    '<aside epub:type="footnote" id="n1"><p>说明</p></aside><p>正文 <a href="#n1"><img src="n.png"/></a>。</p>',
    ['p 正文[1]。', '* 说明'],
  ],
  [
    'a reference with a number',
    '<p>a<a href="#n1">1</a></p><aside class="footnote" id="n1">b</aside>',
    ['p a1', '* b'],
  ],
  [
    'footnotes in blocks',
    '<div class="footnotes"><div class="footnote">a<div>b</div></div><div class="note">c</div></div><p>d</p>',
    ['p d', '* a b', '* c'],
  ],
  ['an empty footnote', '<aside epub:type="footnote"/><div class="note"/><p>a</p>', ['p a']],
])('%s', (_, body, blocks) => {
  expect(read(body)).toEqual(blocks);
});

it('gives an id to the block that begins with it', () => {
  const { blocks } = xhtmlToBlocks('<div id="a">x<p id="b"><a id="c"></a>y</p><i id="d"></i></div><p>z</p>');
  expect(blocks.map(({ ids }) => ids)).toEqual([['a'], ['b', 'c'], ['d']]);
});

it('reads a document without a body whole', () => {
  const source = '<?xml version="1.0"?><!DOCTYPE html><html><p>a</p></html>';
  expect(xhtmlToBlocks(source).blocks).toEqual([{ kind: 'p', text: 'a' }]);
});

it('takes no longer for tags that never end', () => {
  const timeOf = (piece: string) => {
    const source = piece.repeat(20_000);
    const started = performance.now();
    xhtmlToBlocks(source);
    return performance.now() - started;
  };
  const closed = timeOf("<p class='a'>b");
  expect(timeOf("<p class='a' b")).toBeLessThan(20 * closed);
  expect(timeOf(`<p class='a">b`)).toBeLessThan(20 * closed);
});
