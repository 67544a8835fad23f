/**
 * The widths of the two panels that push the text aside. A preference is only held to the panel's own bounds; what the
 * text needs at the moment caps the width in use, so a window once narrowed never costs the user their width.
 */

import { columnWidthRange, MARGIN } from '../paper/line-length.ts';
import { DEFAULT_FONT_SIZE } from '../paper/typography.ts';
import { parseJson } from '../project/stored-json.ts';
import { clamp } from '../text/format-numbers.ts';

/** In px. */
export const PANEL_WIDTH = {
  side: { DEFAULT: 320, MIN: 240, MAX: 560 },
  tree: { DEFAULT: 230, MIN: 160, MAX: 420 },
} as const;

export type PanelId = keyof typeof PANEL_WIDTH;

export const PANEL_IDS = Object.keys(PANEL_WIDTH) as readonly PanelId[];

/** The preferred widths, in whole px within each panel's bounds. */
export type PanelWidths = Readonly<Record<PanelId, number>>;

export interface PanelContext {
  readonly viewportWidth?: number;
  /** The other panel's width while it stands beside the text; 0 when closed or floating. */
  readonly otherWidth?: number;
  readonly fontSize?: number;
}

/** What the text must keep: the shortest line and the narrowest margins. */
export function minBodyWidth(fontSize: number = DEFAULT_FONT_SIZE): number {
  return columnWidthRange(isPositive(fontSize) ? fontSize : DEFAULT_FONT_SIZE).min + 2 * MARGIN.MIN;
}

/** Any stored or dragged value; what is no number gives the default. */
export function clampPanelWidth(which: string, wanted: unknown): number {
  const { DEFAULT, MIN, MAX } = boundsOf(which);
  const width = typeof wanted === 'string' && wanted.trim() !== '' ? Number(wanted) : wanted;
  if (typeof width !== 'number' || !Number.isFinite(width)) return DEFAULT;
  return clamp(Math.round(width), MIN, MAX);
}

/**
 * The width in use. Where even the least doesn't fit beside the text, the panel keeps it and the text gives way: that
 * line is short in any case, and a narrower panel would break as well.
 */
export function resolvePanelWidth(which: string, wanted: unknown, context: PanelContext = {}): number {
  const { MIN, MAX } = boundsOf(which);
  const preferred = clampPanelWidth(which, wanted);
  const { viewportWidth, otherWidth, fontSize } = context;
  if (!isPositive(viewportWidth)) return preferred;
  const other = isPositive(otherWidth) ? Math.round(otherWidth) : 0;
  const budget = Math.floor(viewportWidth - other - minBodyWidth(fontSize));
  return Math.min(preferred, clamp(budget, MIN, MAX));
}

/** From page storage: JSON text or an object. A bad entry costs only its own panel. */
export function parsePanelWidths(raw: unknown): PanelWidths {
  if (typeof raw !== 'string') return serializePanelWidths(raw);
  const parsed = parseJson(raw);
  return serializePanelWidths(parsed.ok ? parsed.value : null);
}

export function serializePanelWidths(widths: unknown): PanelWidths {
  const stored: Partial<Record<PanelId, unknown>> = widths && typeof widths === 'object' ? widths : {};
  return { side: clampPanelWidth('side', stored.side), tree: clampPanelWidth('tree', stored.tree) };
}

function boundsOf(which: string): (typeof PANEL_WIDTH)[PanelId] {
  if (!Object.hasOwn(PANEL_WIDTH, which)) throw new Error(`未知的面板：${which}`);
  return PANEL_WIDTH[which as PanelId];
}

function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}
