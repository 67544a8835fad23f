/*
 * Pins down what parseByKind returns for plain text and the messages it throws for kinds that lack
 * their texts or have another way. `read` flattens the model into nested arrays for comparing.
 */
import { expect, it } from 'vitest';
import type { ParserKind } from '../core/text/domains.ts';
import { baseName, parseByKind } from './book.ts';

/** The book's title, then its chapters with their paragraphs. */
function read(content: string): (string | string[])[] {
  const { title, chapters } = parseByKind('text', { content }, '档案.txt');
  return [title, ...chapters.map((chapter) => [chapter.title, ...chapter.paragraphs])];
}

// A heading with nothing under it is dropped, as 第 3 回 is; where no heading has text below it,
// they become paragraphs of 正文.
it.each<[content: string, book: (string | string[])[]]>([
  ['', ['档案']],
  [' \n\u3000\t\n', ['档案']],
  ['\uFEFF甲\r\n乙\r丙', ['档案', ['正文', '甲', '乙', '丙']]],
  ['甲\n 乙\n\n丙\n', ['档案', ['正文', '甲乙', '丙']]],
  [
    '序\n第十二章 雨\n甲\n乙\n第 3 回\n第一卷\n丙\n',
    ['档案', ['正文', '序'], ['第十二章 雨', '甲', '乙'], ['第一卷', '丙']],
  ],
  ['第两章\nCHAPTER 3\n#### x', ['档案', ['正文', '第两章', 'CHAPTER 3', '#### x']]],
  [
    `第一章${'长'.repeat(60)}\nchapter 1\na`,
    ['档案', ['正文', `第一章${'长'.repeat(60)}`], ['chapter 1', 'a']],
  ],
  ['第一章\n第二章', ['档案', ['正文', '第一章', '第二章']]],
  ['\n # 书\na\n## 一\nb', ['书', ['书', 'a'], ['一', 'b']]],
  ['## 一\nb', ['档案', ['一', 'b']]],
])('reads the text %j', (content, book) => {
  expect(read(content)).toEqual(book);
});

// With no `files` the two ZIP kinds get an empty map. An error need only contain the words given.
it.each<[kind: ParserKind, message: string]>([
  ['epub', '缺少 META-INF/container.xml'],
  ['docx', '缺少 word/document.xml'],
  ['doc-legacy', '另存为 .docx'],
  ['pdf', 'PdfView'],
  ['image', 'ImageView'],
])('refuses %s without its texts', (kind, message) => {
  expect(() => parseByKind(kind, {})).toThrow(message);
});

it('names a book by its file', () => {
  // A dot with nothing behind it is no extension, so `a.` stays whole.
  expect(['archive.tar.gz', 'README', 'a.', '.epub', undefined].map(baseName)).toEqual([
    'archive.tar',
    'README',
    'a.',
    '',
    '',
  ]);
});
