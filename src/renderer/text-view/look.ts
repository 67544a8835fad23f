/**
 * The look of the text view: theme, font and options, as the style sheet and the list need them. It writes styles and
 * attributes only; rows take their colours and their font from there, so nothing here builds a row.
 */

import { getTheme, hexToRgb, hitColorsOf, rgbaOf } from '../../core/paper/theme.ts';
import { allOptionIds, type OptionSet } from '../../core/view/display-options.ts';
import { defaults, metricsOf } from '../../core/view/option-rules.ts';

/** Spelt out, because a canvas that measures in the text's font knows no variable of a style sheet. */
const MONO_STACK = '"Cascadia Mono", "Consolas", "SF Mono", "Noto Sans Mono CJK SC", monospace';
const SERIF_STACK = '"Noto Serif CJK SC", "Source Han Serif SC", serif';

/** What the style sheet adds to a table cell's characters: padding of 1.8 of them, and a rule of 1 px. */
export const CELL_OVERHEAD_CH = 1.8;
export const CELL_OVERHEAD_PX = 1;

export class Look {
  readonly #host: HTMLElement;
  #options = defaults();
  #fontSize = 13;
  #metrics = metricsOf(this.#options, this.#fontSize);
  #themeId = 'sepia';
  /** Pixels of one character cell; 0 until it is asked for again. */
  #characterWidth = 0;

  constructor(host: HTMLElement) {
    this.#host = host;
  }

  get options(): OptionSet {
    return this.#options;
  }

  /** Base size in px; a serif face is drawn larger. Kept from file to file, as the theme is. */
  get fontSize(): number {
    return this.#fontSize;
  }

  get metrics(): ReturnType<typeof metricsOf> {
    return this.#metrics;
  }

  get lineHeight(): number {
    return this.#metrics.lineHeight;
  }

  #changed(): void {
    this.#metrics = metricsOf(this.#options, this.#fontSize);
    this.#characterWidth = 0;
  }

  setOptions(options: OptionSet): void {
    this.#options = options;
    this.#changed();
    this.#writeDataAttributes();
    this.setTheme();
  }

  /** Each option as an attribute: `jsonLint` becomes `data-json-lint`. Options the file's domain lacks leave none. */
  #writeDataAttributes(): void {
    const { dataset } = this.#host;
    for (const id of allOptionIds()) {
      const value = this.#options[id];
      if (value === undefined) delete dataset[id];
      else dataset[id] = value;
    }
  }

  setFontSize(px: number): void {
    this.#fontSize = px;
    this.#changed();
    this.#writeFont();
  }

  setTheme(themeId = this.#themeId): void {
    this.#themeId = themeId;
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
    const fontFamily = this.#metrics.mono ? MONO_STACK : SERIF_STACK;
    Object.assign(this.#host.style, { backgroundColor: theme.bg, color: theme.fg, fontFamily });
    this.#writeFont();
  }

  #writeFont(): void {
    const { fontSize, lineHeight } = this.#metrics;
    Object.assign(this.#host.style, { fontSize: `${fontSize}px`, lineHeight: `${lineHeight}px` });
  }

  /** Pixels of one "0" in the text's font; null while the text is not laid out. */
  get characterWidth(): number | null {
    this.#characterWidth ||= measureCharacter(this.#host);
    return this.#characterWidth || null;
  }
}

function measureCharacter(host: HTMLElement): number {
  const probe = document.createElement('span');
  Object.assign(probe.style, { position: 'absolute', visibility: 'hidden', whiteSpace: 'pre' });
  probe.textContent = '0';
  host.append(probe);
  const { width } = probe.getBoundingClientRect();
  probe.remove();
  return width;
}
