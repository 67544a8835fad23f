/** The text between two places, as a copy takes it: the lines themselves, not what happens to be in the page. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import type { TextSurface } from './seams.ts';
import type { TextPoint } from './text-points.ts';

const LINES_PER_READ = 2000;

/** The text at once when its lines are at hand, which is the only time in which a copy may fill the clipboard itself. */
export function textBetween(view: TextSurface, from: TextPoint, to: TextPoint): string | Promise<string> {
  const count = to.row - from.row + 1;
  const lines = view.rows.fetch(from.row, Math.min(LINES_PER_READ, count));
  if (lines instanceof Promise || lines.length < count) return readAll(view, from, to);
  return cut(lines, from, to);
}

async function readAll(view: TextSurface, from: TextPoint, to: TextPoint): Promise<string> {
  const lines: string[] = [];
  const count = to.row - from.row + 1;
  while (lines.length < count) {
    const wanted = Math.min(LINES_PER_READ, count - lines.length);
    const part = await view.rows.fetch(from.row + lines.length, wanted);
    if (!part) throw new Error('文件内容已变化，请重新选择');
    if (part.length === 0) break;
    lines.push(...part);
  }
  return cut(lines, from, to);
}

/** A carriage return at a line's end is not shown, so it isn't copied either. */
function cut(lines: readonly string[], from: TextPoint, to: TextPoint): string {
  const texts = lines.map(withoutReturns);
  texts[texts.length - 1] = texts.at(-1)!.slice(0, to.offset);
  texts[0] = texts[0]!.slice(from.offset);
  return texts.join('\n');
}
