/*
 * Runs queries against one made-up page and checks both answers of the search, whether the page
 * holds the words and which of its pieces are to be marked. `piecesOf` turns the text of a page
 * into pieces as a file would cut them, `printedText` joins these into one comparable text, and
 * `wordsOf` brings the query into the same form. `holds` and `placesOf` then walk the same
 * matches, so a page that is found is also marked.
 */
import { expect, it } from 'vitest';
import { holds, type Piece, type Place, placesOf, printedText, wordsOf } from './printed-words.ts';

/** `|` parts the pieces of a line. */
const piecesOf = (page: string): readonly Piece[] =>
  page
    .split('\n')
    .flatMap((line) => [
      ...line.split('|').map((str) => ({ str, hasEOL: false })),
      { str: '', hasEOL: true },
    ]);

/**
 * The line breaks, the bars and the blanks between two bars matter as much as the words: each
 * query below leans on one such spot, and a reflowed line would change what is tested.
 */
const PAGE = `A written notice of 
termination is due. An early termi-
nation is rare in long-
term contracts. 1380013
8000
第一条　租期：租金按
季支付，使用 Windows
系统登记。| |学号：| |91510684
⽤⼾⻚⾯ ⽤用⼾户⻚页⾯面|，第|12|章，ＰＤＦ| 版 ￥２０
k¨onnen M|¨|uller M ¨uller na¨ıve Fran¸|cois Montre´al
The \`input\` of e\ufb03cient grep by Ｗｅｉ Ｌｉｎ
“Don’t”, he said, „no“, 'it's f′(x)' 3| |6
2| |5 is on-
ly odd. 発 ０ ５ ２ ７ 第３号| |６４| |８２ 仅７
０年
\ufedf\ufee0\ufedc\ufe98\ufe8e\ufe8f`;

// Up to four letters or digits count as short and may run over the end of a line only with a
// hyphen: "on-" and "ly" give "only", while 6 and 2 in two rows don't give 62. The eleven digits
// of 13800138000 need no hyphen. Blanks inside a piece let ０ ５ ２ ７ match 0527, but a blank piece
// between ６４ and ８２ keeps 6482 apart.
it.each([
  ['over the end of a line', 'Notice of Termination', true],
  ['in other case, with other blanks', '  notice  OF termination ', true],
  ['that a hyphen divides', 'early termination is', true],
  ['with a hyphen of their own at the end of a line', 'long-term', true],
  ['that a line breaks off, as in a narrow cell', '13800138000', true],
  ['over a line between Chinese characters', '租金按季支付', true],
  ['beside a Chinese character, with a blank', '使用 Windows 系统', true],
  ['and without one', '使用windows系统', true],
  ['with a wide blank', '第一条 租期', true],
  ['beside a sign of full width, with blanks in the file', '学号：91510684', true],
  ['without the blank between two words', 'writtennotice', false],
  ['with a blank in a word', 'no tice', false],
  ['that the file writes with radicals', '用户页面', true],
  ['and with both', '用户页面，第12章', true],
  ['typed with radicals', '季⽀付', true],
  ['with letters of other widths', 'PDF版', true],
  ['typed with them', 'Ｗｉｎｄｏｗｓ', true],
  ['of such letters with a blank between them', 'Wei Lin', true],
  ['with joined letters', 'efficient', true],
  ['with the forms of Arabic letters', 'للكتاب', true],
  ['with accents apart from their letters', 'können müller', true],
  ['with a blank before the accent', 'müller müller', true],
  ['with an accent over an ı', 'naïve', true],
  ['with a mark under or behind its letter', 'François Montréal', true],
  ['typed with accents apart', 'ko\u0308nnen', true],
  ['without their accents', 'konnen', false],
  ['between signs that are accents elsewhere', 'input', true],
  ['with these signs', 'the `input`', true],
  ['with a number in a ring', '①', false],
  ['with typed quotes', `"don't", he said, "no"`, true],
  ['with printed quotes', '‘it’s f’(x)’', true],
  ['of full width with room between the digits', '0527', true],
  ['typed with this room', '５ 27', true],
  ['of full width in two columns', '6482', false],
  ['of full width at the end of a line within Chinese text', '70', true],
  ['of a few digits in two rows', '62', false],
  ['of a few letters that a hyphen divides', 'only', true],
  ['of nothing but blanks', ' ', false],
])('finds words %s', (_, query, isFound) => {
  expect(holds(printedText(piecesOf(PAGE)).text, wordsOf(query))).toBe(isFound);
});

it.each([
  ['the piece that holds them', 'early', ['termination is due. An early termi-']],
  ['all their pieces in a line', '第12章', ['，第|12|章，ＰＤＦ']],
  ['both lines when they go on in the next one', '按季', ['第一条　租期：租金按|季支付，使用 Windows']],
  [
    'each place, and one piece only once',
    'term',
    ['termination is due. An early termi-', 'term contracts. 1380013'],
  ],
])('marks %s', (_, query, marked) => {
  const pieces = piecesOf(PAGE);
  const places = placesOf(printedText(pieces), wordsOf(query));
  // Empty pieces, such as the ends of lines, are left out, so that a place over two lines shows
  // one bar between them.
  const textOf = ({ from, to }: Place) =>
    pieces
      .slice(from, to)
      .flatMap(({ str }) => str || [])
      .join('|');
  expect(places.map(textOf)).toEqual(marked);
});

it('finds a whole page that was pasted, and marks all of it', () => {
  const pieces = Array.from({ length: 400 }, (_, i) => ({
    str: `This is line ${i} of the page.`,
    hasEOL: true,
  }));
  // These 11,889 characters make 119 expressions of at most 100 each. Each blank of the query has
  // to match the line break that stands there in the page.
  const page = pieces.map(({ str }) => str).join(' ');
  const marked = (query: string) => placesOf(printedText(pieces), wordsOf(query));
  expect(marked(page)).toEqual([{ from: 0, to: 400 }]);
  // Every expression but the last still matches here; one that fails discards the whole stretch.
  expect(marked(`${page} More`)).toEqual([]);
});
