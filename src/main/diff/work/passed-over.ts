/** In what two files of lines differ beside their changes. "The same" is only said alone of files with the same bytes. */

import { type CommonEnds, commonEnds } from '../../../bigfile/common-ends.ts';
import type { Stretch } from '../../../bigfile/line-hashes.ts';
import { endsWithLineFeed } from '../../../bigfile/reads.ts';
import type { PassedOver } from '../../../core/diff/passed-over.ts';
import type { DiffStats } from '../../../core/diff/rows.ts';
import { withFiles } from './compared-files.ts';
import type { Both, ComparedFile } from './job.ts';

/**
 * `found` while comparing; `possible` is told where something is different and nothing of it was found. `areSame`: whether
 * the bytes are, where that is known.
 */
export function passedOverIn(
  files: Both<ComparedFile>,
  { added, removed, changed }: DiffStats,
  found: readonly PassedOver[],
  possible: readonly PassedOver[],
  areSame: boolean | undefined = undefined,
): readonly PassedOver[] {
  const [a, b] = files;
  const haveSameRows = added + removed + changed === 0;
  const hasOtherEncoding = a.encoding !== b.encoding;
  const mayBeSame = haveSameRows || hasOtherEncoding;
  if (mayBeSame && (areSame ?? (a.size === b.size && withFiles(files, haveSameBytes)))) return [];
  const all = hasOtherEncoding ? [...found, 'encoding' as const] : found;
  if (all.length > 0 || !haveSameRows) return all;
  return withFiles(files, (a, b) => hasOpenEnd(a) !== hasOpenEnd(b)) ? ['line-ends'] : possible;
}

/** The last line has no line feed. */
export const hasOpenEnd = ({ fd, from, to }: Stretch) => to > from && !endsWithLineFeed({ fd, size: to });

export function haveSameBytes(a: Stretch, b: Stretch): boolean {
  if (a.to !== b.to) return false;
  const rest = commonEnds(a, b, () => {});
  return isAllCommon(a, b, rest);
}

/** Whether nothing is left between the common ends of two files, and nothing stands before their texts. */
export function isAllCommon(a: Stretch, b: Stretch, rest: Pick<CommonEnds, 'a' | 'b'>): boolean {
  const sizeOf = ({ from, to }: Stretch) => to - from;
  return a.from === b.from && a.to === b.to && sizeOf(rest.a) + sizeOf(rest.b) === 0;
}
