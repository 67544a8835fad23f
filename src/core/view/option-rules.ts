/**
 * The rules over the option registry: which values are legal, which options are usable, what a change moves, and the
 * line metrics that a set of options gives. Nothing here fails: stored values may be anything, and a bad one costs only
 * itself. A list of ids is normally a domain's; left out, it is the whole registry.
 */

import { LINE_HEIGHT } from '../paper/typography.ts';
import {
  type OptionId,
  type OptionSet,
  type OptionSpec,
  optionSpec,
  optionSpecs,
} from './display-options.ts';

/** What may stand where an option set is expected: page storage, project files, older versions. */
export type RawOptions = Readonly<Record<string, unknown>> | null | undefined;

export interface Availability {
  readonly available: boolean;
  /** Empty when available. */
  readonly reason: string;
}

export interface OptionImpact {
  /** In registry order. */
  readonly changed: readonly OptionId[];
  /** The text moves: lay out again. Otherwise painting again is enough. */
  readonly geometry: boolean;
}

/** Whole px. */
export interface LayoutMetrics {
  readonly fontSize: number;
  readonly lineHeight: number;
  /** Long lines wrap, so rows differ in height. */
  readonly flow: boolean;
  readonly mono: boolean;
}

const IDLE = '在这种视图里不起作用，切回原文或阅读后可用';

const DEFAULT_BASE_SIZE = 13;

/** The serif face is drawn larger than the monospace one to look as large. */
const SERIF_SCALE = 1.45;

/** Line height as a multiple of the font size. */
const DENSITY_RATIO = { tight: 1.65, normal: 1.72, loose: 1.8 } as const;

export function defaults(ids?: readonly string[]): OptionSet {
  return collect(optionSpecs(ids), (spec) => spec.values[0]);
}

/** A full set: missing and illegal values take the default, keys outside the list are dropped. */
export function normalize(raw: RawOptions, ids?: readonly string[]): OptionSet {
  return { ...defaults(ids), ...pickValid(raw, ids) };
}

/** Only the legal values. For stored differences: a default in place of a bad one would hide the preset's value. */
export function pickValid(raw: RawOptions, ids?: readonly string[]): OptionSet {
  return collect(optionSpecs(ids), (spec) => normalizeValue(spec, raw?.[spec.id]));
}

export function valueLabel(id: string, value: string | number): string {
  const text = String(value);
  const spec = optionSpec(id);
  if (!spec) return text;
  return Object.hasOwn(spec.valueLabels, text) ? spec.valueLabels[text]! : (spec.formatValue?.(text) ?? text);
}

/**
 * Relations between options, and the way a text is viewed; what depends on the window or the content is judged by the
 * views.
 */
export function availability(id: string, options: OptionSet = {}, viewMode = 'plain'): Availability {
  const spec = optionSpec(id);
  if (spec?.idleIn?.includes(viewMode)) return { available: false, reason: IDLE };
  const current: Readonly<Record<string, string | undefined>> = options;
  const missing = Object.entries(spec?.requires ?? {}).find(([needed, value]) => current[needed] !== value);
  if (!missing) return { available: true, reason: '' };
  const [needed, value] = missing;
  const general = `需要先把「${optionSpec(needed)?.label ?? needed}」设为${valueLabel(needed, value)}`;
  return { available: false, reason: spec?.requiresReason ?? general };
}

export function diffImpact(
  prev: OptionSet | null | undefined,
  next: OptionSet | null | undefined,
): OptionImpact {
  const [before, after] = [prev ?? {}, next ?? {}];
  const changed = optionSpecs().filter(({ id }) => before[id] !== after[id]);
  return {
    changed: changed.map(({ id }) => id),
    geometry: changed.some((spec) => spec.geometry(after) || spec.geometry(before)),
  };
}

/** Font size and line height of the text view, the latter always within the paper's band. */
export function metricsOf(options: OptionSet, baseFontSize = DEFAULT_BASE_SIZE): LayoutMetrics {
  const mono = options.typeface !== 'serif';
  const fontSize = Math.round(baseFontSize * (mono ? 1 : SERIF_SCALE));
  const lineHeight = clampLineHeight(Math.round(fontSize * densityRatio(options.density)), fontSize);
  return { fontSize, lineHeight, flow: options.wrap === 'on', mono };
}

function densityRatio(density: string | undefined): number {
  return density === 'normal' || density === 'loose' ? DENSITY_RATIO[density] : DENSITY_RATIO.tight;
}

/** After rounding, since whole px alone can leave the band: 13 × 1.65 rounds to 21, a ratio of 1.615. */
function clampLineHeight(px: number, fontSize: number): number {
  const [low, high] = [Math.ceil(fontSize * LINE_HEIGHT.MIN), Math.floor(fontSize * LINE_HEIGHT.MAX)];
  return Math.max(low, Math.min(high, px));
}

function normalizeValue(spec: OptionSpec, value: unknown): string | null {
  if (typeof value !== 'string') return null;
  if (spec.coerce) return spec.coerce(value);
  return spec.values.includes(value) ? value : null;
}

/** One entry for each option that has a value, in the order given. */
export function collect(
  specs: readonly OptionSpec[],
  choose: (spec: OptionSpec) => string | null | undefined,
): OptionSet {
  const set: Partial<Record<OptionId, string>> = {};
  for (const spec of specs) {
    const value = choose(spec);
    if (value != null) set[spec.id] = value;
  }
  return set;
}
