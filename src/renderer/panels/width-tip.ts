/** Tells the width of a panel while it is changed, and whether it has come to its limit in this window. */

import type { PanelId } from '../../core/view/panel-widths.ts';

export interface WidthTip {
  /** Shows the tip at the pointer, else at the panel's edge. */
  show(id: PanelId, width: number, how: TipDetails): void;
  hide(): void;
  /** After a moment, for what was done with a single key. */
  fade(): void;
}

interface TipDetails {
  /** What was asked for, where that can differ. */
  readonly wanted?: number;
  /** Takes the place of the limit. */
  readonly label?: string;
  readonly at?: PointerEvent;
}

const FADE_MS = 1100;
/** In px, how near it comes to the edges of the window. */
const EDGE = { side: 52, top: 36, bottom: 10 } as const;

export function createWidthTip(tip: HTMLElement): WidthTip {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hide = () => tip.classList.remove('on');

  return {
    hide,
    show(id, width, { wanted = width, label = limitOf(wanted, width), at }) {
      clearTimeout(timer);
      tip.textContent = `${label} ${width}px`.trim();
      const x = at?.clientX ?? (id === 'side' ? innerWidth - width : width);
      const y = at ? at.clientY - 14 : Math.round(0.32 * innerHeight);
      const left = Math.min(Math.max(x, EDGE.side), innerWidth - EDGE.side);
      const top = Math.min(Math.max(y, EDGE.top), innerHeight - EDGE.bottom);
      tip.style.transform = `translate(${left}px, ${top}px) translate(-50%, -100%)`;
      tip.classList.add('on');
    },
    fade() {
      timer = setTimeout(hide, FADE_MS);
    },
  };
}

function limitOf(wanted: number, width: number): string {
  const rounded = Math.round(wanted);
  return rounded > width ? '上限' : rounded < width ? '下限' : '';
}
