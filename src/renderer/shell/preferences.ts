/** Theme and text size, which all windows share. They are in place before the first file is drawn. */

import { mayFail } from '../../core/app/faults.ts';
import type { AppPrefs } from '../../core/app/prefs.ts';
import { getTheme, THEMES, type Theme } from '../../core/paper/theme.ts';
import { FONT_SIZES, USUAL_SIZE } from '../../core/paper/typography.ts';
import type { PageBase } from './base.ts';
import { readRecord, writeRecord } from './page-storage.ts';

export interface Preferences {
  /** Settles, and never fails, when the stored choice is applied. */
  readonly prefsReady: Promise<unknown>;
  /** Shows the choice of another window; saves nothing. */
  applyPrefs(prefs: AppPrefs): void;
  /** A person has chosen here: shows it, and saves it for every window. */
  choose(prefs: Pick<AppPrefs, 'theme' | 'size'>): void;
  /** Goes to the next smaller or larger text; 0 for the usual one. */
  stepSize(step: -1 | 0 | 1): void;
  isLargest(): boolean;
}

/** The last theme shown, at hand before the main process answers: a window never flashes in another colour. */
const LAST_PREFS_KEY = 'kovi-reader:prefs';

export function wirePreferences(page: PageBase): Preferences {
  const { state, koviReader, elements, storage } = page;
  const themes = elements['set-theme'];
  const sizes = elements['set-size'];
  themes.replaceChildren(...THEMES.map(themeOption));
  sizes.replaceChildren(...FONT_SIZES.map(({ id, label }) => new Option(label, id)));
  showSize(USUAL_SIZE);
  showTheme(String(readRecord(storage, LAST_PREFS_KEY).theme));

  function showTheme(id: string): void {
    const theme = getTheme(id);
    page.change({ themeId: theme.id });
    // What no style sheet reaches: lists, scroll bars, form controls.
    document.documentElement.style.colorScheme = theme.dark ? 'dark' : 'light';
    themes.value = theme.id;
    writeRecord(storage, LAST_PREFS_KEY, { theme: theme.id });
  }

  function showSize(id: string): void {
    const known = FONT_SIZES.find((size) => size.id === id)?.id ?? USUAL_SIZE;
    sizes.value = known;
    page.change({ textSize: known });
  }

  function applyPrefs({ theme, size }: AppPrefs): void {
    if (theme !== undefined && theme !== state.themeId) showTheme(theme);
    if (size !== undefined && size !== sizes.value) showSize(size);
  }

  koviReader.on('prefs:changed', ({ prefs, self }) => {
    if (!self) applyPrefs(prefs);
  });

  function choose({ theme, size }: Pick<AppPrefs, 'theme' | 'size'>): void {
    if (theme !== undefined) showTheme(theme);
    if (size !== undefined) showSize(size);
    void koviReader.prefs.set({ theme: state.themeId, size: sizes.value });
  }

  return {
    prefsReady: koviReader.prefs.load().then(applyPrefs, mayFail),
    applyPrefs,
    choose,
    stepSize(step) {
      const now = FONT_SIZES.findIndex(({ id }) => id === state.textSize);
      const wanted = step === 0 ? FONT_SIZES.find(({ id }) => id === USUAL_SIZE) : FONT_SIZES[now + step];
      if (wanted) choose({ size: wanted.id });
      page.showStatus(`字号：${(wanted ?? FONT_SIZES[now]!).label}`);
    },
    isLargest: () => state.textSize === FONT_SIZES.at(-1)?.id,
  };
}

/** Each stands on its own paper. */
function themeOption({ id, name, bg, fg }: Theme): HTMLOptionElement {
  const option = new Option(name, id);
  option.style.setProperty('--paper', bg);
  option.style.setProperty('--ink', fg);
  return option;
}
