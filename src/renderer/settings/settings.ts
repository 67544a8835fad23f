/**
 * The settings dialog: what holds for every file, and the way to what doesn't. It lies over the whole window, which takes
 * neither keys nor clicks meanwhile.
 */

import { element } from '../dom/element.ts';
import { keepTabWithin } from '../dom/tab-round.ts';
import type { FileActions } from '../shell/file-actions.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { Preferences } from '../shell/preferences.ts';
import type { Narration } from '../voice/narration.ts';
import type { About } from './about.ts';
import { createDataPaths } from './data-folders.ts';
import { SETTINGS_NAV, settingsCategoryOf, settingsPageFor } from './settings-pages.ts';

export interface Settings {
  isOpen(): boolean;
  /** At a page, or at the first page of a category. */
  openSettings(target?: string): void;
  /**
   * Does nothing when the dialog is closed already, so it can be called without asking first.
   */
  closeSettings(): void;
}

type SettingsPage = FilePage & {
  readonly fileActions: FileActions;
  readonly about: About;
  readonly preferences: Preferences;
  readonly narration: Narration;
};

export function wireSettings(page: SettingsPage): Settings {
  const { state, elements } = page;
  const overlay = elements['settings-overlay'];
  // These are made inert while the dialog is open, which keeps focus and clicks out of them.
  const behind = [elements.titlebar, elements.main, elements['text-bar']];
  const refreshDataPaths = createDataPaths(page);
  // Holds the page that is drawn. Each opening sets it anew, so the page last seen isn't returned
  // to by itself.
  let settingsPage = settingsPageFor('general');
  /** Gets the focus back. */
  let cameFrom: Element | null = null;

  // The class on the overlay is the only record of being open; there is no flag that could
  // disagree with it.
  const isOpen = () => !overlay.classList.contains('hidden');

  // Brings sidebar, page list and panels into line with `settingsPage`, which must be set before.
  // The list's buttons are made anew each time, while sidebar items and panels are only marked.
  function renderSettingsNav(): void {
    const category = settingsCategoryOf(settingsPage);
    for (const item of elements['settings-sidebar'].querySelectorAll<HTMLElement>('.nav-item')) {
      mark(item, item.dataset.cat === category.id);
    }
    const title = element('p', { className: 'lvl2-title' }, category.label);
    const pages = category.pages.map(({ id, label }) => {
      const item = element('button', { type: 'button', className: 'lvl2-item' }, label);
      mark(item, id === settingsPage);
      item.addEventListener('click', () => showPage(id));
      return item;
    });
    elements['settings-lvl2'].replaceChildren(title, ...pages);
    for (const panel of elements['settings-content'].querySelectorAll<HTMLElement>('.settings-panel')) {
      panel.classList.toggle('active', panel.dataset.page === settingsPage);
    }
    // Asked for at each showing of the page, as folders may have grown since. Nobody waits for it:
    // it tells of its own failures.
    if (settingsPage === 'data-paths') void refreshDataPaths();
    if (category.id === 'narration') page.narration.refreshSettings();
  }

  /** Draws the list of pages anew, so the focus moves to the page chosen. */
  function showPage(id: string): void {
    settingsPage = id;
    renderSettingsNav();
    elements['settings-content'].scrollTop = 0;
    // The button that was clicked has just been replaced and its focus lost with it; this finds
    // its successor.
    elements['settings-lvl2'].querySelector<HTMLElement>('.active')?.focus();
  }

  function openSettings(target = 'general-appearance'): void {
    // Only when coming from outside. A second call while open would otherwise note an element of
    // the dialog itself, and closing would send the focus there. It also has to be read before
    // `inert` is set, which takes the focus away from what lies behind.
    if (!isOpen()) cameFrom = document.activeElement;
    overlay.classList.remove('hidden');
    for (const element of behind) element.inert = true;
    showPage(settingsPageFor(target));
  }

  function closeSettings(): void {
    if (!isOpen()) return;
    overlay.classList.add('hidden');
    // Must come before the focus goes back, since an inert element can't take it.
    for (const element of behind) element.inert = false;
    if (cameFrom instanceof HTMLElement) cameFrom.focus();
  }

  // One listener serves all items; `closest` finds the item also when the click lands on something
  // inside it. A click beside the items, or on one whose `data-cat` isn't in the table, changes
  // nothing.
  elements['settings-sidebar'].addEventListener('click', ({ target }) => {
    const item = target instanceof Element && target.closest<HTMLElement>('.nav-item');
    const category = item && SETTINGS_NAV.find(({ id }) => id === item.dataset.cat);
    if (category) showPage(category.pages[0]!.id);
  });
  // Another file in place of the old one leaves the dialog open; only when none remains does it
  // close.
  page.onChange(['file'], () => {
    if (!state.file) closeSettings();
  });
  page.commands.add({
    'view.settings': () => openSettings('general-appearance'),
    'help.voices': () => openSettings('voices'),
    'help.narration': () => openSettings('narration-pref'),
    'help.about': () => openSettings('about-app'),
    'help.check-update'() {
      // The page comes first, so that the line which tells of the check is in view when it starts.
      openSettings('about-app');
      void page.about.checkForUpdatesFromUi();
    },
  });
  keepTabWithin(overlay);
  elements['settings-close'].addEventListener('click', closeSettings);
  overlay.addEventListener('pointerdown', ({ target }) => {
    // Presses inside the dialog bubble up to here with another target, and must not close it.
    if (target === overlay) closeSettings();
  });
  elements['btn-settings'].addEventListener('click', () => openSettings('general'));
  elements['ds-import'].addEventListener('click', () => void page.fileActions.importReadingData());
  elements['ds-export'].addEventListener('click', () => void page.fileActions.exportNotes());
  elements['fe-open-encoding'].addEventListener('click', () => {
    if (elements['text-encoding'].hidden) {
      void page.dialogs.showAlert('请先打开一个文本文件');
    } else {
      // Closing comes first: it frees what lies behind and returns the focus before the command
      // runs, and a command may be refused while something lies over the file.
      closeSettings();
      page.commands.run('file.encoding');
    }
  });
  // The banner disables this button while there is nothing to decide, so a click finds a question
  // to show again.
  elements['ds-conflict'].addEventListener('click', () => {
    closeSettings();
    page.conflictBanner.reopenConflictBanner();
  });

  function openStyle(): void {
    if (!state.file) {
      void page.dialogs.showAlert('请先打开一个文件');
    } else {
      closeSettings();
      page.commands.run('view.file-style');
    }
  }
  elements['fs-open-style'].addEventListener('click', openStyle);
  elements['fa-open-style'].addEventListener('click', openStyle);
  elements['fs-save-default'].addEventListener('click', () => {
    page.options.saveAsDefault();
    openStyle();
  });

  const { 'set-theme': themes, 'set-size': sizes } = elements;
  themes.addEventListener('change', () => page.preferences.choose({ theme: themes.value }));
  sizes.addEventListener('change', () => page.preferences.choose({ size: sizes.value }));

  return { isOpen, openSettings, closeSettings };
}

/**
 * The class is for looks, `aria-current` for assistive technology; null removes the attribute
 * rather than leaving it empty.
 */
function mark(item: HTMLElement, isCurrent: boolean): void {
  item.classList.toggle('active', isCurrent);
  item.ariaCurrent = isCurrent ? 'page' : null;
}
