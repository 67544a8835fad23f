/**
 * The widths of the two panels beside the text. What a person chose and what fits now are two numbers: a narrower window
 * or a larger text only shrinks what is in use, and the chosen width comes back with the room. The choice is kept for the
 * machine, and other windows follow it at once.
 */

import {
  clampPanelWidth,
  PANEL_IDS,
  PANEL_WIDTH,
  type PanelId,
  type PanelWidths,
  parsePanelWidths,
  resolvePanelWidth,
} from '../../core/view/panel-widths.ts';
import { elementById } from '../dom/element.ts';
import { FT_NARROW_PX } from '../file-tree/file-tree.ts';
import type { FilePage } from '../shell/file-page.ts';
import { readRecord, writeRecord } from '../shell/page-storage.ts';
import { createWidthTip } from './width-tip.ts';

export const PANEL_W_KEY = 'kovi-reader:panel-widths';

const PANEL_NUDGE_PX = 16;

export interface PanelWidthControl {
  preferred(): PanelWidths;
  /** For the window, the text and the panels as they are now; the side panel's is 0 while it is closed. */
  effectivePanelWidths(): PanelWidths;
  /** Does nothing during a drag, which the pointer alone decides. */
  applyPanelWidths(): void;
  /** The width of a panel as laid out, in px. */
  widthOf(id: PanelId): number;
  /** Any stored value. */
  remember(widths: unknown): void;
}

interface Panel {
  readonly handle: HTMLElement;
  readonly variable: string;
  /** Which way the pointer makes it wider. */
  readonly outwards: 1 | -1;
}

export function wirePanelWidths(page: FilePage): PanelWidthControl {
  const { state, storage } = page;
  const panels: Readonly<Record<PanelId, Panel>> = {
    side: { handle: elementById('side-resize'), variable: '--side-w', outwards: -1 },
    tree: { handle: elementById('ft-resize'), variable: '--ft-w', outwards: 1 },
  };
  const tip = createWidthTip(elementById('panel-w-tip'));
  const laidOut = { side: 0, tree: 0 };
  let preferred = parsePanelWidths(readRecord(storage, PANEL_W_KEY));
  let dragged: PanelId | null = null;

  const isInFlow = { side: () => state.side.open, tree: () => state.treeOpen && innerWidth >= FT_NARROW_PX };

  function resolve(id: PanelId, wanted: number, other: number): number {
    const room = { viewportWidth: innerWidth, otherWidth: other, fontSize: state.file?.textPx };
    return resolvePanelWidth(id, wanted, room);
  }

  /** The side panel gives way first: it is measured against the tree's full width, the tree against what is left. */
  function effectivePanelWidths(): PanelWidths {
    const tree = preferred.tree;
    const side = isInFlow.side() ? resolve('side', preferred.side, isInFlow.tree() ? tree : 0) : 0;
    return { side, tree: isInFlow.tree() ? resolve('tree', tree, side) : tree };
  }

  function layOut(id: PanelId, width: number): void {
    const { handle, variable } = panels[id];
    if (laidOut[id] !== width) document.documentElement.style.setProperty(variable, `${width}px`);
    laidOut[id] = width;
    handle.ariaValueNow = String(width || preferred[id]);
  }

  function applyPanelWidths(): void {
    if (dragged) return;
    const widths = effectivePanelWidths();
    for (const id of PANEL_IDS) layOut(id, widths[id]);
  }

  /** What a hand may reach now. */
  function reach(id: PanelId, wanted: number): number {
    const other = id === 'side' ? 'tree' : 'side';
    return resolve(id, wanted, isInFlow[other]() ? laidOut[other] : 0);
  }

  function prefer(id: PanelId, width: number): void {
    preferred = { ...preferred, [id]: clampPanelWidth(id, width) };
    writeRecord(storage, PANEL_W_KEY, preferred);
  }

  function beginPanelDrag(id: PanelId, press: PointerEvent): void {
    const { handle, outwards } = panels[id];
    if (press.button !== 0 || dragged) return;
    const [startX, startWidth] = [press.clientX, laidOut[id]];
    const drag = new AbortController();
    const { signal } = drag;
    dragged = id;
    handle.setPointerCapture(press.pointerId);
    handle.focus({ preventScroll: true });
    mark(true);
    tip.show(id, startWidth, { at: press });

    function mark(isOn: boolean): void {
      document.body.classList.toggle('panel-resizing', isOn);
      handle.classList.toggle('on', isOn);
    }
    function move(at: PointerEvent): void {
      const wanted = startWidth + outwards * (at.clientX - startX);
      layOut(id, reach(id, wanted));
      tip.show(id, laidOut[id], { wanted, at });
    }
    function end(): void {
      drag.abort();
      dragged = null;
      mark(false);
      tip.hide();
      // A mere click must not turn the width that fits now into the chosen one.
      if (laidOut[id] !== startWidth) prefer(id, laidOut[id]);
      applyPanelWidths();
    }
    handle.addEventListener('pointermove', move, { signal });
    handle.addEventListener('lostpointercapture', end, { signal });
    addEventListener('blur', end, { signal });
  }

  function resetPanelWidth(id: PanelId): void {
    prefer(id, PANEL_WIDTH[id].DEFAULT);
    applyPanelWidths();
    tip.show(id, laidOut[id], { label: '已复位' });
    tip.fade();
  }

  function nudgePanelWidth(id: PanelId, change: number): void {
    const wanted = laidOut[id] + change;
    const width = reach(id, wanted);
    if (width !== laidOut[id]) {
      prefer(id, width);
      layOut(id, width);
    }
    tip.show(id, width, { wanted });
    tip.fade();
  }

  for (const id of PANEL_IDS) {
    const { handle, outwards } = panels[id];
    handle.ariaValueMin = String(PANEL_WIDTH[id].MIN);
    handle.ariaValueMax = String(PANEL_WIDTH[id].MAX);
    handle.addEventListener('pointerdown', (press) => beginPanelDrag(id, press));
    handle.addEventListener('dblclick', () => resetPanelWidth(id));
    // An arrow moves the edge that the handle is.
    const keys: Readonly<Record<string, () => void>> = {
      Home: () => resetPanelWidth(id),
      ArrowRight: () => nudgePanelWidth(id, outwards * PANEL_NUDGE_PX),
      ArrowLeft: () => nudgePanelWidth(id, -outwards * PANEL_NUDGE_PX),
    };
    handle.addEventListener('keydown', (press) => {
      if (!Object.hasOwn(keys, press.key)) return;
      press.preventDefault();
      keys[press.key]!();
    });
  }
  addEventListener('resize', applyPanelWidths);
  // Sent to the other windows only.
  addEventListener('storage', ({ key, newValue }) => {
    if (key !== PANEL_W_KEY || dragged) return;
    preferred = parsePanelWidths(newValue);
    applyPanelWidths();
  });
  page.onChange(['side', 'treeOpen', 'file', 'options', 'textSize'], applyPanelWidths);
  applyPanelWidths();

  return {
    preferred: () => preferred,
    effectivePanelWidths,
    applyPanelWidths,
    widthOf: (id) => laidOut[id],
    remember(widths) {
      preferred = parsePanelWidths(widths);
      writeRecord(storage, PANEL_W_KEY, preferred);
      applyPanelWidths();
    },
  };
}
