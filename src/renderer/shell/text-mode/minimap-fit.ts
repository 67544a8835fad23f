/** Whether the minimap shows beside the text, and why not: it may never take the room of a readable line. */

import { fitsWithoutBreakingMeasure } from '../../../core/minimap/minimap-numbers.ts';
import { columnWidthRange } from '../../../core/paper/line-length.ts';
import { metricsOf } from '../../../core/view/option-rules.ts';
import { linesOnScreen } from '../../minimap/screen-lines.ts';
import type { TextViewStatus } from '../../text-view/status.ts';
import type { TextPage } from './text-page.ts';

export interface MinimapFit {
  /** Without a reason there is nothing to explain: the person has not asked for it. */
  minimapState(): { readonly show: boolean; readonly reason: string };
  /** After every change of the options or the room. */
  syncMinimap(): void;
  /** With every status of the text view, which comes with each frame of scrolling. */
  followText(status: TextViewStatus): void;
}

const HIDDEN_BY_FILTER = '过滤态下概览图不可用：纹理按全文绘制，与过滤后的行号对不上';

export function wireMinimapFit({ textView, minimap, elements, onChange, explainFile }: TextPage): MinimapFit {
  let last: TextViewStatus | null = null;

  function minimapState(): { show: boolean; reason: string } {
    if (textView.options.minimap !== 'on') return { show: false, reason: '' };
    if (textView.filterActive) return { show: false, reason: HIDDEN_BY_FILTER };
    const { fontSize } = metricsOf(textView.options, textView.fontSize);
    const { ok, reason } = fitsWithoutBreakingMeasure(
      elements.stage.clientWidth,
      columnWidthRange(fontSize).min,
    );
    return { show: ok, reason };
  }

  function syncMinimap(): void {
    const { show, reason } = minimapState();
    const isWanted = textView.options.minimap === 'on';
    document.body.dataset.minimap = isWanted ? 'on' : 'off';
    document.body.classList.toggle('mm-suppressed', isWanted && !show);
    explainFile(reason);
    if (!show) return;
    const { totalLines, currentLine } = textView.list;
    minimap.setTotalLines(totalLines);
    minimap.sync(currentLine, linesOnScreen(textView.list));
    const { exactClaim, label } = minimap.describe();
    elements.minimap.title = exactClaim ? '' : label;
  }

  /** Another mode, a fold, a filter, an exact count: whatever changes the rows changes how many there are. */
  function followText(status: TextViewStatus): void {
    const { totalLines, filtered, currentLine, options } = status;
    const hasOtherRows = totalLines !== last?.totalLines || filtered !== last.filtered;
    last = status;
    if (hasOtherRows) syncMinimap();
    else if (options.minimap === 'on' && !filtered) minimap.sync(currentLine, linesOnScreen(textView.list));
  }

  onChange(['options'], syncMinimap);
  // The window, the file tree beside the text: whatever changes its room.
  new ResizeObserver(syncMinimap).observe(elements.stage);
  return { minimapState, syncMinimap, followText };
}
