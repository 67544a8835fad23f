/** How much text is edited at once. Both limits guard against slow typing, for different reasons: long lines and many. */

export interface TextSize {
  /** UTF-16 units. */
  readonly chars: number;
  readonly lines: number;
}

/** One load, and what is added where a person reaches its edge. */
export const EDIT_INITIAL: TextSize = { chars: 700_000, lines: 20_000 };
/** Beyond, the far side is folded away. */
export const EDIT_CAP: TextSize = { chars: 1_400_000, lines: 40_000 };

export function editWindowOverCap({ chars, lines }: TextSize): boolean {
  return chars > EDIT_CAP.chars || lines > EDIT_CAP.lines;
}

/** The first line of so many around a line. */
export function editWindowStart(
  targetLine: number,
  totalLines: number,
  maxLines: number = EDIT_INITIAL.lines,
): number {
  const last = Math.max(0, totalLines - maxLines);
  return Math.min(last, Math.max(0, targetLine - Math.floor(maxLines / 2)));
}
