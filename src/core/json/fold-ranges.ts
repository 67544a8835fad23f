/**
 * Folds of formatted JSON, from the nesting levels of its view lines alone. A fold hides lines and never removes or
 * renumbers them. One pass over the lines, however deep they nest.
 */

export interface FoldRanges {
  /** By view line: whether the line heads a fold. */
  readonly foldable: readonly boolean[];
  /** By view line: the last line that folding it hides; −1 for a line that heads no fold. */
  readonly endOf: readonly number[];
  /** By view line: how many lines folding it hides. */
  readonly childCount: readonly number[];
}

/** A line heads a fold when the next one is deeper; the fold ends before the next line that is not. */
export function foldRanges(depths: readonly number[]): FoldRanges {
  const total = depths.length;
  const foldable = new Array<boolean>(total).fill(false);
  const endOf = new Array<number>(total).fill(-1);
  const childCount = new Array<number>(total).fill(0);
  /** Heads whose fold has not ended, each deeper than the one before. */
  const open: number[] = [];
  for (let line = 0; line <= total; line++) {
    const depth = depths[line] ?? Number.NEGATIVE_INFINITY;
    while (open.length > 0 && depths[open.at(-1)!]! >= depth) {
      const head = open.pop()!;
      foldable[head] = true;
      endOf[head] = line - 1;
      childCount[head] = line - 1 - head;
    }
    if (line + 1 < total && depths[line + 1]! > depth) open.push(line);
  }
  return { foldable, endOf, childCount };
}

/** Whether each of `total` view lines shows. A collapsed head inside a collapsed fold waits for the outer one. */
export function visibleLines(
  collapsed: ReadonlySet<number>,
  { endOf }: Pick<FoldRanges, 'endOf'>,
  total: number,
): boolean[] {
  const visible = new Array<boolean>(Math.max(0, total)).fill(true);
  if (collapsed.size === 0) return visible;
  for (let line = 0; line < visible.length; line++) {
    const end = collapsed.has(line) ? endOf[line]! : -1;
    if (end <= line) continue;
    visible.fill(false, line + 1, end + 1);
    line = end;
  }
  return visible;
}

/** What stands after a collapsed head. */
export const foldSummary = (hidden: number) => `⟨${Math.max(0, Math.floor(hidden) || 0)}行⟩`;
