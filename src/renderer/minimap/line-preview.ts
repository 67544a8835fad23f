/** The bubble beside the minimap that names the line under the pointer. */

import { fmtNum } from '../../core/text/format-numbers.ts';
import type { ScreenRow } from '../text-view/numberings.ts';
import type { MinimapView } from './minimap-view.ts';

export function showLinePreview(bubble: HTMLElement, minimap: MinimapView, line: ScreenRow | null): void {
  bubble.classList.toggle('on', line !== null);
  if (line === null) return;
  bubble.textContent = `第 ${fmtNum(line + 1)} 行`;
  // Whole at the strip's lower end, too.
  bubble.style.top = `min(${minimap.yOfLine(line)}px, 100% - 22px)`;
}
