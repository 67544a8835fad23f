/** Reads the lines that are edited at once, from a file of any size and with lines of any length. */

import type { LineIndex } from '../../bigfile/line-index.ts';
import type { EditLoadFailure, EditWindow, EditWindowRequest } from '../../bridge/families/edit.ts';

/** How much of a file one request for lines to edit may bring. */
const EDIT_INITIAL = {
  /** UTF-16 units, one more for each line. */
  chars: 700_000,
  lines: 20_000,
} as const;

type EditLines = Omit<EditWindow, 'path' | 'stamp' | 'encoding'>;

/** Lines read in one go. */
const EDIT_READ_BATCH = 2000;
const MAX_WINDOW_LINES = 200_000;
/** No window holds a line of more bytes, nor reads on beyond so many characters. */
const MOST = 8 * EDIT_INITIAL.chars;

/** The index is complete. */
export function readEditWindow(
  index: LineIndex,
  { startLine = 0, endLine, maxLines }: EditWindowRequest,
): EditLines | EditLoadFailure {
  const { lineCount: totalLines, endsWithNewline } = index;
  const size = clamp(maxLines || EDIT_INITIAL.lines, 1, MAX_WINDOW_LINES);
  const anchoredEnd = Number.isInteger(endLine);
  const end = anchoredEnd ? clamp(endLine!, 0, totalLines) : totalLines;
  let start = anchoredEnd ? Math.max(0, end - size) : clamp(startLine, 0, totalLines);
  const wanted = Math.min(size, end - start);

  let chars = 0;
  const lines: string[] = [];
  for (const text of linesFrom(index, start, wanted)) {
    if (lines.length === 0 && !anchoredEnd && (text === null || text.length > EDIT_INITIAL.chars)) {
      return tooLong(start, text, totalLines);
    }
    if (text === null) break;
    lines.push(text);
    chars += text.length + 1;
    if (chars > (anchoredEnd ? MOST : EDIT_INITIAL.chars)) break;
  }
  if (anchoredEnd) {
    // The lines must reach the one that they shall end at without a gap.
    if (lines.length < wanted || chars > MOST) {
      const error = '这一段内容过长，无法完整向上接续；已改为重新装载当前区域';
      return { ok: false, code: 'window-too-heavy', error, totalLines };
    }
    let dropped = 0;
    while (chars > EDIT_INITIAL.chars && dropped < lines.length - 1) chars -= lines[dropped++]!.length + 1;
    lines.splice(0, dropped);
    start += dropped;
    if (chars > EDIT_INITIAL.chars + 1) return tooLong(start, lines[0]!, totalLines);
  }

  return {
    ok: true,
    startLine: start,
    endLine: start + lines.length,
    lines,
    text: lines.join('\n'),
    chars,
    totalLines,
    hasMoreBefore: start > 0,
    hasMoreAfter: start + lines.length < totalLines,
    endsWithNewline,
    anchoredEnd,
  };
}

/** Null for a line that is too long for any window, which ends them. */
function* linesFrom(index: LineIndex, start: number, count: number): Generator<string | null, void, void> {
  for (let line = start; line < start + count; ) {
    const { lines, cut } = index.readLinesWithin(line, Math.min(EDIT_READ_BATCH, start + count - line), MOST);
    if (lines.length === 0) return;
    if (cut && lines.length === 1 && index.readLinesWithin(line, 1, MOST).cut) return yield null;
    for (const text of lines) {
      yield index.withoutEnding(line, text);
      line++;
    }
  }
}

function tooLong(line: number, text: string | null, totalLines: number): EditLoadFailure {
  const length = text === null ? `${MOST} 字节以上` : `${text.length} 字符`;
  const error = `第 ${line + 1} 行过长（${length}），超出编辑面单个窗口的预算；请用系统编辑器处理这一行`;
  return { ok: false, code: 'line-too-large', error, totalLines, lineNo: line };
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, Math.floor(value) || 0));
}
