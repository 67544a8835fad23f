/**
 * For whom a save is refused: takes along all lines that were changed, wherever they stand. Some may be out of sight, and
 * others fit no line of the file any more.
 */

import { mayFail } from '../../core/app/faults.ts';
import { fmtNum } from '../../core/text/format-numbers.ts';
import { copyText } from '../dom/clipboard.ts';
import type { Offer } from './dialogs.ts';

/** Undefined where no line is left to copy. */
export function copyOffer(lines: readonly string[]): Offer | undefined {
  if (lines.length === 0) return undefined;
  const count = `${fmtNum(lines.length)} 行`;
  return {
    label: `复制改动的 ${count}`,
    act: () =>
      copyText(lines.join('\n')).then(
        () => `已复制 ${count}`,
        (error) => {
          mayFail(error);
          return '复制失败，请再试一次';
        },
      ),
  };
}
