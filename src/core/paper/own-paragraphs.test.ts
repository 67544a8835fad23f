/*
 * Builds texts with known line breaks and indents and checks what `ownParagraphsOf` concludes from
 * them. `broken` makes lines filled to a width, `tale` makes a line of each paragraph, and `many`
 * repeats a paragraph often enough to count as evidence.
 */
import { expect, it } from 'vitest';
import { ownParagraphsOf } from './own-paragraphs.ts';

const CHINESE = '雪是从傍晚开始下的，落在瓦上便没了声息，院子里已经白了一层，灯下的人还没有睡。'.repeat(4);
const ENGLISH = 'The lamp burned low, and the wind went round the house without an answer. '.repeat(5);

/** Broken at a width, as by hand; a word goes over whole. */
function broken(text: string, columns: number, indent = ''): string[] {
  // A word keeps its following space; any other character stands alone. `trimEnd` below lets that
  // space hang over the edge.
  const pieces = text.match(/[!-~]+ ?|[^!-~]/g) ?? [];
  const lines = [indent];
  for (const piece of pieces) {
    const width = (line: string) => [...line].reduce((sum, char) => sum + (char > '\u2e80' ? 2 : 1), 0);
    if (width(lines.at(-1)! + piece.trimEnd()) > columns) lines.push('');
    lines[lines.length - 1] += piece;
  }
  return lines;
}

const many = (paragraph: readonly string[]) => Array.from({ length: 12 }, () => paragraph).flat();
/** Paragraphs of every length, as in a tale. */
const tale = (indent: string) =>
  Array.from({ length: 40 }, (_, at) => indent + CHINESE.slice(0, 8 + ((at * 37) % 120)));

// English lines end short of 72 by the word that didn't fit, so the mail is accepted within 5 of
// 70. The 180 chapter names do share a width, but more than a tenth of the 220 lines are wider,
// which rules it out. In the letter 3 of 5 paragraphs are indented.
it.each([
  ['broken lines behind an indent', many(broken(CHINESE, 72, '　　')), [72, true]],
  ['broken lines between blank ones', many([...broken(CHINESE, 60), '']), [60, false]],
  ['a mail', many([...broken(ENGLISH, 72), '']), [expect.closeTo(70, -1), false]],
  ['verse', many(['床前明月光，', '疑是地上霜。', '举头望明月，', '低头思故乡。', '']), [12, false]],
  ['paragraphs', tale(''), [null, false]],
  ['indented paragraphs', ['渡口', '', ...tale('　　')], [null, true]],
  ['paragraphs between blank lines', tale('').flatMap((line) => [line, '']), [null, false]],
  ['a letter', ['亲爱的朋友：', '', ...tale('  ').slice(0, 3), '', '你的老张'], [null, true]],
  [
    'a novel behind a list of its chapters',
    [...Array<string>(180).fill('第一章　山雨欲来'), ...tale('')],
    [null, false],
  ],
  ['nothing', [], [null, false]],
])('knows %s', (_, lines, [filled, isIndented]) => {
  expect(ownParagraphsOf(lines)).toEqual({ filled, isIndented });
});
