/**
 * Presets are patches over the registry's defaults, applied once; every option stays adjustable afterwards. What is
 * stored of a file is its preset and only the values that differ, so later options and defaults reach it too.
 */

import { type OptionSet, optionSpecs, styleOptionIds } from './display-options.ts';
import { collect, normalize, pickValid, type RawOptions } from './option-rules.ts';

/** In the order in which `matchPreset` tries them. "plain" stays empty: it is the state without any choice. */
export const PRESETS = {
  plain: {},
  read: {
    gutter: 'off',
    wrap: 'on',
    measure: 'comfortable',
    density: 'loose',
    typeface: 'serif',
    accent: 'off',
    para: 'indent',
  },
} as const satisfies Record<string, OptionSet>;

export type PresetId = keyof typeof PRESETS;

const PRESET_LABELS: Readonly<Record<PresetId, string>> = { plain: '原文', read: '阅读' };

export const PRESET_IDS = Object.keys(PRESETS) as readonly PresetId[];

/** The stored record of a file's options. */
export interface ViewEntry {
  readonly preset: string;
  /** What differs from the preset, diagnostic options included. */
  readonly diff: OptionSet;
}

/** An entry as found in storage. */
export interface StoredEntry {
  readonly preset?: unknown;
  readonly diff?: RawOptions;
}

export function isPreset(id: unknown): id is PresetId {
  return typeof id === 'string' && Object.hasOwn(PRESETS, id);
}

export function presetLabel(id: string): string {
  return isPreset(id) ? PRESET_LABELS[id] : id;
}

/** A full set. The patch lies over the defaults, never over current values: nothing of another preset stays behind. */
export function applyPreset(presetId: unknown, ids?: readonly string[]): OptionSet {
  return normalize(isPreset(presetId) ? PRESETS[presetId] : PRESETS.plain, ids);
}

/** The `diff` to store. */
export function diffFromPreset(options: OptionSet, presetId: unknown, ids?: readonly string[]): OptionSet {
  const base = applyPreset(presetId, ids);
  return collect(optionSpecs(ids), ({ id }) => (options[id] === base[id] ? null : options[id]));
}

function styleDiffFromPreset(options: OptionSet, presetId: unknown, ids?: readonly string[]): OptionSet {
  return diffFromPreset(options, presetId, styleOptionIds(ids));
}

/** Whether to call the options adjusted. A check that switched its own marks on doesn't count. */
export function isDeviated(options: OptionSet, presetId: unknown, ids?: readonly string[]): boolean {
  return Object.keys(styleDiffFromPreset(options, presetId, ids)).length > 0;
}

export function matchPreset(options: OptionSet, ids?: readonly string[]): PresetId | null {
  return PRESET_IDS.find((id) => !isDeviated(options, id, ids)) ?? null;
}

/**
 * The full set of a stored entry. From weakest to strongest: registry defaults, preset, the domain's own defaults,
 * stored differences; an illegal stored value leaves what lies below it.
 */
export function resolve(
  saved: StoredEntry | null | undefined,
  ids?: readonly string[],
  domainDefaults?: RawOptions,
): OptionSet {
  const layers = { ...applyPreset(saved?.preset, ids), ...domainDefaults, ...pickValid(saved?.diff, ids) };
  return normalize(layers, ids);
}
