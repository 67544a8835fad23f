/** Goes to a line by the number that it carries on the screen, asked for by Ctrl+G or at the place in the status line. */

import { fmtNum } from '../../../core/text/format-numbers.ts';
import type { FileLine, ViewRow } from '../../text-view/numberings.ts';
import type { TextPage } from './text-page.ts';

/** UTF-16 units of the line that a screen reader reads at most. */
const MOST_HEARD = 200;

export function wireGoToLine({
  state,
  commands,
  dialogs,
  koviReader,
  elements,
  showStatus,
  tellListener,
  textView,
}: TextPage) {
  async function goToLine(): Promise<void> {
    const { file } = state;
    if (file?.kind !== 'text') return;
    // Formatted JSON counts its own lines.
    const isJson = textView.viewMode === 'json';
    const isDocument = textView.viewMode === 'markdown';
    const last = isJson ? textView.list.totalLines : textView.sourceLines;
    const here = isJson ? textView.list.currentLine : textView.fileLine;
    const answer = await dialogs.showPrompt(`跳到第几行？（1–${fmtNum(last)}）`, String((here ?? 0) + 1));
    if (answer === null || file !== state.file) return;
    // Numbers are copied from where they are shown in groups.
    const number = Number(answer.replace(/[,，\s]/g, '') || Number.NaN);
    if (!Number.isInteger(number) || number < 1) {
      showStatus(`「${answer}」不是行号`);
      return;
    }
    const line = number - 1;
    if (isJson || isDocument) textView.gotoLine(line);
    else if (!textView.filterActive) textView.gotoFileLine(line);
    else textView.gotoLine((await koviReader.bigfile.toFilteredIndex(file.path, line)).filteredIndex ?? 0);
    await textView.list.render();
    const row = textView.viewLineOf(line as FileLine) as number as ViewRow;
    const text = isJson ? null : textView.lineTextOf(row);
    tellListener(`第 ${fmtNum(Math.min(number, last))} 行 ${text?.slice(0, MOST_HEARD) ?? ''}`);
  }

  commands.add({ 'read.go-to-line': () => void goToLine() });
  elements['text-pos'].addEventListener('click', () => void goToLine());
}
