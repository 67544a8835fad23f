/**
 * The row of ways to view a file. Each is a lens: a mode, and maybe a preset with it. A text file joins presets
 * and structural modes in one switch; in every other domain the file decides, and the row is a single label that says so.
 */

import { allDomains, DOMAIN } from '../text/domains.ts';
import {
  availableModes,
  DEFAULT_VIEW_MODE,
  presetsIn,
  type ShapeEvidence,
  VIEW_MODE_ORDER,
  VIEW_MODES,
  type ViewMode,
  type ViewModeSpec,
} from './modes.ts';
import { type PresetId, presetLabel } from './presets.ts';

/** What a click leads to. Without a preset the mode brings its own look. */
export interface LensIntent {
  readonly viewMode: ViewMode;
  readonly preset: PresetId | null;
}

export interface ViewSegment {
  readonly id: string;
  readonly label: string;
  readonly kind: 'action' | 'static';
  readonly active: boolean;
  readonly intent: LensIntent;
}

export interface ViewLensContext {
  readonly domain?: string | null;
  readonly detect?: ShapeEvidence | null;
  readonly viewMode?: string | null;
  readonly preset?: string | null;
  /** The file's name says so: no detection finds Markdown. */
  readonly isMarkdown?: boolean;
}

/** Further presets live in the style panel alone. */
const TEXT_PRESET_SEGMENTS: readonly PresetId[] = ['plain', 'read'];

export function viewLensSegments(context: ViewLensContext): ViewSegment[] {
  if (!lensIsSelectable(context.domain)) return [staticSegment(context.domain)];
  const { detect, viewMode, preset, isMarkdown = false } = context;
  const presets = TEXT_PRESET_SEGMENTS.map((id): ViewSegment => {
    const active = viewMode === DEFAULT_VIEW_MODE && preset === id;
    return action(id, presetLabel(id), active, { viewMode: DEFAULT_VIEW_MODE, preset: id });
  });
  const modes = availableModes(detect)
    .filter(({ id }) => id !== DEFAULT_VIEW_MODE)
    .filter(({ id, available }) => (id === 'markdown' ? isMarkdown : available))
    .map(({ id, label }) => action(id, label, viewMode === id, { viewMode: id, preset: null }));
  return [...presets, ...modes];
}

/** The mode that a domain loads by itself. Text has none: there reading is a preset that a person chooses. */
export function autoloadModeFor(domain: string | null | undefined): ViewMode | null {
  const known = allDomains().find((id) => id === domain);
  if (!known || known === DOMAIN.TEXT) return null;
  const loads = ({ autoload, domains }: ViewModeSpec) => autoload === true && domains.includes(known);
  return VIEW_MODE_ORDER.find((id) => loads(VIEW_MODES[id])) ?? null;
}

export function lensIsSelectable(domain: string | null | undefined): boolean {
  return domain === DOMAIN.TEXT;
}

/** The preset buttons of the style panel. */
export function presetsForView(viewMode: unknown): { readonly id: PresetId; readonly label: string }[] {
  return presetsIn(viewMode).map((id) => ({ id, label: presetLabel(id) }));
}

function staticSegment(domain: string | null | undefined): ViewSegment {
  const viewMode = autoloadModeFor(domain) ?? DEFAULT_VIEW_MODE;
  const { label } = VIEW_MODES[viewMode];
  return { id: viewMode, label, kind: 'static', active: true, intent: { viewMode, preset: 'plain' } };
}

function action(id: string, label: string, active: boolean, intent: LensIntent): ViewSegment {
  return { id, label, kind: 'action', active, intent };
}
