/** Compares what is no line of a file: JSON by its structure, books by their paragraphs. */

import type { Stretch } from '../../../bigfile/line-hashes.ts';
import type { FileSource } from '../../../bigfile/reads.ts';
import { packTexts } from '../../../bigfile/scan/packed-texts.ts';
import { type BookLines, bookLines } from '../../../core/diff/book-lines.ts';
import { compareTexts } from '../../../core/diff/comparison.ts';
import type { DiffIgnore } from '../../../core/diff/ignore.ts';
import { type CanonicalJson, canonicalJsonLines, comparedLines } from '../../../core/diff/json-as-lines.ts';
import { detectKind } from '../../../core/text/domains.ts';
import { parseByKind } from '../../../parsers/book.ts';
import { marginWords } from '../../../parsers/docx/margins.ts';
import { isZipKind } from '../../../parsers/kind.ts';
import { textsOfBook } from '../../files/archive.ts';
import { fileNameOf } from '../../files/names.ts';
import { withOrdinary } from '../../ordinary-file.ts';
import { readText, withFiles } from './compared-files.ts';
import { type Both, type ComparedFile, type DiffResult, type JsonNodes, resultOf } from './job.ts';
import { haveSameBytes, passedOverIn } from './passed-over.ts';
import type { Report } from './report.ts';

/**
 * Both texts are held in memory and parsed whole, and the canonical lines are compared, so the row
 * numbers refer to those and not to lines of the files.
 */
export function compareJson(files: Both<ComparedFile>, ignore: DiffIgnore, report: Report): DiffResult {
  const [textA, textB] = withFiles(files, (a, b) => [readText(a), readText(b)] as const);
  const [a, b] = [canonicalOf(textA), canonicalOf(textB)];
  report('align', 0, 1, 1, 0);
  // The comparison runs over `comparedLines`, while the result carries `lines` themselves, packed.
  const result = resultOf('json', compareTexts(comparedLines(a), comparedLines(b), ignore), {
    texts: [packTexts(a.lines), packTexts(b.lines)],
    json: [packNodes(a), packNodes(b)],
  });
  // One carriage return anywhere is enough to count. An escaped one inside a JSON string is a
  // backslash and an "r", and isn't found here.
  const found = textA.includes('\r') === textB.includes('\r') ? [] : (['line-ends'] as const);
  // Every summary tells of white space and the order of keys.
  return { ...result, passedOver: passedOverIn(files, result.stats, found, []) };
}

/**
 * The first text that can't be parsed ends the comparison; the message points to the mode by
 * lines.
 */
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

export function compareBooks(
  [pathA, pathB]: Both<string>,
  ignore: DiffIgnore,
  report: Report,
): Promise<DiffResult> {
  // The second file is opened inside the use of the first, because both descriptors are needed
  // again at the end to compare the bytes.
  return withOrdinary(pathA, (fileA) =>
    withOrdinary(pathB, async (fileB) => {
      // The books are unpacked one after the other, so the first one done counts as half of the
      // work.
      const a = await linesOfBook(pathA, fileA);
      report('read-a', 1, 1, 0, 0.5);
      const b = await linesOfBook(pathB, fileB);
      report('align', 0, 1, 1, 0);
      const result = resultOf('doc', compareTexts(a.lines, b.lines, ignore), {
        texts: [packTexts(a.lines), packTexts(b.lines)],
        titles: [Uint8Array.from(a.isTitle, Number), Uint8Array.from(b.isTitle, Number)],
      });
      const { added, removed, changed } = result.stats;
      // The files are read again only if no line differs, as a changed line already rules out
      // equal bytes.
      const areSame = added + removed + changed === 0 && haveSameBytes(wholeOf(fileA), wholeOf(fileB));
      const margins = a.margins === b.margins ? [] : (['margins'] as const);
      // Only text was compared, so 'looks' is told whenever the bytes aren't known to be the same,
      // even beside changed lines.
      return { ...result, passedOver: areSame ? [] : [...margins, 'looks'] };
    }),
  );
}

/**
 * Covers the whole archive from its first byte. Both sides get the same encoding, which says
 * nothing about their contents.
 */
const wholeOf = ({ fd, size }: FileSource): Stretch => ({ fd, from: 0, to: size, encoding: 'utf8' });

interface ComparedBook extends BookLines {
  /** What is said above and below its pages. */
  readonly margins: string;
}

async function linesOfBook(path: string, file: FileSource): Promise<ComparedBook> {
  const name = fileNameOf(path);
  const kind = detectKind(name);
  // Refuses by the kind found from the name, before anything is unpacked.
  if (!isZipKind(kind)) throw new Error('文档对比只支持 EPUB / Word；纯文本请与纯文本对比');
  const files = await textsOfBook(file);
  // Other kinds get '', so two EPUB books don't differ in their margins.
  const margins = kind === 'docx' ? marginWords(new Map(Object.entries(files))) : '';
  return { ...bookLines(parseByKind(kind, { files }, name)), margins };
}
