/** What keys do while a text shows: reading, moving, switching between its modes. */

import { editCapabilityOf } from '../../../core/text/domains.ts';
import { modeLabel, nextPresetIn } from '../../../core/view/modes.ts';
import { isMarkdownFile } from '../../../parsers/markdown/source.ts';
import { withKeys } from '../keys/names.ts';
import { ctrl, ctrlAt, type KeyRow, key, withoutAlt, withShift } from '../keys/press.ts';
import type { Suggestion } from './suggestion.ts';
import type { TextPage } from './text-page.ts';
import type { ViewModes } from './view-modes.ts';

export interface TextKeys {
  /** The keys of the mode that shows. */
  now(): readonly KeyRow[];
}

/** One press scrolls so much of the visible height, or so many lines. */
const SCREEN_STEP = 0.9;
const LINE_STEP = 3;

/**
 * Both tables are built once; their conditions and actions read the view and the state only when
 * called, so a change of mode or file needs no new table. `dismissSuggestion` is taken while the
 * rows are built, so the view modes and the suggestion bar must be wired before this call.
 */
export function createTextKeys(
  page: TextPage,
  { viewModes, suggestion }: { readonly viewModes: ViewModes; readonly suggestion: Suggestion },
): TextKeys {
  const { state, elements, textView, modes, showStatus } = page;
  const run = (action: string) => () => page.commands.run(action);
  const shows = (mode: string) => () => textView.viewMode === mode;
  const isPaged = () => textView.options.paging === 'on';
  // Screens and lines add up to one distance, negative towards the start. In a host 800 px high
  // Space moves 0.9 × 800 = 720 px; with lines of 20 px an arrow key moves 3 × 20 = 60 px.
  const scroll = (screens: number, lines: number) => () =>
    textView.scrollBy(screens * textView.host.clientHeight + lines * textView.lineHeight);
  // The message appears only when `change` reports true; otherwise the status line keeps what it
  // says.
  const fold = (change: () => boolean, done: string) => () => {
    if (change()) showStatus(done);
  };

  function togglePreset(): void {
    const mode = textView.viewMode;
    const next = nextPresetIn(mode, state.preset);
    if (next) page.options.switchPreset(next);
    else showStatus(withKeys(`${modeLabel(mode)}视图没有其它排版可切 —— 按 Ctrl+J 可回到原文`));
  }

  function toggleJson(): void {
    const isOffered = viewModes.viewSegments().some(({ id }) => id === 'json');
    // Leaving is tested first, so the key leads back to the plain text even if JSON is no longer
    // offered.
    if (shows('json')()) void viewModes.switchViewMode('plain');
    // Broken JSON is not offered; who asks for it is told the fault.
    else if (isOffered || state.jsonShape?.valid === false) void viewModes.switchViewMode('json');
    else showStatus('当前文件没有可用的 JSON 视图');
  }

  function toggleMarkdown(): void {
    if (shows('markdown')()) void viewModes.switchViewMode('plain');
    else if (isMarkdownFile(state.file?.name ?? '')) void viewModes.switchViewMode('markdown');
    else showStatus('当前文件不是 Markdown');
  }

  // One row serves both tables, so the same key leads into the rendered document and out of it.
  const markdown: KeyRow = { meant: ctrl('m', 'M'), act: toggleMarkdown };

  // Alt rules out both keys; F2 must also come without Ctrl and Meta.
  const edit: KeyRow = {
    meant: withoutAlt((press) => ctrl('e')(press) || (key('F2')(press) && !press.ctrlKey && !press.metaKey)),
    possible: () => editCapabilityOf(state.file?.domain).ok,
    act: run('file.edit'),
  };

  /** A rendered document scrolls and copies as the browser does. */
  const document: readonly KeyRow[] = [
    markdown,
    edit,
    { meant: ctrl('a', 'A'), act: () => modes.markdown.selectAll() },
    { meant: ctrl('f', 'F', 'h', 'H'), act: run('read.find') },
    { meant: withoutAlt(ctrl('g', 'G')), act: run('read.go-to-line') },
  ];

  // Order matters where rows share a key: the paging rows stand before the scrolling ones, so
  // Space turns a page while paging is on and otherwise falls through to scrolling.
  const lines: readonly KeyRow[] = [
    markdown,
    { meant: ctrl('a', 'A'), act: () => textView.selectAll() },
    { meant: ctrlAt('KeyE', 'altKey'), act: togglePreset },
    edit,
    { meant: ctrl('j'), act: toggleJson },
    {
      meant: key('Escape'),
      // Escape belongs to this row only while the bar is on the screen.
      possible: () => elements['suggest-bar'].classList.contains('on'),
      act: suggestion.dismissSuggestion,
    },
    { meant: withShift(key(' ')), possible: isPaged, act: () => void textView.prevPage() },
    { meant: key(' ', 'PageDown'), possible: isPaged, act: () => void textView.nextPage() },
    { meant: key('PageUp'), possible: isPaged, act: () => void textView.prevPage() },
    { meant: withShift(key(' ')), act: scroll(-SCREEN_STEP, 0) },
    { meant: key(' ', 'PageDown'), act: scroll(SCREEN_STEP, 0) },
    { meant: key('PageUp'), act: scroll(-SCREEN_STEP, 0) },
    { meant: key('ArrowDown'), act: scroll(0, LINE_STEP) },
    { meant: key('ArrowUp'), act: scroll(0, -LINE_STEP) },
    { meant: key('Home'), act: () => textView.gotoLine(0) },
    { meant: key('End'), act: () => textView.gotoEnd() },
    { meant: ctrl('f'), act: run('read.find') },
    { meant: ctrl('h'), act: run('search.replace') },
    { meant: withoutAlt(ctrl('g', 'G')), act: run('read.go-to-line') },
    { meant: withShift(key('F3')), act: run('search.previous') },
    { meant: key('F3'), act: run('search.next') },
    { meant: ctrl('E'), act: run('search.extract') },
    {
      meant: ctrlAt('BracketLeft', 'shiftKey'),
      possible: shows('json'),
      act: fold(() => modes.collapseJsonToTopLevel(), withKeys('已折到第一层 —— Ctrl+Shift+] 全部展开')),
    },
    {
      meant: ctrlAt('BracketRight', 'shiftKey'),
      possible: shows('json'),
      act: fold(() => modes.expandAllJsonFolds(), '已全部展开'),
    },
  ];

  // Plain text and JSON share the line rows. The choice is made at each call, so a result kept
  // across a switch of mode goes stale.
  return { now: () => (shows('markdown')() ? document : lines) };
}
