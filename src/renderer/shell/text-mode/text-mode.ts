/**
 * The text mode: every file that the main process serves line by line, in the one text view of the window. The first screen
 * comes with the answer and shows at once; whatever needs reading is only started here, and gives up when the window shows
 * something else by then.
 */

import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { domainOf, specOf } from '../../core/text/domains.ts';
import { fmtNum } from '../../core/text/numbers.ts';
import { describePages } from '../../core/text/pagination.ts';
import { matchPreset } from '../../core/view/presets.ts';
import { linesOnScreen } from '../minimap/screen-lines.ts';
import type { TextViewStatus } from '../text-view/status.ts';
import type { PageContext } from './context.ts';
import { shortenableName } from './file-name.ts';
import { createIndexStatus } from './index-status.ts';

export interface TextFiles {
  openTextFile(meta: FileOpenMeta, positionFallback?: ReadingPosition | null): FileOpenMeta;
  exitTextMode(): void;
  /** The line at the lower edge of the window. */
  showStatus(text: string): void;
}

const TITLE_WITHOUT_FILE = '澄页阅读器';

export function wireTextFiles(page: PageContext): TextFiles {
  const { state, elements, koviReader } = page;
  const { textView, textFog, minimap } = page.views;

  // The keyboard scrolls and selects there.
  textView.host.tabIndex = 0;

  const showStatus = (text: string) => {
    elements['text-status'].textContent = text;
  };

  const indexStatus = createIndexStatus({
    state,
    koviReader,
    elements,
    showStatus,
    jsonRows: () => (textView.viewMode === 'json' ? textView.list.totalLines : null),
    onExactCount(count) {
      textView.setExactLineCount(count);
      page.positions.finishRestore();
      // Whether a text is one JSON document can be told only now.
      if (textView.viewMode === 'plain') page.viewModes.syncModeSeg(state.currentTextMeta ?? undefined);
      page.minimapFit.syncMinimap();
    },
  });

  page.onChange(['currentTextMeta'], () => {
    const name = state.currentTextMeta?.name;
    elements['tb-title'].replaceChildren(...(name === undefined ? [] : [shortenableName(name)]));
    document.title = name === undefined ? TITLE_WITHOUT_FILE : `${name} — Kovi Reader`;
  });
  page.onChange(['textMode'], () => {
    for (const name of ['has-book', 'text-domain']) document.body.classList.toggle(name, state.textMode);
  });

  page.onChange(['currentEncoding'], () => {
    elements['text-encoding'].textContent = state.currentEncoding?.label ?? '';
  });

  textView.onStatus((status) => {
    if (!state.textMode) return;
    page.positions.notifyPositionChanged();
    if (status.options.minimap === 'on' && !status.filtered) {
      minimap.sync(status.currentLine, linesOnScreen(textView.list));
    }
    // This comes with every frame of scrolling: writing what stands there already would cost a layout.
    const label = placeLabel(status);
    if (elements['text-pos'].textContent !== label) elements['text-pos'].textContent = label;
  });

  function openTextFile(meta: FileOpenMeta, positionFallback: ReadingPosition | null = null): FileOpenMeta {
    // The main process may still hold the rows of an earlier filter. Its requests are served in order: this one is first.
    koviReader.bigfile.filter(meta.path, '').catch(() => {});

    const currentDomain = domainOf(meta.name);
    const { opts, base } = page.options.resolveOptions(meta, currentDomain);
    // In place before anything waits: pushes about the file are already on their way.
    page.change({
      textMode: true,
      currentTextPath: meta.path,
      currentTextMeta: meta,
      currentDomain,
      currentPreset: matchPreset(opts, specOf(currentDomain).options) ?? base,
      currentEncoding: meta.encoding,
    });
    textView.open(meta, opts);
    minimap.reset();
    minimap.setTotalLines(meta.estimatedLines);
    page.minimapFit.syncMinimap();
    page.options.syncOptButton();
    page.suggestion.refreshSuggestion(meta);
    indexStatus.follow(meta);
    void restoreTextPosition(meta, positionFallback);
    void page.fileTree.afterFileOpened(meta.path);
    return meta;
  }

  /** Place, fog and view mode, one after the other: a mode takes over the place that is on the screen. */
  async function restoreTextPosition(
    meta: FileOpenMeta,
    positionFallback: ReadingPosition | null,
  ): Promise<void> {
    const { shown } = state;
    await page.positions.restoreFilePosition(meta.path, positionFallback);
    if (state.shown !== shown) return;
    void textFog.restoreFog();
    await page.viewModes.restoreViewMode(meta);
  }

  function exitTextMode(): void {
    if (!state.textMode) return;
    textFog.flushFog();
    textView.parts.markdown?.hide();
    page.change({ textMode: false, currentTextPath: null, currentEncoding: null });
    page.settings.closeSettings();
    page.suggestion.hideSuggestion();
    minimap.reset();
    document.body.classList.remove('mm-suppressed');
    showStatus('');
    elements['text-pos'].textContent = '';
  }

  return { openTextFile, exitTextMode, showStatus };
}

/** Where the reader is, in the words that fit what is shown. */
export function placeLabel(status: TextViewStatus): string {
  const { currentLine, totalLines, originalLine, filtered, exact, pages } = status;
  if (totalLines === 0) return filtered ? '没有匹配的行' : '空文件';
  const row = fmtNum(currentLine + 1);
  const total = fmtNum(totalLines);
  if (filtered)
    return `第 ${originalLine === null ? '…' : fmtNum(originalLine + 1)} 行（过滤后 ${row}/${total}）`;
  if (pages) return `${describePages(pages)} · 第 ${row} 行`;
  return `第 ${row} 行 / ${exact ? '' : '约 '}${total} 行`;
}
