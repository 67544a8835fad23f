/**
 * The ways to view a file: its own lines, formatted JSON, a rendered document. A text opens in the mode that a person last
 * chose for it, else in "plain". A preset changes only the look.
 */

import type { Domain } from '../text/domains.ts';
import { PRESET_IDS, type PresetId } from './presets.ts';

/** What the rules read of a detected shape; a missing `valid` is no evidence against it. */
export interface ShapeEvidence {
  readonly shape: string;
  readonly confident?: boolean;
  readonly valid?: boolean;
}

export interface ViewModeSpec {
  readonly label: string;
  readonly domains: readonly Domain[];
  /** The detected shapes for which the mode can be entered. */
  readonly shapes?: readonly string[];
  /** Evidence against entering that the shape alone doesn't show. */
  readonly enterable?: (detect: ShapeEvidence) => boolean;
  readonly presets: readonly PresetId[];
  /** The file's domain loads the mode by itself. */
  readonly autoload?: boolean;
  /** false: never a choice of the mode switch. */
  readonly enabled?: boolean;
}

/** In display order; "plain" comes first, as the default and the way back. */
export const VIEW_MODES = {
  plain: {
    label: '原文',
    domains: ['text', 'table'],
    presets: ['plain', 'read'],
  },
  read: {
    label: '阅读',
    domains: ['text', 'epub', 'word'],
    presets: ['read'],
    autoload: true,
    enabled: false,
  },
  markdown: {
    label: 'Markdown',
    domains: ['text'],
    shapes: ['markdown'],
    presets: ['read'],
  },
  json: {
    label: 'JSON',
    domains: ['text'],
    shapes: ['whole', 'lines', 'embedded'],
    enterable: (detect: ShapeEvidence) => detect.valid !== false,
    presets: ['plain'],
  },
  table: {
    label: '表格',
    domains: ['table'],
    presets: ['plain'],
    autoload: true,
    enabled: false,
  },
  canvas: {
    label: '版面',
    domains: ['pdf'],
    presets: ['plain'],
    autoload: true,
    enabled: false,
  },
  diff: {
    label: '对比',
    domains: ['text', 'table', 'epub', 'word'],
    presets: ['plain'],
    enabled: false,
  },
} as const satisfies Record<string, ViewModeSpec>;

export type ViewMode = keyof typeof VIEW_MODES;

/** The modes that a person switches among. */
export type SwitchableMode = {
  [Id in ViewMode]: (typeof VIEW_MODES)[Id] extends { readonly enabled: false } ? never : Id;
}[ViewMode];

export interface ModeChoice {
  readonly id: SwitchableMode;
  readonly label: string;
  readonly available: boolean;
}

export const VIEW_MODE_ORDER = Object.keys(VIEW_MODES) as readonly ViewMode[];

export const DEFAULT_VIEW_MODE = 'plain';

/** Any stored value: unknown and never switched-to modes become the default. */
export function normalizeMode(raw: unknown): SwitchableMode {
  return isSwitchable(raw) ? raw : DEFAULT_VIEW_MODE;
}

export function availableModes(detect?: ShapeEvidence | null): ModeChoice[] {
  return VIEW_MODE_ORDER.filter(isSwitchable).map((id) => {
    const { label } = VIEW_MODES[id];
    return { id, label, available: id === DEFAULT_VIEW_MODE || canEnter(id, detect) };
  });
}

/** Whether to light the mode's button. Never for a mode that a click couldn't enter. */
export function suggestsMode(detect: ShapeEvidence | null | undefined, modeId: string): boolean {
  return isSwitchable(modeId) && canEnter(modeId, detect) && detect?.confident === true;
}

export function presetAllowedIn(modeId: unknown, presetId: string): boolean {
  return presetsIn(modeId).some((allowed) => allowed === presetId);
}

/** The presets that make sense in a mode. */
export function presetsIn(modeId: unknown): readonly PresetId[] {
  return VIEW_MODES[normalizeMode(modeId)].presets;
}

/** What the preset key switches to; null when the mode has no other, which the user must be told. */
export function nextPresetIn(modeId: unknown, current: string | null | undefined): PresetId | null {
  const usable = PRESET_IDS.filter((preset) => presetAllowedIn(modeId, preset));
  if (usable.length < 2) return null;
  return usable[(usable.indexOf(current as PresetId) + 1) % usable.length]!;
}

export function modeLabel(modeId: unknown): string {
  return VIEW_MODES[normalizeMode(modeId)].label;
}

function isSwitchable(id: unknown): id is SwitchableMode {
  if (typeof id !== 'string' || !Object.hasOwn(VIEW_MODES, id)) return false;
  const spec: ViewModeSpec = VIEW_MODES[id as ViewMode];
  return spec.enabled !== false;
}

function canEnter(id: SwitchableMode, detect: ShapeEvidence | null | undefined): boolean {
  const { shapes, enterable }: ViewModeSpec = VIEW_MODES[id];
  return !!detect && !!shapes?.includes(detect.shape) && enterable?.(detect) !== false;
}
