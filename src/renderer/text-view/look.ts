/**
 * The look of the text view: theme, font and options, as the style sheet and the list need them. It writes styles and
 * attributes only; rows take their colours and their font from there, so nothing here builds a row.
 */

import { getTheme, hexToRgb, hitColorsOf, rgbaOf } from '../../core/paper/theme.ts';
import { metricsOf } from '../../core/view/options.ts';
import { allOptionIds } from '../../core/view/registry.ts';
import type { TextSurface } from './seams.ts';

/** Spelt out, because a canvas that measures in the text's font knows no variable of a style sheet. */
const MONO_STACK = '"Cascadia Mono", "Consolas", "SF Mono", "Noto Sans Mono CJK SC", monospace';
const SERIF_STACK = '"Noto Serif CJK SC", "Source Han Serif SC", serif';

/** What the style sheet adds to a table cell's characters: padding of 1.8 of them, and a rule of 1 px. */
export const CELL_OVERHEAD_CH = 1.8;
export const CELL_OVERHEAD_PX = 1;

export function applyTheme(view: TextSurface, themeId = view.state.themeId): void {
  const { state, host } = view;
  state.themeId = themeId;
  const theme = getTheme(themeId);
  const root = document.documentElement.style;
  root.setProperty('--paper', theme.bg);
  root.setProperty('--ink', theme.fg);
  const ink = hexToRgb(theme.fg);
  if (ink) root.setProperty('--ink-rgb', ink);
  const hits = hitColorsOf(theme);
  root.setProperty('--hit-bg', rgbaOf(hits.base, hits.baseAlpha));
  root.setProperty('--hit-cur-bg', rgbaOf(hits.current, hits.currentAlpha));
  root.setProperty('--hit-cur-ring', hits.ring);

  const { mono, fontSize, lineHeight } = metricsOf(state.options, state.fontSize);
  Object.assign(host.style, {
    backgroundColor: theme.bg,
    color: theme.fg,
    fontFamily: mono ? MONO_STACK : SERIF_STACK,
    fontSize: `${fontSize}px`,
    lineHeight: `${lineHeight}px`,
  });
}

/** Each option as an attribute: `jsonLint` becomes `data-json-lint`. Options the file's domain lacks leave none. */
export function writeDataAttributes({ host, state }: TextSurface): void {
  for (const id of allOptionIds()) {
    const value = state.options[id];
    if (value === undefined) delete host.dataset[id];
    else host.dataset[id] = value;
  }
  host.dataset.viewMode = state.viewMode;
}

/** Hands row height and wrapping to the list, which paints with them when it gets its next total. */
export function applyMetrics(view: TextSurface): void {
  const { lineHeight, flow } = metricsOf(view.state.options, view.state.fontSize);
  view.state.lineHeight = lineHeight;
  view.list.lineHeight = lineHeight;
  view.list.flow = flow;
  writeDataAttributes(view);
}

/** Pixels of one "0" in the text's font; 0 while the host is not laid out. */
export function measureCharacter(host: HTMLElement): number {
  const probe = document.createElement('span');
  Object.assign(probe.style, { position: 'absolute', visibility: 'hidden', whiteSpace: 'pre' });
  probe.textContent = '0';
  host.append(probe);
  const { width } = probe.getBoundingClientRect();
  probe.remove();
  return width;
}
