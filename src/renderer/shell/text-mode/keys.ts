/**
 * What each key does, by where it counts. In each list the first row that is meant and possible acts, so Escape closes one
 * layer a press, the innermost first.
 */

import { modeLabel, nextPresetIn } from '../../../core/view/modes.ts';
import { isMarkdownFile } from '../../../parsers/markdown/source.ts';
import type { PageContext } from '../context.ts';
import { ctrl, ctrlAt, key, type Meant, type Press, withoutShift, withShift } from './press.ts';

/**
 * Rows that share a key depend on their order: one without `possible` acts whenever its key is
 * pressed, so it ends the search and belongs after those with a condition. PageDown in `text`
 * turns the page while paging is on, and otherwise falls through to the row that scrolls.
 */
export interface Row {
  readonly meant: Meant;
  readonly act: (press: Press) => void;
  /** Always, when absent. */
  readonly possible?: () => boolean;
}

export interface Rows {
  readonly anywhere: readonly Row[];
  /** Nothing else counts while a person types or chooses. */
  readonly inFields: readonly Row[];
  /**
   * Two rows here take Escape: while the bar about a changed file is on, the key hides it, and
   * only without that bar does it close the settings.
   */
  readonly commands: readonly Row[];
  readonly text: readonly Row[];
  /** A rendered document, which scrolls, selects and copies as the browser does. */
  readonly document: readonly Row[];
}

/** One press scrolls so much of the visible height, or so many lines. */
const SCREEN_STEP = 0.9;
/**
 * Multiplied by the line height, so at 24 px a line one arrow press moves 72 px.
 */
const LINE_STEP = 3;

/**
 * Builds the rows from closures that read the view, the state and the page's classes at the press,
 * not here, so the same rows stay right when the mode, the paging or the open file changes.
 */
export function createRows(page: PageContext): Rows {
  const { state, elements } = page;
  const { textView, modes } = page.views;
  const { showStatus } = page.textFiles;

  const menu = (action: string) => () => page.menuBar.dispatchMenuAction(action);
  const refresh = () => void page.fileChanges.refreshCurrent();
  const shows = (mode: string) => () => textView.viewMode === mode;
  const isOn = (id: 'suggest-bar' | 'file-changed-bar') => () => elements[id].classList.contains('on');
  const isPaged = () => textView.options.paging === 'on';
  // Both distances are added up in pixels, and a negative number leads back: at a height of 800
  // px, `scroll(-SCREEN_STEP, 0)` moves up by 720 px. The tenth that remains keeps some of the old
  // lines in sight.
  const scroll = (screens: number, lines: number) => () =>
    textView.scrollBy(screens * textView.host.clientHeight + lines * textView.lineHeight);
  // The message appears only when `change` answers true; otherwise the press passes without a
  // word.
  const fold = (change: () => boolean, done: string) => () => {
    if (change()) showStatus(done);
  };

  function togglePreset(): void {
    const mode = textView.viewMode;
    // Where the mode has no other preset to go to, the press ends in a status message instead of a
    // switch.
    const next = nextPresetIn(mode, state.currentPreset);
    if (next) page.options.switchPreset(next);
    else showStatus(`${modeLabel(mode)}视图没有其它排版可切 —— 按 Ctrl+J 可回到原文`);
  }

  function toggleJson(): void {
    const isOffered = page.viewModes.viewSegments().some(({ id }) => id === 'json');
    // Leaving comes first, so the key leads back to the lines even if JSON is no longer on offer.
    if (shows('json')()) void page.viewModes.switchViewMode('plain');
    // Broken JSON is not offered; who asks for it is told the fault.
    else if (isOffered || state.currentJsonDetect?.valid === false) {
      void page.viewModes.switchViewMode('json');
    } else showStatus('当前文件没有可用的 JSON 视图');
  }

  // One row serves both lists, since the key works both ways: in `text` it renders the document,
  // in `document` it brings the lines back.
  const markdown: Row = {
    meant: ctrl('m', 'M'),
    possible: () => isMarkdownFile(state.currentTextMeta?.name ?? ''),
    act: () => void page.viewModes.switchViewMode(shows('markdown')() ? 'plain' : 'markdown'),
  };

  return {
    anywhere: [{ meant: ctrl('b'), act: () => page.fileTree.setFileTree(!state.treeOpen) }],
    inFields: [{ meant: key('Escape'), act: ({ target }) => (target as HTMLElement).blur() }],
    commands: [
      { meant: ctrl(','), act: () => page.settings.openSettings('general') },
      { meant: withShift(ctrl('N')), act: menu('file.new-window') },
      { meant: ctrl('o'), act: menu('file.open') },
      { meant: withoutShift(ctrl('r', 'R')), act: refresh },
      { meant: key('F5'), act: refresh },
      { meant: key('F11'), act: menu('view.fullscreen') },
      { meant: key('Escape'), possible: isOn('file-changed-bar'), act: page.fileChanges.hideFileChangedBar },
      { meant: key('Escape'), possible: page.settings.isOpen, act: page.settings.closeSettings },
    ],
    document: [markdown, { meant: ctrl('f', 'F', 'h', 'H'), act: menu('read.find') }],
    text: [
      markdown,
      { meant: withoutShift(ctrl('d', 'D')), act: menu('file.diff') },
      { meant: ctrlAt('KeyE', 'altKey'), act: togglePreset },
      { meant: ctrl('e'), act: menu('file.edit') },
      { meant: ctrl('j'), act: toggleJson },
      { meant: key('Escape'), possible: isOn('suggest-bar'), act: page.suggestion.dismissSuggestion },
      { meant: withShift(key(' ')), possible: isPaged, act: () => void textView.prevPage() },
      { meant: key(' ', 'PageDown'), possible: isPaged, act: () => void textView.nextPage() },
      { meant: key('PageUp'), possible: isPaged, act: () => void textView.prevPage() },
      { meant: key(' ', 'PageDown'), act: scroll(SCREEN_STEP, 0) },
      { meant: key('PageUp'), act: scroll(-SCREEN_STEP, 0) },
      { meant: key('ArrowDown'), act: scroll(0, LINE_STEP) },
      { meant: key('ArrowUp'), act: scroll(0, -LINE_STEP) },
      { meant: key('Home'), act: () => textView.gotoLine(0) },
      { meant: key('End'), act: () => textView.gotoLine(textView.list.totalLines - 1) },
      { meant: ctrl('f', 'h'), act: menu('read.find') },
      {
        meant: ctrlAt('BracketLeft', 'shiftKey'),
        possible: shows('json'),
        act: fold(modes.collapseJsonToTopLevel, '已折到第一层 —— Ctrl+Shift+] 全部展开'),
      },
      {
        meant: ctrlAt('BracketRight', 'shiftKey'),
        possible: shows('json'),
        act: fold(modes.expandAllJsonFolds, '已全部展开'),
      },
    ],
  };
}
