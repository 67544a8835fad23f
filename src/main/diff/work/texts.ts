/** Compares what is no line of a file: JSON by its structure, books by their paragraphs. */

import { readFile } from 'node:fs/promises';
import { packTexts } from '../../../bigfile/scan/packed-texts.ts';
import { bookLines } from '../../../core/diff/book-lines.ts';
import { compareTexts } from '../../../core/diff/comparison.ts';
import type { DiffIgnore } from '../../../core/diff/ignore.ts';
import { type CanonicalJson, canonicalJsonLines, comparedLines } from '../../../core/diff/json-as-lines.ts';
import { detectKind } from '../../../core/text/domains.ts';
import { parseByKind } from '../../../parsers/book.ts';
import { isZipKind } from '../../../parsers/kind.ts';
import { textsOfBook } from '../../files/archive.ts';
import { fileNameOf } from '../../files/names.ts';
import { readText, withFiles } from './compared-files.ts';
import { type Both, type ComparedFile, type DiffResult, type JsonNodes, resultOf } from './job.ts';
import { passedOverIn } from './passed-over.ts';
import type { Report } from './report.ts';

export function compareJson(files: Both<ComparedFile>, ignore: DiffIgnore, report: Report): DiffResult {
  const [textA, textB] = withFiles(files, (a, b) => [readText(a), readText(b)] as const);
  const [a, b] = [canonicalOf(textA), canonicalOf(textB)];
  report('align', 0, 1, 1, 0);
  const result = resultOf('json', compareTexts(comparedLines(a), comparedLines(b), ignore), {
    texts: [packTexts(a.lines), packTexts(b.lines)],
    json: [packNodes(a), packNodes(b)],
  });
  const found = textA.includes('\r') === textB.includes('\r') ? [] : (['line-ends'] as const);
  // Every summary tells of white space and the order of keys.
  return { ...result, passedOver: passedOverIn(files, result.stats, found, []) };
}

function canonicalOf(text: string): CanonicalJson {
  const result = canonicalJsonLines(text);
  if (result.ok) return result;
  throw new Error(`JSON 解析失败（${result.detail}）；可切到「按行」查看原文`);
}

function packNodes({ nodes, values }: CanonicalJson): JsonNodes {
  return {
    values,
    paths: packTexts(nodes.map(({ path }) => path)),
    places: Int32Array.from(nodes.flatMap(({ start, end, depth }) => [start, end, depth])),
  };
}

export async function compareBooks(
  [pathA, pathB]: Both<string>,
  ignore: DiffIgnore,
  report: Report,
): Promise<DiffResult> {
  const [bytesA, bytesB] = await Promise.all([readFile(pathA), readFile(pathB)]);
  const a = await linesOfBook(pathA, bytesA);
  report('read-a', 1, 1, 0, 0.5);
  const b = await linesOfBook(pathB, bytesB);
  report('align', 0, 1, 1, 0);
  return resultOf('doc', compareTexts(a.lines, b.lines, ignore), {
    texts: [packTexts(a.lines), packTexts(b.lines)],
    passedOver: bytesA.equals(bytesB) ? [] : ['looks'],
    titles: [Uint8Array.from(a.isTitle, Number), Uint8Array.from(b.isTitle, Number)],
  });
}

async function linesOfBook(path: string, archive: Uint8Array) {
  const name = fileNameOf(path);
  const kind = detectKind(name);
  if (!isZipKind(kind)) throw new Error('文档对比只支持 EPUB / Word；纯文本请与纯文本对比');
  return bookLines(parseByKind(kind, { files: await textsOfBook(archive) }, name));
}
