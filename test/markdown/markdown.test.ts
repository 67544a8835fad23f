/*
 * Opens Markdown texts in a browser page and checks what a reader meets there: text, pictures,
 * links, places, selections. One site with a folder of its own serves all the tests. `open` writes
 * README.md into that folder and has the page open it, for texts that need files beside them;
 * `openText` takes a text directly. Page and folder are shared, so the tests of the first group
 * depend on the document their hook has opened, and a click there changes what the next one sees.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { MarkdownPage } from './page.ts';
import { PICTURE, README } from './readme.ts';
import { type MarkdownSite, startMarkdownSite } from './site.ts';

declare const markdownPage: MarkdownPage;

let site: MarkdownSite;
beforeAll(async () => {
  site = await startMarkdownSite();
  // The folder has a Chinese name and the file a space, so an address has to be decoded before it
  // leads to the picture.
  mkdirSync(path.join(site.folder, '图片'));
  writeFileSync(path.join(site.folder, '图片/总体 架构.svg'), PICTURE);
});
afterAll(() => site?.close());
// Emptied in place, because the array belongs to the site; each test then judges only its own
// requests.
beforeEach(() => {
  site.foreignRequests.length = 0;
});

async function open(text: string, line = 0): Promise<void> {
  const file = path.join(site.folder, 'README.md');
  writeFileSync(file, text);
  await site.page.evaluate(([file, line]) => markdownPage.open(file, 1000, line), [file, line] as const);
}

const textsOf = (selector: string) => site.page.locator(selector).allInnerTexts();

describe('a README from a Windows machine', () => {
  // With Windows line ends. The expectations below are taken from the same text with plain ones,
  // so both must give the same lines.
  beforeAll(() => open(README.replaceAll('\n', '\r\n')));

  it('renders right, and asks no other host for anything', async () => {
    const { page, foreignRequests } = site;
    expect(await textsOf('.md-fm-fields tr')).toEqual([
      'title\t澄页示例项目',
      'tags\t阅读, Markdown',
      'homepage\thttps://example.com/start',
    ]);
    const picture = page.locator('img');
    // Waits until the picture can be drawn and fails if it cannot. Before that, `naturalWidth`
    // could still be 0.
    await picture.evaluate((image: HTMLImageElement) => image.decode());
    expect(await picture.evaluate((image: HTMLImageElement) => [image.alt, image.naturalWidth])).toEqual([
      '架构图',
      640,
    ]);
    expect(await textsOf('button.md-image')).toEqual(['加载远程图片：构建状态', '加载远程图片：版本']);
    const boxes = await page
      .locator('li > input')
      .evaluateAll((inputs) =>
        inputs.map((input) => [(input as HTMLInputElement).checked, (input as HTMLInputElement).disabled]),
      );
    expect(boxes).toEqual([
      [true, true],
      [false, true],
      [true, true],
      [false, true],
    ]);
    // The metadata is shown in table rows too, so its cells are filtered out.
    const cells = await page
      .locator('tbody tr:nth-child(2) td')
      .evaluateAll((cells) =>
        cells
          .filter((cell) => !cell.closest('.md-frontmatter'))
          .map((cell) => `${getComputedStyle(cell).textAlign} ${cell.textContent}`),
      );
    expect(cells).toEqual(['left 跳转', 'right 9 ms', 'center 索引已建立']);
    expect(await page.locator('article').innerText()).toContain('<b>原始 HTML</b> 会按文字显示');
    expect(foreignRequests).toEqual([]);
  });

  it('carries the lines of the file', async () => {
    const lines = README.split('\n');
    const headings = await site.page
      .locator('article :is(h1, h2, h3)')
      .evaluateAll((all) =>
        all.map((heading) => [heading.textContent, Number((heading as HTMLElement).dataset.sourceLine)]),
      );
    expect(headings.length).toBe(5);
    // `data-source-line` counts from 0 through the whole file, metadata included, and so serves as
    // an index into `lines`. The titles go into the pattern unescaped and must hold no special
    // characters.
    for (const [title, line] of headings) expect(lines[line as number]).toMatch(new RegExp(`^#+ ${title}$`));
  });

  it('shows the raw metadata on demand', async () => {
    await site.page.click('.md-fm-toggle');
    expect(await site.page.locator('.md-fm-raw').innerText()).toContain("  - 'Markdown'");
    expect(await site.page.locator('.md-fm-fields').isVisible()).toBe(false);
    expect(await site.page.locator('.md-fm-toggle').getAttribute('aria-expanded')).toBe('true');
  });

  it('asks for a remote picture on a click alone, and says why there is none', async () => {
    await site.page.click('text=加载远程图片：版本');
    // Only the picture that was clicked changes; the other still waits for its own click.
    await expect
      .poll(() => textsOf('button.md-image'))
      .toEqual(['加载远程图片：构建状态', '图片加载失败：版本']);
    expect(await site.page.getByText('图片加载失败：版本').getAttribute('title')).toBe('没有网络');
    // This list is not emptied between tests, so it also shows that nothing before the click asked
    // for a remote picture. The page itself sent no request either, as the next line checks.
    expect(site.remotePictures).toEqual(['https://badges.example.com/version.svg']);
    expect(site.foreignRequests).toEqual([]);
  });
});

it('loads no picture from outside the folder of the document', async () => {
  // The link lies inside the folder and has a picture's name; only its target is outside. It is
  // therefore refused with a failure message, unlike the addresses below, which are turned down as
  // they stand.
  symlinkSync('/etc/hostname', path.join(site.folder, 'link.png'));
  // Each is refused for a reason of its own. The encoded one reads 图片/../../a.png once decoded,
  // which is one folder above the document.
  const sources = [
    '../a.png',
    '/etc/a.png',
    'C:\\a.png',
    'a.txt',
    'data:image/png;base64,AA',
    '图片/%2e%2e/%2e%2e/a.png',
    '',
  ];
  // Each alt text is the index of its source, so a wrong result names the case. The last picture
  // leaves 图片 and comes back, and so stays within the folder.
  await open(
    [
      ...sources.map((source, i) => `![${i}](<${source}>)`),
      '![link](link.png)',
      '![inside](图片/../图片/总体%20架构.svg)',
    ].join('\n\n'),
  );
  await expect
    .poll(() => textsOf('button.md-image:disabled'))
    .toEqual([...sources.map((_, i) => `图片：${i}`), '图片加载失败：link']);
  // The locator accepts a single match only, so this also fails if any of the others became an
  // image.
  expect(await site.page.locator('img').getAttribute('alt')).toBe('inside');
});

it('counts a picture in several places once, and names the one that the document has no room for', async () => {
  for (const name of ['a', 'b']) {
    // The names make the two files differ in content, while the drawing stays the same.
    const drawing = PICTURE.replace('<svg', `<svg data-bytes="400000000" data-name="${name}"`);
    writeFileSync(path.join(site.folder, `${name}.svg`), drawing);
  }
  // "a.svg" and "./a.svg" are one file. Both places must show it, or both must report that there
  // is no room.
  await open('![a](a.svg) ![b](b.svg) ![a](./a.svg) ![b](b.svg)');
  // Gives 0 in place of the name until an image has loaded, so "a,a" appears only when both places
  // show the picture.
  const alts = () =>
    site.page
      .locator('img')
      .evaluateAll((images) =>
        images.map((image) => (image as HTMLImageElement).naturalWidth && image.getAttribute('alt')),
      );
  // Both come at once, and one of them first.
  await expect.poll(async () => ['a,a', 'b,b'].includes(String(await alts()))).toBe(true);
  // Which of the two comes first is not fixed, so the one left out is worked out from the one
  // shown.
  const other = (await alts())[0] === 'a' ? 'b' : 'a';
  await expect
    .poll(() => textsOf('button.md-image:disabled'))
    .toEqual([`图片太多，未显示：${other}`, `图片太多，未显示：${other}`]);
});

it('lets no link leave by itself', async () => {
  await open(
    [
      '[web](https://example.com/) [mail](mailto:a@example.com) [file](other.md) [here](#%E7%AC%AC%E4%BA%8C%E8%8A%82)',
      '[script](javascript:alert(1)) <a onclick="alert(1)">raw</a> https://example.org',
      'text\n\n'.repeat(60),
      '## 第二节',
      'text\n\n'.repeat(60),
    ].join('\n\n'),
  );
  const links = await site.page
    .locator('article a')
    .evaluateAll((all) =>
      all.map((link) => link.getAttributeNames().map((name) => `${name}=${link.getAttribute(name)}`)),
    );
  const leaving = (address: string) => [`href=${address}`, 'target=_blank', 'rel=noopener noreferrer'];
  // Five links from seven candidates: the script address and the raw tag produce none. The link to
  // a local file keeps no address, only a title that says what to do.
  expect(links).toEqual([
    leaving('https://example.com/'),
    leaving('mailto:a@example.com'),
    ['title=本地文档链接请通过“打开”选择文件'],
    ['href=#%E7%AC%AC%E4%BA%8C%E8%8A%82'],
    leaving('https://example.org'),
  ]);
  const address = site.page.url();
  // A middle click would normally open a new tab. Here it must neither do that nor move the view;
  // the plain click after it moves the view without changing the page's address.
  await site.page.click('text=here', { button: 'middle' });
  expect(await site.page.evaluate(() => markdownPage.view.currentLine)).toBe(0);
  await site.page.click('text=here');
  expect(await site.page.evaluate(() => markdownPage.view.currentLine)).toBe(126);
  expect([site.page.url(), site.page.context().pages().length]).toEqual([address, 1]);
});

it('has columns of numbers flush right, unless the writer has aligned them', async () => {
  await open('|项目|人数|收入|\n|---|---|:--|\n|甲|7|7|\n|乙|1,204|12|');
  const sides = await site.page
    .locator('tr:first-child > *, tr:last-child > *')
    .evaluateAll((cells) => cells.map((cell) => getComputedStyle(cell).textAlign));
  // Every row has three cells, so `at % 3` is the column. The set keeps one entry per column as
  // long as header and body agree; a differing cell would add a fourth. The last column holds
  // numbers too, but `:--` keeps it left.
  expect(new Set(sides.map((side, at) => `${at % 3} ${side}`))).toEqual(
    new Set(['0 start', '1 right', '2 left']),
  );
});

it('keeps its place by line', async () => {
  const paragraph = `${'一段足够长的文字，'.repeat(20)}\n\n`;
  await open(`${paragraph.repeat(50)}结尾`, 40);
  const places = await site.page.evaluate(() => {
    const { view } = markdownPage;
    const at = (go: () => void) => {
      go();
      return view.currentLine;
    };
    return {
      opened: view.currentLine,
      lines: [20, 21, 1, 0, 99, 5000].map((line) => at(() => view.gotoLine(line))),
      half: at(() => view.restoreProgress(0.5)),
      progress: view.progress,
      enlarged: [14, 40, 24].map((px) => at(() => view.setFontSize(px))),
    };
  });
  expect(places).toEqual({
    opened: 40,
    lines: [20, 20, 0, 0, 100, 100],
    half: 50,
    progress: 0.5,
    enlarged: [50, 50, 50],
  });
});

it('marks what was marked when the file is read again, unless other text stands there', async () => {
  const marked = await site.page.evaluate(async () => {
    const selection = document.getSelection()!;
    await markdownPage.openText('一叶渡口\n\n船来了。');
    const text = document.querySelector('article p')!.firstChild!;
    // Selects 渡口, characters 2 to 4, backwards from its end. The first new text adds only a
    // paragraph below, so the selection stays; the second has 小舟 in that place, so it is dropped.
    selection.setBaseAndExtent(text, 4, text, 2);
    const seen = [];
    for (const first of ['一叶渡口', '一叶小舟']) {
      await markdownPage.openText(`${first}\n\n船来了。\n\n灯亮了。`);
      seen.push(`${selection}`);
    }
    return seen;
  });
  expect(marked).toEqual(['渡口', '']);
});

it('leaves wide tables and code where each was scrolled to while the file grows', async () => {
  const code = `\`\`\`\n${'渡口 '.repeat(200)}\n\`\`\`\n\n`;
  const table = `|${'渡口|'.repeat(60)}\n|${'-|'.repeat(60)}\n`;
  const lefts = await site.page.evaluate(
    async ([text, more]) => {
      const boxes = () => [...document.querySelectorAll('article :is(pre, table)')];
      await markdownPage.openText(text);
      // The three code blocks and the table, in document order, each get a position of their own,
      // so a mix-up would show.
      for (const [at, left] of [0, 70, 90, 50].entries()) boxes()[at]!.scrollLeft = left;
      // The addition begins with another row for the table, which must still keep its 50, and ends
      // with a new code block, which starts at 0.
      await markdownPage.openText(text + more);
      return boxes().map(({ scrollLeft }) => scrollLeft);
    },
    [code + code + code + table, `|${'船|'.repeat(60)}\n\n${code}`] as const,
  );
  expect(lefts).toEqual([0, 70, 90, 50, 0]);
});

it('shows only the document that was asked for last', async () => {
  const file = path.join(site.folder, 'README.md');
  const shown = await site.page.evaluate(async (file) => {
    const { view } = markdownPage;
    // Both are started before either is awaited. The second overtakes the first, which then yields
    // null.
    const first = view.prepare(file, 10);
    const second = view.prepare(file, 10);
    const prepared = [await first, await second];
    const wanted = prepared[1]!;
    // Hiding the view withdraws the prepared document as well: `show` returns false, and the page
    // stays as it was.
    view.hide();
    return [prepared[0], view.show(wanted), document.body.className, view.host.hidden];
  }, file);
  expect(shown).toEqual([null, false, '', true]);
});

it('puts a large picture together from its pieces', async () => {
  // The padding takes the file past 1.2 million characters without changing the drawing. The
  // closing tag comes after it, so a picture cut short would not decode.
  const large = PICTURE.replace('</svg>', `<!--${'x'.repeat(1_200_000)}--></svg>`);
  writeFileSync(path.join(site.folder, 'large.svg'), large);
  await open('![large](large.svg)');
  const picture = site.page.locator('img');
  await picture.evaluate((image: HTMLImageElement) => image.decode());
  expect(await picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(640);
});

it('leaves a paragraph of marks to the text view, also when they are written as entities', async () => {
  // One letter with 20,000 combining accents, each written as eight plain characters; the limit
  // has to see what they decode to. Success would also give a string, and so fail the comparison
  // below.
  const failure = await site.page.evaluate(() =>
    markdownPage.openText(`a${'&#x301;'.repeat(20_000)}`).then(String, (error: Error) => error.message),
  );
  expect(failure).toBe('Markdown 结构过于复杂，请使用原文视图阅读');
});

it('gives up a document that takes seconds to parse, while the page goes on', async () => {
  const seen = await site.page.evaluate(async () => {
    const row = `${'|a'.repeat(3000)}|\n`;
    let longest = 0;
    let last = performance.now();
    // A beat every 10 ms; the longest gap between two tells how long the page was blocked.
    const watch = setInterval(() => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }, 10);
    // A header, its delimiter row and 600 rows of 3000 cells each, which makes 1.8 million cells
    // in the body.
    const text = row + row.replaceAll('a', '-') + row.repeat(600);
    const failure = await markdownPage.openText(text).then(String, (error: Error) => error.message);
    clearInterval(watch);
    return { failure, longest };
  });
  expect(seen.failure).toBe('Markdown 结构过于复杂，请使用原文视图阅读');
  expect(seen.longest).toBeLessThan(1000);
});

it('sets each block in the direction of its own script', async () => {
  await open('# سلام\n\n渡口\n\n- שלום\n- ferry');
  const directions = await site.page
    .locator('article :is(h1, p, li)')
    .evaluateAll((blocks) => blocks.map((block) => getComputedStyle(block).direction));
  // In document order. The two list items differ, so neither the list nor a neighbour decides the
  // direction of an item.
  expect(directions).toEqual(['rtl', 'ltr', 'rtl', 'ltr']);
});
