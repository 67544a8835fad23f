// What stands beside a book's text, as it is set: it adds no character, whatever lies over it.
import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import type { ParagraphLook } from '../../src/core/book/document.ts';
import { sweep } from '../fog/browser.ts';
import { seenLines } from './seen.ts';
import { bookSite } from './site.ts';

const site = bookSite();
let page: Page;
beforeEach(async () => {
  page = await site.open();
});

const open = (...rows: readonly (readonly [text: string, look?: ParagraphLook, asset?: string])[]) =>
  page.evaluate((rows) => {
    const chapter = {
      title: '一',
      paragraphs: rows.map(([text]) => text),
      kinds: rows.map(([, , asset]) => (asset ? ('fig' as const) : ('p' as const))),
      assets: rows.map(([, , asset]) => asset ?? null),
      looks: rows.map(([, look = null]) => look),
    };
    book.open({ title: '', chapters: [chapter] });
  }, rows);
const boxes = (selector: string) =>
  page.evaluate(
    (selector) =>
      [...document.querySelectorAll(`#content .on ${selector}`)].map((element) => {
        const { left, right, top, bottom, height } = element.getBoundingClientRect();
        return { left, right, top, bottom, height };
      }),
    selector,
  );

it('sets a text with its lines, readings, formulas and pictures, under marks and under fog', async () => {
  const text = '春(chūn)眠10 8x2床前明月光， 疑是地上霜。';
  const source =
    '<math><mfenced open="["><mi onclick="a()">x</mi><mn>2</mn></mfenced><script>a()</script></math>';
  await open([
    text,
    {
      spans: [
        { start: 0, end: 7, kind: 'ruby' },
        { start: 1, end: 2, kind: 'rp' },
        { start: 2, end: 6, kind: 'rt' },
        { start: 6, end: 7, kind: 'rp' },
        { start: 11, end: 12, kind: 'sup' },
        { start: 12, end: 14, kind: 'math', source },
      ],
      breaks: [{ at: 21, lines: 2, indent: 3 }],
      pictures: [{ at: 8, asset: '40x40', alt: '喆', isSmall: true }],
    },
  ]);
  const set = () =>
    page.evaluate(() => {
      const paragraph = document.querySelector('#content .on p')!;
      const shape = (node: Node): string =>
        node instanceof Element
          ? `<${node.localName}>${[...node.childNodes].map(shape).join('')}`
          : (node.textContent ?? '');
      const bare = paragraph.cloneNode(true) as Element;
      for (const piece of bare.querySelectorAll('mark, [class^="fog-"]'))
        piece.replaceWith(...piece.childNodes);
      const { innerHTML } = paragraph.querySelector('.formula')!.shadowRoot!;
      return [paragraph.textContent, shape(bare), innerHTML];
    });
  const plain = await set();
  expect(plain).toEqual([
    text,
    '<p><ruby>春<rp>(<rt>chūn<rp>)眠<span><img>10 <sup>8<span>x2床前明月光， <br><br><span>疑是地上霜。',
    '<math><mrow><mo>[</mo><mi>x</mi><mo>,</mo><mn>2</mn><mo>)</mo></mrow></math>',
  ]);
  await page.evaluate(() => {
    const place = { chapter: 0, paragraph: 0 };
    book.view.setAnnotations([{ id: 'a', ...place, start: 0, end: 16, type: 'highlight' }]);
  });
  expect(await set()).toEqual(plain);
  await page.evaluate(() => {
    book.view.setOptions({ fog: 'on', fogGrain: 'char' });
    book.view.revealAt(0, 0, 4, 13);
  });
  expect(await set()).toEqual(plain);
});

it('sets the lines of a long paragraph in blocks, each where it would stand as a paragraph', async () => {
  const lines = Array.from({ length: 400 }, (_, at) => `第${at}行，渡口的灯还亮着。`.repeat(1 + (at % 4)));
  const breaks = lines.slice(1).map((_, at) => ({
    at: lines.slice(0, at + 1).join(' ').length + 1,
    lines: 1,
    indent: 0,
  }));
  /** Where each begins, and what a person copies. */
  const seen = () =>
    page.evaluate(() => {
      const flow = document.querySelector('#content .on .flow')!;
      const range = document.createRange();
      range.selectNodeContents(flow);
      const places = [...range.getClientRects()].flatMap(({ left, top, width }) =>
        width > 0 && width < 700 ? `${Math.round(left)} ${Math.round(top)}` : [],
      );
      document.getSelection()!.selectAllChildren(flow);
      return { places: new Set(places), text: String(document.getSelection()) };
    });
  await open(...lines.map((line) => [line] as const));
  const apart = await seen();
  await open([lines.join(' '), { breaks }]);
  expect(await page.locator('#content .lines').count()).toBeGreaterThan(3);
  const together = await seen();
  expect(together.places).toEqual(apart.places);
  expect(together.text.replaceAll(' \n', '\n')).toContain(lines.join('\n'));
});

it('shows at once whatever a book wants of one paragraph', async () => {
  const count = 8000;
  const spans = Array.from({ length: count }, (_, at) => ({
    start: at,
    end: 2 * count - at,
    kind: 'sup' as const,
  }));
  const pictures = Array.from({ length: count }, (_, at) => ({ at, asset: '9x9', alt: '', isSmall: true }));
  const text = '字'.repeat(2 * count);
  await open([text, { spans }], [text, { pictures }]);
  const [nested, , glyphs] = await page.evaluate(() => [
    document.querySelectorAll('#content sup').length,
    book.view.gotoPage(1),
    document.querySelectorAll('#content .glyph').length,
  ]);
  expect([nested, glyphs]).toEqual([20, 2000]);
  expect(await page.locator('#content [data-p]').allTextContents()).toEqual([text, text]);
});

it('clears a formula of its fog where the pointer passes', async () => {
  const source = '<math display="block"><mfrac><mi>x</mi><mn>2</mn></mfrac></math>';
  await open(['x2', { spans: [{ start: 0, end: 2, kind: 'math', source }] }]);
  await page.evaluate(() => book.view.setOptions({ fog: 'on', fogGrain: 'char' }));
  const veils = () => page.locator('#content .fog-veil').count();
  expect(await veils()).toBeGreaterThan(0);
  const { left, right, top, bottom } = (await boxes('.formula'))[0]!;
  await sweep(page, [left, (top + bottom) / 2], [right, (top + bottom) / 2]);
  expect(await veils()).toBe(0);
});

it('fits a wide formula into its column, and shows one whole that would be too small there', async () => {
  const formula = (terms: number) => {
    const source = `<math display="block">${'<mi>x</mi><mo>+</mo>'.repeat(terms)}<mi>x</mi></math>`;
    return ['x', { spans: [{ start: 0, end: 1, kind: 'math', source }] }] as const;
  };
  await open(formula(3), formula(28), formula(90));
  const seen = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('#content .formula')].map((host) => {
        const parts = document.createRange();
        parts.selectNodeContents(host.shadowRoot!.firstElementChild!);
        const { width } = parts.getBoundingClientRect();
        const size = Number.parseFloat(getComputedStyle(host).fontSize);
        return { size, isWhole: width <= host.parentElement!.clientWidth };
      }),
    );
  const [narrow, wide, widest] = await seen();
  expect([narrow!.size, narrow!.isWhole, wide!.isWhole, widest!.isWhole]).toEqual([19, true, true, false]);
  expect(wide!.size).toBeLessThan(19);
  expect(widest!.size).toBeGreaterThan(11);
  await page.evaluate(() => book.view.repaint([...document.querySelectorAll<HTMLElement>('#content p')]));
  expect(await seen()).toEqual([narrow, wide, widest]);
  await page.locator('.formula').nth(2).click();
  expect(await page.locator('#closer-look .formula').isVisible()).toBe(true);
});

it('fits a high formula into its page', async () => {
  const rows = '<mtr><mtd><mi>x</mi></mtd></mtr>'.repeat(30);
  const source = `<math display="block"><mtable>${rows}</mtable></math>`;
  await open(['甲'], ['x', { spans: [{ start: 0, end: 1, kind: 'math', source }] }]);
  await page.evaluate(() => book.view.revealParagraph(0, 1));
  const [whole, last] = await page.evaluate(() => {
    const formula = document.querySelector('#content .formula')!.shadowRoot!;
    return [document.querySelector('#content')!, formula.querySelector('mtr:last-child')!].map(
      (element) => element.getBoundingClientRect().bottom,
    );
  });
  expect(last).toBeLessThanOrEqual(whole!);
  expect(last).toBeGreaterThan(0.8 * whole!);
});

it('keeps a picture in its line as high as that, and a large one between two lines', async () => {
  await open(
    ['他姓'],
    ['', { joins: 'line' }, '60x60'],
    ['，名三。', { joins: 'line' }],
    ['后来'],
    ['', { joins: 'line' }, '500x300'],
    ['他走了。', { joins: 'line' }],
    ['长卷', { pictures: [{ at: 1, asset: '30x400', alt: '', isSmall: true }] }],
  );
  await page.locator('.on img[src]').nth(1).waitFor();
  await expect.poll(async () => (await boxes('.fig-wrap'))[0]?.height).toBe(300);
  const [name, glyph, rest, later, , gone] = await boxes('p');
  const [picture] = await boxes('.glyph');
  expect([name!.top, glyph!.left, rest!.left]).toEqual([rest!.top, name!.right, picture!.right]);
  expect(picture!.height).toBeLessThan(32);
  expect(later!.top - name!.top).toBe(32);
  expect(gone!.top).toBeGreaterThan(later!.bottom + 300);
  await page.evaluate(() => book.view.revealParagraph(0, 6));
  await expect.poll(async () => (await boxes('.glyph'))[1]!.height).toBe(400);
});

it('draws a picture smaller where it nearly fits the rest of its page, and no other', async () => {
  const heading = 6;
  await open(['甲']);
  const lines = await page.evaluate(() => document.querySelector('#content')!.clientHeight / 32);
  /** With so many lines left below the text, of the eleven that the picture takes. */
  const openWith = async (left: number) => {
    const text = Array.from({ length: lines - heading - left }, () => ['甲'] as const);
    await open(...text, ['', {}, '300x320']);
    await page.locator('.on img[src]').waitFor();
  };
  const seen = async () => [
    await page.evaluate(() => book.view.pages),
    (await boxes('.fig-wrap'))[0]!.height,
  ];
  await openWith(9);
  const [pages, height] = await seen();
  expect(pages).toBe(1);
  expect(height).toBeGreaterThan(240);
  expect(height).toBeLessThan(280);
  const { width, height: windowHeight } = page.viewportSize()!;
  await page.setViewportSize({ width, height: windowHeight + 96 });
  await expect.poll(seen).toEqual([1, 320]);
  await page.setViewportSize({ width, height: windowHeight });
  await openWith(7);
  expect(await seen()).toEqual([2, 320]);
});

it('keeps the place of a drawing until it has been tried', async () => {
  const root = '<svg xmlns="http://www.w3.org/2000/svg" height="75.3pt" viewBox="0 0 400 200">';
  await open(
    ['甲'],
    ['', {}, `data:image/svg+xml,${encodeURIComponent(`<!-- a --> ${root}<path/></svg>`)}`],
    ['乙'],
  );
  const seen = async () => [(await boxes('.fig-wrap'))[0]!.height, (await boxes('p'))[2]!.top];
  await expect.poll(async () => (await seen())[0]).toBe(100);
  const named = await seen();
  await page.evaluate(() => book.trials[0]!({ width: 201, height: 100, bytes: 0 }));
  await page.locator('.on img[src]').waitFor();
  expect(await seen()).toEqual(named);
});

it('keeps a picture on one page with its caption, below it or above', async () => {
  await open(['甲']);
  const lines = await page.evaluate(() => document.querySelector('#content')!.clientHeight / 32);
  const picture = ['', {}, '300x320'] as const;
  const caption = [`圖 1-2 ${'渡口的船家。'.repeat(20)}`] as const;
  /** Of the picture, its caption and what else there is, with so many lines left below the text. */
  const columns = async (left: number, ...rows: readonly (typeof picture | readonly [string])[]) => {
    const text = Array.from({ length: lines - 6 - left }, () => ['甲'] as const);
    await open(...text, ...rows);
    await page.locator('.on img[src]').first().waitFor();
    return (await boxes('p')).slice(text.length).map((box) => box.left);
  };
  for (let left = 8; left < 14; left++) {
    const [one, below] = await columns(left, picture, caption);
    expect(below, `${left} lines left`).toBe(one);
    const [first, second, third, fourth] = await columns(left, ['圖 1'], picture, ['圖 2'], picture);
    expect([first, third], `${left} lines left`).toEqual([second, fourth]);
  }
});

it('sets signs in their line whatever their files hold, veils and marks them with its text, and shows their notes', async () => {
  const sign = (sign: 'character' | 'note') => ({ joins: 'line', sign }) as const;
  await open(
    ['他姓'],
    ['', sign('character'), '400x400'],
    ['', { joins: 'line' }, '60x60'],
    ['，名三。老人说过', { joins: 'line' }],
    ['渡口的船家。', sign('note'), '300x300'],
    ['，雪停了。', { joins: 'line' }],
  );
  await page.locator('.on img[src]').nth(2).waitFor();
  const [name, , , , , last] = await boxes('p');
  expect(last!.top).toBe(name!.top);
  expect((await boxes('.glyph')).every(({ height }) => height < 32)).toBe(true);

  await page.locator('.on .glyph').nth(2).click();
  expect(await page.locator('#footnote').textContent()).toBe('渡口的船家。');
  await page.keyboard.press('Escape');

  const marked = await page.evaluate(() => {
    const text = (at: number) => document.querySelector(`.on [data-p="${at}"]`)!.firstChild!;
    document.getSelection()!.setBaseAndExtent(text(0), 1, text(3), 3);
    book.mark('highlight');
    return book.view.annotations.map(({ paragraph, start, end }) => [paragraph, start, end]);
  });
  expect(marked).toEqual([
    [0, 1, 2],
    [3, 0, 3],
  ]);

  const veiled = () => page.locator('.on .fog-veil .glyph').count();
  await page.evaluate(() => book.view.setOptions({ fog: 'on' }));
  expect(await veiled()).toBe(3);
  await page.evaluate(() => book.view.revealAt(0, 0));
  expect(await veiled()).toBe(1);
});

it('sets cells side by side, quotations in, scenes apart, and each script in its direction', async () => {
  await open(
    ['年份'],
    ['数量', { joins: 'cell' }],
    ['引文', { inset: 1 }],
    ['另一场', { isApart: true }],
    ['سلام'],
  );
  const [year, count, quotation, scene] = await boxes('p');
  expect([count!.top, count!.left - year!.right]).toEqual([year!.top, 38]);
  expect([quotation!.left - scene!.left, scene!.top - quotation!.bottom]).toEqual([38, 32]);
  const [arabic] = await page.evaluate(() => {
    const range = document.createRange();
    const paragraph = document.querySelector('#content [data-p="4"]')!;
    range.selectNodeContents(paragraph);
    return [paragraph.getBoundingClientRect().right - range.getBoundingClientRect().right];
  });
  expect(arabic).toBe(38);
});

it('strikes words out, and no stroke is seen through the fog', async () => {
  await open(['租金 30008000 元', { spans: [{ start: 3, end: 7, kind: 's' }] }]);
  const struck = page.locator('#content .on s');
  expect(await struck.allTextContents()).toEqual(['3000']);
  await page.evaluate(() => book.view.setOptions({ fog: 'on', fogGrain: 'char' }));
  await page.evaluate(() => book.view.revealAt(0, 0, 0, 5));
  const strokes = await struck.evaluateAll((all) =>
    all.map((each) => [each.textContent, getComputedStyle(each).textDecorationColor === 'rgba(0, 0, 0, 0)']),
  );
  expect(strokes).toEqual([
    ['30', false],
    ['00', true],
  ]);
});

it('keeps the same room between all cells of a row, whether one is a sign, empty, or left blank', async () => {
  await open(
    ['付款 ☑', { spans: [{ start: 2, end: 3, kind: 'gap' }] }],
    ['现金', { joins: 'cell' }],
    ['500', { joins: 'cell', emptyCells: [true, false].map((hasDash) => ({ at: 0, hasDash })) }],
  );
  expect(await page.locator('#content .on p').allTextContents()).toEqual(['付款 ☑', '现金', '500']);
  const rooms = await page.evaluate(() => {
    const [paid, cash, amount] = [...document.querySelectorAll('#content .on p')];
    const words = (node: Node) => {
      const range = document.createRange();
      range.selectNodeContents(node);
      return range.getBoundingClientRect();
    };
    const emptyCells = [...amount!.querySelectorAll('.empty-cell')].map((cell) =>
      cell.getBoundingClientRect(),
    );
    const cells = [paid!.firstChild!, paid!.lastChild!, cash!.firstChild!].map(words);
    const all = [...cells, ...emptyCells, words(amount!.lastChild!)];
    return all.slice(1).map(({ left }, at) => Math.round((left - all[at]!.right) / 2));
  });
  expect(rooms).toEqual([19, 19, 19, 19, 19]);
});

it('finds the page of a character that is not drawn', async () => {
  const text = `${'字'.repeat(3000)}(x)字`;
  await open([
    text,
    {
      spans: [
        { start: 3000, end: 3003, kind: 'ruby' },
        { start: 3000, end: 3003, kind: 'rp' },
      ],
    },
  ]);
  await page.evaluate(() => book.view.reveal({ chapter: 0, paragraph: 0, offset: 3001 }));
  const [shown, last] = await page.evaluate(() => {
    const { page } = book.view;
    book.view.reveal({ chapter: 0, paragraph: 0, offset: 2999 });
    return [page, book.view.page];
  });
  expect([shown! > 0, shown]).toEqual([true, last]);
});

it('sets English within a Chinese book with quotation marks of its own width, and leaves its lines ragged', async () => {
  const english = '“The ferry is late,” he said. '.repeat(12).trim();
  await open(['“渡船晚了。”他说。'.repeat(12)], [english]);
  const [chinese, latin] = await page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('#content .on p')].map((paragraph) => {
      const range = document.createRange();
      range.setStart(paragraph.firstChild!, 0);
      range.setEnd(paragraph.firstChild!, 1);
      const { fontFamily, textAlign, textIndent } = getComputedStyle(paragraph);
      return { mark: range.getBoundingClientRect().width, textAlign, as: [fontFamily, textIndent] };
    }),
  );
  expect(latin!.mark).toBeLessThan(0.6 * chinese!.mark);
  expect([chinese!.textAlign, latin!.textAlign]).toEqual(['justify', 'start']);
  expect(latin!.as).toEqual(chinese!.as);
});

it('sets the Chinese cells of a row as such, whatever language it begins in, and a title in its direction', async () => {
  await page.evaluate(() => {
    const paragraphs = ['甲', '它，它', 'Key', '它，它', 'Key', '12'];
    const looks = paragraphs.map((_, at) => (at % 2 === 0 ? null : { joins: 'cell' as const }));
    book.open({ title: '', chapters: [{ title: 'שלום!', paragraphs, looks }] });
  });
  const [wide, besideKey, mark, letter] = await page.evaluate(() => {
    const range = document.createRange();
    const boxAt = (selector: string, at: number) => {
      const text = document.querySelector(`#content .on ${selector}`)!.firstChild!;
      range.setStart(text, at);
      range.setEnd(text, at + 1);
      return range.getBoundingClientRect();
    };
    const commas = ['[data-p="1"]', '[data-p="3"]'].map((cell) => boxAt(cell, 1).width);
    return [...commas, boxAt('h2', 4).left, boxAt('h2', 0).left];
  });
  expect(besideKey).toBe(wide);
  expect(mark).toBeLessThan(letter!);
  expect(await page.locator('#content .one-line:lang(en)').allTextContents()).toEqual(['Key12']);
});

it('leaves no room for what the book hides', async () => {
  const hidden = (length: number): ParagraphLook => {
    return { isHidden: true, spans: [{ start: 0, end: length, kind: 'hidden' }] };
  };
  await open(['甲'], ['十二', hidden(2)], ['', hidden(0), '40x40'], ['乙']);
  const [first, text, picture, next] = await boxes('p');
  expect([text!.height, picture!.height, next!.top]).toEqual([0, 0, first!.bottom]);
  expect(await page.locator('#content .on p').allTextContents()).toEqual(['甲', '十二', '', '乙']);
  expect(await page.locator('#content .on img').count()).toBe(0);
});

it('draws a paragraph as the title that says the same, and centres what is centred in English', async () => {
  await page.evaluate(() => {
    const looks = [{ isAboveTitle: true }, { isTitle: true, number: '2.' }, null, null, null];
    const text = 'The ferry was late. '.repeat(30).trim();
    const paragraphs = ['Part One', 'The Ball', 'A section', text, '* * *'];
    const kinds = ['h2', 'p', 'h2', 'p', 'p'] as const;
    book.open({ title: '', chapters: [{ title: '2. The Ball', paragraphs, kinds, looks }] });
  });
  expect(await page.locator('#content .chapter').allTextContents()).toEqual(['Part One', '2.', 'The Ball']);
  const areCentred = (selector: string) =>
    page.evaluate(
      (selector) =>
        [...document.querySelectorAll(`#content .on ${selector}`)].map((text) => {
          const range = document.createRange();
          range.selectNodeContents(text);
          const [own, page] = [range.getBoundingClientRect(), text.closest('.flow')!.getBoundingClientRect()];
          // The space behind the last letter counts for its width.
          return Math.abs(own.left + own.right - page.left - page.right) < 2;
        }),
      selector,
    );
  expect(await areCentred(':is(.sec, .scene-break)')).toEqual([true, true]);
  expect((await seenLines(page))[3]!.length).toBeGreaterThan(1);
  await page.evaluate(() => {
    const title = 'The Ferry\nChapter 2: The Ball';
    book.open({ title: '', chapters: [{ title, paragraphs: ['The ferry was late.'] }] });
  });
  expect(await areCentred(':is(.heading-line, .chapter-number)')).toEqual([true, true, true]);
});

it('raises the numbers of notes in a title', async () => {
  await page.evaluate(() => {
    const titleReferences = [{ start: 2, end: 2, note: { chapter: 0, from: 1, to: 2 } }];
    const chapter = { title: '租金与押金', titleReferences, paragraphs: ['文', '[7] 注'] };
    book.open({ title: '', chapters: [chapter] });
  });
  const number = page.locator('#content h2 .note-number');
  expect(await number.getAttribute('data-mark')).toBe('7');
  expect(await number.evaluate(({ previousSibling }) => previousSibling?.textContent)).toBe('租金');
});
