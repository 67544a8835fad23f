// Drawings as a page shows them, beside the same ones as the browser shows them once nothing moves any more.
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { StillDrawing } from '../../src/renderer/picture/still-drawing.ts';
import { type Markup, startMarkup } from '../markup.ts';

/** Of the page: only functions handed to `evaluate` see it. */
declare const drawings: typeof import('../../src/renderer/picture/still-drawing.ts');

let markup: Markup;
beforeAll(async () => {
  markup = await startMarkup('src/renderer/picture/still-drawing.ts', 'drawings');
});
afterAll(() => markup.close());

/**
 * The usual size is that of the canvas on which the looks are compared, so nothing is cut off.
 */
const drawing = (content: string, size = 'width="120" height="80"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${content}</svg>`;
const bar = (moves: string, look = '') =>
  drawing(`<rect id="bar" width="60" height="40" fill="blue" ${look}>${moves}</rect>`);

/**
 * The bars start at 0, 0.05 and 0.1 s and take 0.1 s each. Height and y move together, so that the
 * foot stays at 80: the second ends with height 40 at y = 40. The change of colour waits for a
 * pointer that never comes.
 */
const growing = [10, 40, 70].map((height, at) => {
  const time = `dur=".1s" begin="${at / 20}s" fill="freeze"`;
  return `<rect x="${40 * at}" y="80" width="30" height="0" fill="green">
    <animate attributeName="height" from="0" to="${height}" ${time}/>
    <animate attributeName="y" values="80;${80 - height}" ${time} calcMode="spline" keySplines=".4 0 .2 1"/>
    <set attributeName="fill" to="red" begin="mouseover" end="mouseout"/></rect>`;
});

/**
 * Each comes to rest within the second that the test waits, or waits for a press or pointer that
 * never comes. Some ends are easy to get wrong. Of two animations of one width, the one that
 * begins later wins, whatever their order in the text: 90, not 9. With a repeatCount of 1.5 the
 * bar freezes half way through its second round, at 20 10 of 40 20. What begins with a click never
 * does, nor does what hangs on it.
 */
const MOVING = {
  'a chart with tooltips': drawing(
    `<rect id="a" width="50" height="60"><set attributeName="fill" to="red" begin="click"/></rect>
    <g visibility="hidden"><path d="M0 0H99V60H0z"/><set attributeName="visibility" to="visible" begin="a.mouseover" end="a.mouseout"/></g>`,
  ),
  'bars that grow once': drawing(growing.join('')),
  'a rule of its own': bar(
    '<animate attributeName="opacity" from="0" to="1" dur=".1s" fill="freeze"/>',
    'style="opacity: 0"',
  ),
  'what ends again': bar('<set attributeName="fill" to="red" dur=".1s"/>'),
  'what begins after another': bar(
    '<set attributeName="fill" to="red" begin="a.end + 50ms"/><animate id="a" attributeName="width" to="90" dur=".1s"/>',
  ),
  'what begins after a press': bar(
    '<set attributeName="fill" to="red" begin="a.begin"/><set id="a" attributeName="width" to="90" begin="click"/>',
  ),
  'the last one of two': bar(
    '<animate attributeName="width" to="90" begin=".1s" dur=".1s" fill="freeze"/><animate attributeName="width" to="9" dur=".05s" fill="freeze"/>',
  ),
  'another element': drawing(
    '<path id="a" d="M0 0H99V60H0z"/><set href="#a" attributeName="fill" to="red" begin="00:00:00.1"/>',
  ),
  'a part of the way': bar(
    '<animateTransform attributeName="transform" type="translate" by="40 20" dur=".1s" repeatCount="1.5" fill="freeze"/>',
  ),
  'a style sheet': drawing(
    '<style>@keyframes a { from { width: 0 } } rect { animation: a .1s .1s both }</style><rect width="90" height="9"/>',
  ),
  'a look to start with': drawing(
    '<style>rect { transition: all .1s } @starting-style { rect { opacity: 0 } }</style><rect width="90" height="9"/>',
  ),
};

/**
 * It has a style sheet with fonts, colours and a selector, but nothing that moves or depends on
 * the size of the window. The width is no whole number.
 */
const BADGE = drawing(
  `<style type="text/css">text { font: 11px sans-serif; fill: rgb(255, 255, 255) } .a:not(.b) { fill: #555 }</style>
  <rect class="a" width="98.4" height="20" rx="3"/><text x="9" y="14">build</text>`,
  'width="98.4" height="20"',
);

/**
 * Nothing here needs a change, so the same bytes must come back, whatever the encoding or the
 * instructions before the drawing. The last one is encoded as UTF-16 in the page, which the mark
 * at its start asks for.
 */
const PLAIN = {
  badge: BADGE,
  'what names another encoding and its program': `<?xml version="1.0" encoding="us-ascii"?><?diagram 1?>${BADGE}`,
  'UTF-16': `\ufeff<?xml version="1.0" encoding="UTF-16"?>${BADGE}`,
};

/** How each looks in the end beside the same one that moves, and whether the page shows the very file. */
async function shown(sources: Readonly<Record<string, string>>): Promise<unknown> {
  const page = await markup.open();
  return page.evaluate(async (sources) => {
    const pixelsOf = (image: HTMLImageElement) => {
      // A fresh canvas for each image, transparent where nothing is drawn, so that transparency is
      // compared too.
      const context = new OffscreenCanvas(120, 80).getContext('2d')!;
      context.drawImage(image, 0, 0);
      return context.getImageData(0, 0, 120, 80).data;
    };
    // The units lie in the byte order of the machine; the mark at the start of the text tells a
    // reader which one that is.
    const utf16 = (text: string) =>
      new Uint8Array(Uint16Array.from(text, (letter) => letter.charCodeAt(0)).buffer);
    const files = Object.entries(sources).map(([name, source]) => ({
      name,
      bytes: source.startsWith('\ufeff') ? utf16(source) : new TextEncoder().encode(source),
    }));
    // These copies keep their movements: they are the browser's own answer, with which the still
    // ones are compared.
    const moving = await Promise.all(files.map(({ bytes }) => drawings.load(bytes)));
    // Movements wait until they are seen.
    document.body.replaceChildren(...moving);
    // The last movement ends 0.2 s after its start, so by now each has reached its final look.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    const looks = files.map(async ({ name, bytes }, at) => {
      const { naturalWidth: width, naturalHeight: height } = moving[at]!;
      // The size comes from the loaded image and not from the constants, since the badge is
      // smaller than the other drawings.
      const still = drawings.standStill(bytes, { width, height });
      const [one, other] = [moving[at]!, await drawings.load(still.bytes)].map(pixelsOf);
      // Compared byte by byte over red, green, blue and alpha; a difference of up to 2 in 255
      // passes. This inner index counts bytes, not drawings.
      const isAlike = one!.every((value, at) => Math.abs(value - other![at]!) < 3);
      // The very same array is meant, not an equal one: a copy with the same content would not
      // count as the file.
      return [name, `${isAlike ? 'alike' : 'otherwise'}${still.bytes === bytes ? ', the file' : ''}`];
    });
    return Object.fromEntries(await Promise.all(looks));
  }, sources);
}

it('shows a drawing as it is once nothing moves any more', async () => {
  const all = (sources: object, look: string) =>
    Object.fromEntries(Object.keys(sources).map((name) => [name, look]));
  // The looks are compared whole, so a moving drawing also fails if it comes back as the unchanged
  // file.
  expect(await shown({ ...MOVING, ...PLAIN })).toEqual({
    ...all(MOVING, 'alike'),
    ...all(PLAIN, 'alike, the file'),
  });
});

it('shows one moment of what never ends, at which there is something to see', async () => {
  // Three slides side by side, each 40 wide and transparent by itself: one shows only while its
  // animation makes it visible.
  const slides = (content: (at: number) => string) =>
    [0, 1, 2]
      .map((at) => `<rect x="${40 * at}" width="40" height="9" opacity="0">${content(at)}</rect>`)
      .join('');
  // Both are slide shows without end in which nothing is to be seen at the very start. In the
  // first, a, b and c set each other off in a ring of 6 s. In the second, a style sheet shows each
  // slide for about one second of three, the second and third put off by 1 s and 2 s.
  const sources = [
    slides((at) => {
      const begin = ['0s; c.end', 'a.end', 'b.end'][at];
      // Of its 2 s a slide fades in for the first third, stands for the second and fades out for
      // the last. At 0 s even the first is still transparent.
      return `<animate id="${'abc'[at]}" attributeName="opacity" values="0;1;1;0" dur="2s" begin="${begin}"/>`;
    }),
    `<style>@keyframes a { 0%, 34%, 100% { opacity: 0 } 1%, 33% { opacity: 1 } } rect { animation: a 3s infinite }
    [x="40"] { animation-delay: calc(2s - 1s) } [x="80"] { animation: a 3s steps(9, end) 2s infinite }</style>${slides(() => '')}`,
  ].map((content) => drawing(content));
  const page = await markup.open();
  const seen = await page.evaluate(
    (sources) =>
      Promise.all(
        sources.map(async (source) => {
          const still = drawings.standStill(new TextEncoder().encode(source), { width: 120, height: 80 });
          const context = new OffscreenCanvas(120, 80).getContext('2d')!;
          context.drawImage(await drawings.load(still.bytes), 0, 0);
          // The points lie in the middle of the three slides, and the fourth byte is alpha: this
          // counts the slides that can be seen.
          return [20, 60, 100].filter((x) => context.getImageData(x, 4, 1, 1).data[3]! > 0).length;
        }),
      ),
    sources,
  );
  // None would mean an empty moment, three a drawing with all slides on top of their timing.
  expect(seen).toEqual([1, 1]);
});

it('frames what may change later, in another size or on another paper', async () => {
  const rules = (text: string, attributes = '') => drawing(`<style ${attributes}>${text}</style>`);
  // The drawing is 120 wide here, so rules from 301 on do not apply yet, but may in another size;
  // the computed opacity likewise goes from 0 at 300 to 1 at 301. In the name in pieces, a comment
  // and an element split the words animation and transition, which a search through the raw text
  // would miss. The last address has a line break inside "data:", which browsers drop.
  const framed = {
    'a rule for wide windows': rules('@media (min-width: 301px) { a { opacity: 0 } }'),
    'a sheet for them': rules('a { opacity: 0 }', 'media="(min-width: 301px)"'),
    'a name in pieces': rules('a { anima<!-- -->tion: b; tran<a> </a>sition: all 1s }'),
    'a font of its own': rules('@font-face { font-family: a; src: url(data:font/woff2;base64,AA) }'),
    'a computed value': drawing('<a style="opacity: tan(atan2(100vw - 300px, 1px))"/>'),
    'a drawing within': drawing('<image href="da&#10;ta:image/svg+xml,"/>'),
  };
  // The escape \6f is the letter o, so the browser reads prefers-color-scheme, though the text
  // does not contain it.
  const dark = {
    'for dark papers': rules('@media (prefers-color-scheme: dark) { a { opacity: 0 } }'),
    'with two colours': drawing('<path fill="light-dark(red, blue)"/>'),
    'with an escape': rules('@media (prefers-c\\6flor-scheme: dark) { a { opacity: 0 } }'),
  };
  const page = await markup.open();
  const looks = await page.evaluate(
    (sources) =>
      sources.map((source) => {
        const bytes = new TextEncoder().encode(source);
        const still: StillDrawing = drawings.standStill(bytes, { width: 120, height: 80 });
        // Other bytes mean that the drawing was framed; the flag then tells whether it may look
        // different on dark paper.
        return still.bytes === bytes ? 'the file' : still.hasDarkLook ? 'two looks' : 'one look';
      }),
    Object.values({ ...framed, ...dark }),
  );
  // In the order of the sources. The sixth, the drawing within, has two looks although it stands
  // under framed: a drawing inside may have a dark look of its own.
  expect(looks).toEqual([
    'one look',
    'one look',
    'one look',
    'one look',
    'one look',
    'two looks',
    'two looks',
    'two looks',
    'two looks',
  ]);
});
