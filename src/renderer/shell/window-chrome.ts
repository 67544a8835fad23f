/**
 * The band at the top of the window. The system's own frame moves and closes the window, so the band has only the name,
 * the menus and a few tools, which come when the pointer comes near. A close drops nothing unsaved without a question.
 */

import { mayFail } from '../../core/app/faults.ts';
import { sentenceOfAwaited } from './awaited-file.ts';
import type { PageBase } from './base.ts';
import { shortenableName } from './file-name.ts';
import type { Leaving } from './leaving.ts';

/** Down to here, in px from the top, the pointer brings the tools. */
const REACH_PX = 60;
const HIDE_DELAY_MS = 400;

const TITLE_WITHOUT_FILE = '澄页阅读器';
/** The kinds of files for which the style sheets have a layout of their own. */
const DOMAIN_MARKS = ['text', 'pdf', 'image'] as const;
const OVER_MARKS = ['edit'] as const;

export function wireWindowChrome(page: PageBase & { readonly leaving: Leaving }): void {
  const { state, koviReader, elements } = page;
  const marks = document.body.classList;

  page.onChange(['file', 'over', 'awaited'], () => {
    const { file, over, awaited } = state;
    const title = over?.title ?? file?.title ?? file?.name;
    const shown = awaited === null ? title : sentenceOfAwaited(awaited);
    elements['tb-title'].replaceChildren(...(shown === undefined ? [] : [shortenableName(shown)]));
    elements['tb-title'].hidden = shown === undefined;
    elements['tb-title'].classList.toggle('awaits', awaited !== null);
    document.title = title === undefined ? TITLE_WITHOUT_FILE : `${title} — Kovi Reader`;
    marks.toggle('has-book', file !== null);
    for (const kind of DOMAIN_MARKS) marks.toggle(`${kind}-domain`, file?.kind === kind);
    for (const kind of OVER_MARKS) marks.toggle(`${kind}-domain`, over?.kind === kind);
  });
  page.commands.add({ 'view.fullscreen': () => void koviReader.toggleFullscreen() });

  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  addEventListener('pointermove', ({ clientY }) => {
    clearTimeout(hideTimer);
    if (clientY < REACH_PX) marks.add('show-ui');
    else hideTimer = setTimeout(() => marks.remove('show-ui'), HIDE_DELAY_MS);
  });

  const setMaximizedUI = (isMaximized: boolean) => void marks.toggle('win-maximized', isMaximized);
  koviReader.on('window:maximize', ({ maximized }) => setMaximizedUI(maximized));
  // It may come back maximised from its last run.
  koviReader.window.isMaximized().then(setMaximizedUI).catch(mayFail);
  elements.titlebar.addEventListener('dblclick', async ({ target }) => {
    if (target instanceof Element && target.closest('button, select, input, a')) return;
    setMaximizedUI(await koviReader.window.toggleMaximize());
  });

  let allowClose = false;
  addEventListener('beforeunload', (event) => {
    if (allowClose || !page.leaving.hasUnsavedWork()) return;
    event.preventDefault();
    // An unload can't wait for an answer: the window stays, and closes by itself once the person agrees.
    setTimeout(async () => {
      if (!(await page.leaving.confirmLeave('关闭窗口'))) return;
      allowClose = true;
      window.close();
    });
  });
}
