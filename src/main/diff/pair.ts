/** How a pair of files can be compared, decided by their names, and by their beginnings whether they may be JSON. */

import type { DiffMode } from '../../bridge/families/diff.ts';
import { MAX_SOURCE_BYTES } from '../../core/diff/json-as-lines.ts';
import { DOMAIN, domainOf } from '../../core/text/domains.ts';
import { fileNameOf } from '../files/names.ts';
import type { BigFileSession } from '../files/session.ts';
import type { Both } from './work/job.ts';

/** Fails with a sentence for a pair that can't be compared. */
export function modeOfPair(paths: Both<string>): Exclude<DiffMode, 'json'> {
  const [a, b] = paths.map((path) => domainOf(fileNameOf(path))) as [string, string];
  const isBook = (domain: string) => domain === DOMAIN.EPUB || domain === DOMAIN.WORD;
  if (paths[0] === paths[1]) throw new Error('两个文件相同，无法对比');
  if (a === DOMAIN.PDF || b === DOMAIN.PDF) {
    throw new Error('PDF 是固定版式：没有可逐行对齐的行/段，暂不支持对比');
  }
  if (a === DOMAIN.IMAGE || b === DOMAIN.IMAGE) throw new Error('图片没有可逐行对齐的行/段，暂不支持对比');
  if (isBook(a) !== isBook(b)) throw new Error('EPUB / Word 目前只能与另一份 EPUB / Word 对比');
  if (isBook(a)) return 'doc';
  return a === DOMAIN.TABLE && b === DOMAIN.TABLE ? 'table' : 'text';
}

const FIRST_LINES = 8;

/** Costs next to nothing. Whether it is JSON is known once it was parsed. */
export function mayBeJson({ index }: BigFileSession): boolean {
  if (index.size > MAX_SOURCE_BYTES) return false;
  return /^\s*[{[]/.test(index.readFirstScreen(FIRST_LINES).lines.join('\n'));
}
