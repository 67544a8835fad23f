/*
 * Most cases render a short source with one shared parser and compare the HTML, or the headings
 * that the rendering leaves in its environment. Front matter, file names and picture addresses are
 * tried on their own functions. Reading a file runs against a reader that serves lines from an
 * array.
 */
import MarkdownIt from 'markdown-it';
import { describe, expect, it } from 'vitest';
import { parseFrontMatter } from './front-matter.ts';
import { createMarkdownParser, type MarkdownEnv } from './parser.ts';
import { localPictureFile } from './pictures.ts';
import { isMarkdownFile, readMarkdownSource } from './source.ts';

const md = createMarkdownParser(MarkdownIt);

describe('front matter', () => {
  it.each([
    ['--- \ntitle: a\n---\n'],
    [' ---\ntitle: a\n---\n'],
    ['---\ntitle: a\n'],
    ['text\n---\ntitle: a\n---\n'],
  ])('is not %j', (source) => {
    expect(parseFrontMatter(source)).toBeNull();
  });

  it('ends at a fence of dashes or dots', () => {
    expect(parseFrontMatter('\uFEFF---\na: 1\n...\n# T')).toEqual({
      fields: [{ key: 'a', value: '1' }],
      raw: '---\na: 1\n...',
      endLine: 3,
    });
  });

  it('shows fields as a person reads them', () => {
    const block = `---
  lost: before the first field
title: "A: B"
tags:
- a
  - 'b'

- not an item any more
inline: ["x, y", 'z', , ]
link: https://example.com/a:b
text: first
  second
folded: >
  only line
empty:
---`;
    // The empty line ends the list of tags, and the dash behind it isn't shown because items win
    // over further lines. An inline list is split at each comma, also between quotes, so x and y
    // keep theirs.
    expect(parseFrontMatter(block)!.fields.map(({ key, value }) => `${key}=${value}`)).toEqual([
      'title=A: B',
      'tags=a, b',
      'inline="x, y", z',
      'link=https://example.com/a:b',
      'text=first\nsecond',
      'folded=>\nonly line',
      'empty=',
    ]);
  });
});

describe('the parser', () => {
  const headings = (source: string) => {
    const env: MarkdownEnv = {};
    md.render(source, env);
    return env.headings!.map(({ id, line }) => `${line} ${id}`);
  };

  it('counts lines in the file, also after front matter and with Windows line ends', () => {
    const source = '---\r\na: 1\r\n---\r\n\r\n# One\r\n\r\ntext\r\n===\r\n';
    expect(headings(source)).toEqual(['4 md-one', '6 md-text']);
    expect(md.render(source)).toContain('<section class="md-frontmatter" data-source-line="0">');
  });

  it('names headings by their text', () => {
    const titles = ['Intro', 'Intro', 'Intro 1', '!?', 'Hello !', '**第二节**：`代码` ①', 'snake_case-Name'];
    // Signs go after the trimming, so the blank before ! or ① is left and becomes a dash. A title
    // of signs alone is called section.
    expect(
      headings(titles.map((title) => `# ${title}`).join('\n')).map((heading) => heading.split(' ')[1]),
    ).toEqual([
      'md-intro',
      'md-intro-1',
      'md-intro-1',
      'md-section',
      'md-hello-',
      'md-第二节代码-',
      'md-snake_case-name',
    ]);
  });

  it('hides the comments of a heading, which keeps the id that links know', () => {
    const html = md.render('# 目录 <!-- omit in toc -->\n\n`<!-- kept -->`');
    expect(html).toMatch(/id="md-目录----omit-in-toc---"[^>]*>目录<\/h1>/);
    expect(html).toContain('&lt;!-- kept --&gt;');
  });

  it('draws boxes only at the start of list items', () => {
    const boxes = md
      .render('- [X] done\n- [ ] **open**\n- [x]\n- a [x] b\n\n[x] text')
      .match(/<input[^>]*>/g);
    // Of five marks two become boxes: the others have no blank behind them, stand after a word, or
    // are outside the list.
    expect(boxes).toEqual(['<input type="checkbox" disabled checked>', '<input type="checkbox" disabled>']);
  });

  it('takes addresses in plain text for links, and file names for text', () => {
    const links = md
      .render('README.md build.sh www.example.com https://a.example/x a@b.com')
      .match(/href="[^"]*"/g);
    expect(links).toEqual([
      'href="http://www.example.com"',
      'href="https://a.example/x"',
      'href="mailto:a@b.com"',
    ]);
  });

  // Between a Chinese character and punctuation the usual rule lets stars neither open nor close.
  // Stars with spaces around them stay as text, and underscores keep the usual rule.
  it.each([
    ['他说**“走罢。”**她没有动', '他说<strong>“走罢。”</strong>她没有动'],
    ['**雪停了。**船家点灯', '<strong>雪停了。</strong>船家点灯'],
    ['删~~（旧）~~去', '删<s>（旧）</s>去'],
    ['甲 ** 乙 ** 丙', '甲 ** 乙 ** 丙'],
    ['2*3*4 f_a_b 见_（注）_下', '2<em>3</em>4 f_a_b 见_（注）_下'],
  ])('emphasises Chinese text, which has no spaces: %s', (source, html) => {
    expect(md.render(source)).toBe(`<p data-source-line="0">${html}</p>\n`);
  });

  // In the second case 名 gets 2, since another note has the 1, and 丙 belongs to that note by its
  // four blanks. A mark in code, or one without a note, stays text.
  it.each([
    ['霜[^1]。\n\n[^1]: 水汽', '霜(1)。{(1)水汽}'],
    ['霜[^名]。\n[^名]: 甲\n[^1]: 乙\n\n    丙\n\n丁', '霜(2)。{(2)甲}{(1)乙丙}丁'],
    ['霜[^1]，`[^1]`，[^2]。\n\n[^1]:\n正文', '霜(1)，[^1]，[^2]。{(1)}正文'],
    ['- 霜[^a]\n\n  [^a]: 一\n  二', '霜(1){(1)一二}'],
  ])('shows a footnote where it is written: %j', (source, shown) => {
    // Numbers and notes get their brackets first, because the last step strips the tags that are
    // left.
    const html = md.render(source).replace(/<sup>(\d+)<\/sup>/g, '($1)');
    const notes = html.replace(/<div class="md-footnote"[^>]*>/g, '{').replaceAll('</div>', '}');
    expect(notes.replace(/<[^>]*>|\n/g, '')).toBe(shown);
  });

  it('leaves markup of its own making escaped', () => {
    expect(md.render('---\n<b>: <i>\n---\n<script>x</script>')).not.toMatch(/<(?:b|i|script)>/);
  });

  it('refuses what is too large, with the limit and the next step', () => {
    // 20,000 line feeds make 20,001 lines, one too many; 19,999 of them, as below, just fit.
    expect(() => md.render('\n'.repeat(20_000))).toThrow(
      'Markdown 渲染上限为 20000 行，请使用原文视图阅读完整文件',
    );
    // Three bytes for each character make 4,200,000, a little above the 4,194,304 of 4 MiB.
    expect(() => md.render('字'.repeat(1_400_000))).toThrow(
      'Markdown 渲染上限为 4 MiB，请使用原文视图阅读完整文件',
    );
    // A single line, but the tokens inside it count too, about four for each repeat.
    expect(() => md.render('*a* '.repeat(20_000))).toThrow('Markdown 结构过于复杂，请使用原文视图阅读');
    expect(md.render('\n'.repeat(19_999))).toBe('');
  });
});

describe('reading the source', () => {
  const reader = (lines: readonly string[], most: number) => ({
    readLines: async (_: string, start: number, count: number) => ({
      lines: lines.slice(start, start + Math.min(count, most)),
    }),
  });
  const read = (lines: readonly string[], most = 512) => readMarkdownSource(reader(lines, most), 'a.md', 1);

  it('ends only at a reply without lines', async () => {
    const lines = Array.from({ length: 1000 }, (_, i) => `${i}`);
    // Replies of 7 lines are shorter than what may be asked for, and the 143rd has only 6. Neither
    // may pass for the end.
    expect(await read(lines, 7)).toEqual({ source: lines.join('\n'), lineCount: 1000 });
    expect(await read([])).toEqual({ source: '', lineCount: 0 });
  });

  it('says why a file is not rendered', async () => {
    await expect(read(Array(20_001).fill(''))).rejects.toThrow('Markdown 超出渲染上限');
    // The reader has no lines here, so the size of 5 MiB alone brings the refusal.
    await expect(readMarkdownSource(reader([], 1), 'a.md', 5 << 20)).rejects.toThrow('4 MiB');
    const broken = { readLines: async () => ({ lines: [], error: '文件已被删除' }) };
    await expect(readMarkdownSource(broken, 'a.md', 1)).rejects.toThrow('文件已被删除');
  });

  it('stops when nobody waits any more', async () => {
    expect(await readMarkdownSource(reader(['a'], 1), 'a.md', 1, () => false)).toBeNull();
  });
});

it('knows Markdown files by name', () => {
  expect(['a.MD', 'C:\\b.markdown', 'a.md.txt', 'md', undefined].map((name) => isMarkdownFile(name))).toEqual(
    [true, true, false, false, false],
  );
});

describe('a local picture', () => {
  // The address is decoded and resolved, and must end in the document's folder: ../d/x.png comes
  // back to /d, while /d2 merely begins alike. Encoded separators, absolute paths and drives give
  // null.
  it.each([
    ['/文档/读 我.md', '%E5%9B%BE/a%20b.PNG', '/文档/图/a b.PNG'],
    ['C:\\docs\\a.md', 'img/x.webp?raw=1#top', 'C:/docs/img/x.webp'],
    ['/d/a.md', 'x/../y/./100%25.jpeg', '/d/y/100%.jpeg'],
    ['/d/a.md', '../d/x.png', '/d/x.png'],
    ['/d/a.md', '../x.png', null],
    ['/d/a.md', '../d2/x.png', null],
    ['/d/a.md', '%2e%2e/x.png', null],
    ['/d/a.md', 'x%2F..%2F..%2Fy.png', null],
    ['/d/a.md', 'x%5Cy.png', null],
    ['/d/a.md', 'bad%E5.png', null],
    ['/d/a.md', '/d/x.png', null],
    ['/d/a.md', 'file:///d/x.png', null],
    ['/d/a.md', 'D:x.png', null],
    ['/d/a.md', 'x.txt', null],
    ['/d/a.md', '', null],
    ['\\\\server\\share\\a.md', 'x.png', null],
  ])('of %s at %s is %s', (document, source, file) => {
    expect(localPictureFile(document, source)).toBe(file);
  });
});
