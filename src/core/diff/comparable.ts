/** Which files can be compared, and how, decided by their names. */

import { isSameFilePath } from '../project/identity.ts';
import { DOMAIN, type Domain, domainOf } from '../text/domains.ts';

/** Tables by their cells, books by their paragraphs, all else by its lines. */
export type PairMode = 'text' | 'doc' | 'table';

const NEVER: Partial<Record<Domain, string>> = {
  [DOMAIN.PDF]: 'PDF 是固定版式：没有可逐行对齐的行/段，暂不支持对比',
  [DOMAIN.IMAGE]: '图片没有可逐行对齐的行/段，暂不支持对比',
};

/** Why a file can be compared with no other; null for one that can. */
export function whyNeverCompared(path: string): string | null {
  return NEVER[domainOf(path)] ?? null;
}

/** For a pair that can't be compared a sentence that says why. */
export function modeOfPair(pathA: string, pathB: string): { mode: PairMode } | { refusal: string } {
  const [a, b] = [domainOf(pathA), domainOf(pathB)];
  const isBook = (domain: Domain) => domain === DOMAIN.EPUB || domain === DOMAIN.WORD;
  if (isSameFilePath(pathA, pathB)) return { refusal: '两个文件相同，无法对比' };
  const refusal = whyNeverCompared(pathA) ?? whyNeverCompared(pathB);
  if (refusal !== null) return { refusal };
  if (isBook(a) !== isBook(b)) return { refusal: 'EPUB / Word 目前只能与另一份 EPUB / Word 对比' };
  if (isBook(a)) return { mode: 'doc' };
  return { mode: a === DOMAIN.TABLE && b === DOMAIN.TABLE ? 'table' : 'text' };
}
