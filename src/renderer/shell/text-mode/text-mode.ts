/**
 * The text mode: every file that the main process serves line by line, in the one text view of the window. The first screen
 * comes with the answer and shows at once; whatever needs reading is only started here, and gives up when the window shows
 * something else by then.
 */

import type { FileOpenMeta, IndexedOpen } from '../../../bridge/families/files.ts';
import { TEXT_SIZES } from '../../../core/paper/typography.ts';
import { isSameFilePath } from '../../../core/project/identity.ts';
import { domainOf } from '../../../core/text/domains.ts';
import { fmtNum } from '../../../core/text/numbers.ts';
import { describePages } from '../../../core/text/pagination.ts';
import { metricsOf, valueLabel } from '../../../core/view/options.ts';
import type { OptionSet } from '../../../core/view/registry.ts';
import { showLinePreview } from '../../minimap/line-preview.ts';
import { MinimapView } from '../../minimap/minimap-view.ts';
import { createTextFog } from '../../text-view/fog/text-fog.ts';
import { TextModes } from '../../text-view/modes.ts';
import type { TextViewStatus } from '../../text-view/status.ts';
import { TextView } from '../../text-view/text-view.ts';
import type { FilePage } from '../file-page.ts';
import type { KeyRow } from '../keys/press.ts';
import type { Entry, TextFile } from '../open-file.ts';
import { wireGoToLine } from './go-to-line.ts';
import { type JsonCheck, wireJsonCheck } from './json-check.ts';
import { createTextKeys } from './keys.ts';
import { type MinimapFit, wireMinimapFit } from './minimap-fit.ts';
import { wireOwnParagraphs } from './own-paragraphs.ts';
import { createReadAgain, type ReadAgain, type Standing } from './read-again.ts';
import { createIndexStatus } from './size-and-lines.ts';
import { type Suggestion, wireSuggestion } from './suggestion.ts';
import type { TextPage, TextViews } from './text-page.ts';
import { type ViewModes, wireViewModes } from './view-modes.ts';

export interface TextMode extends TextViews {
  readonly minimapFit: MinimapFit;
  readonly viewModes: ViewModes;
  readonly suggestion: Suggestion;
  readonly jsonCheck: JsonCheck;
  readonly readAgain: ReadAgain;
  /** For what works on the lines: these keys come before those of every text, while there are any. */
  addKeys(rows: () => readonly KeyRow[]): void;
}

export function wireTextMode(shell: FilePage): TextMode {
  const { state, elements, koviReader } = shell;
  const views = createViews(shell);
  const { textView, textFog, minimap } = views;
  const page: TextPage = { ...shell, ...views };
  const minimapFit = wireMinimapFit(page);
  const viewModes = wireViewModes(page);
  const suggestion = wireSuggestion(page);
  const jsonCheck = wireJsonCheck({ ...page, suggestion });
  wireGoToLine(page);
  const ownParagraphs = wireOwnParagraphs(page);
  const keys = createTextKeys(page, { viewModes, suggestion });

  const firstKeys: (() => readonly KeyRow[])[] = [];
  let isShown = false;
  // The keyboard scrolls and selects there.
  Object.assign(textView.host, { tabIndex: 0, role: 'region', ariaLabel: '正文' });

  const indexStatus = createIndexStatus({
    ...shell,
    jsonRows: () => (textView.viewMode === 'json' ? textView.list.totalLines : null),
    onExactCount(count, file) {
      textView.setExactLineCount(count);
      // Whether a text is one JSON document can be told only now.
      if (textView.viewMode === 'plain') viewModes.detect(file.meta);
      minimapFit.syncMinimap();
    },
  });

  page.onChange(['themeId'], () => {
    textView.applyTheme(state.themeId);
    minimap.applyTheme(state.themeId);
  });
  page.onChange(['textSize'], () => {
    textView.setFontSize(TEXT_SIZES[state.textSize]!);
    minimapFit.syncMinimap();
  });

  /** After a choice, as a sentence; "" where it shows. */
  function whyNothingShows(patch: OptionSet, lineHeightBefore: number): string {
    if (patch.minimap === 'on') {
      const { reason } = minimapFit.minimapState();
      return reason && `概览图未显示：${reason}`;
    }
    if (patch.jsonLint === 'on') return jsonCheck.markFaults();
    // Lines are whole pixels high, so small letters have fewer steps.
    const isSame = patch.density !== undefined && textView.lineHeight === lineHeightBefore;
    return isSame ? '这个字号下行距不变，换衬线字体或大一号就能看出差别' : '';
  }

  const readAgain = createReadAgain({ ...page, viewModes });
  /** How the window showed the text that has just left the screen. */
  let left: Standing | null = null;
  let rereading = Promise.resolve();

  /** The rows in force are others than those on the screen. */
  function reread(file: TextFile, before: Standing): void {
    indexStatus.follow(file);
    rereading = readAgain.follow(file.closed, before);
  }

  /** The open text, when this is its path. */
  const openAt = (path: string) =>
    state.file?.kind === 'text' && isSameFilePath(path, state.file.path) ? state.file : null;

  // Before all others who hear of it: what is asked from now on is asked about the rows in force.
  for (const change of ['bigfile:replaced', 'encoding:changed', 'book:content-replaced'] as const) {
    koviReader.on(change, ({ path, rows }) => {
      const file = openAt(path);
      if (!file) return;
      const before = readAgain.standing();
      textView.followRows(rows);
      // Another window has read a changed file again.
      if (change === 'bigfile:replaced') reread(file, before);
    });
  }

  koviReader.on('encoding:changed', ({ path, encoding }) => {
    const file = openAt(path);
    if (file) void readAgain.readAs(file, encoding);
  });

  // The window's rows went with an open that came to nothing, or others came while the file was on its way to the screen.
  textView.onRefused((rows) => {
    const { file } = state;
    if (file?.kind !== 'text') return;
    const before = readAgain.standing();
    textView.followRows(rows);
    reread(file, before);
    if (rows.reading.encoding === state.encoding?.id) return;
    void koviReader.encoding.info(file.path).then((encoding) => {
      if (!file.closed.aborted && encoding.error === undefined) page.change({ encoding });
    });
  });

  let shownPlace = '';
  function showPlace(label: string): void {
    // This comes with every frame of scrolling: writing what stands there already would cost a layout.
    if (label === shownPlace) return;
    shownPlace = elements['text-pos'].textContent = label;
  }

  textView.onStatus((status) => {
    if (!isShown) return;
    if (textView.viewMode !== state.viewMode) page.change({ viewMode: textView.viewMode });
    page.positions.notifyPositionChanged();
    minimapFit.followText(status);
    const label = placeLabel(status);
    showPlace(label);
    // An empty page says why it is empty.
    if (status.totalLines === 0) textView.host.dataset.empty = label;
    else delete textView.host.dataset.empty;
  });
  textView.onNotice(shell.showStatus);
  textFog.onFogRadiusChange((value) => {
    page.options.follow();
    shell.showStatus(`揭示范围：${valueLabel('fogRadius', value)}`);
  });
  addEventListener('beforeunload', () => textFog.flushFog());

  function enter(meta: FileOpenMeta, { closed, options, isSame, again }: Entry): TextFile {
    isShown = true;
    const before = isSame ? left : null;
    const mode = before?.mode ?? viewModes.rememberedMode(meta);
    textView.open(meta, options, again && mode === 'markdown' ? mode : 'plain');
    minimap.reset();
    minimap.setTotalLines(meta.estimatedLines);
    /** The lines show only until the rendered document is there again. */
    let becomesDocument = mode === 'markdown';
    return {
      kind: 'text',
      meta,
      path: meta.path,
      name: meta.name,
      domain: domainOf(meta.name),
      closed,
      get rowsName() {
        return textView.rowsName;
      },
      rowsAre(rows) {
        if (rows.id !== textView.rows?.id) textView.surface.refused(rows);
      },
      place() {
        const { fileLine } = textView;
        if (fileLine === null) return null;
        const { row, offset } = views.modes.place();
        return { kind: 'text', line: fileLine, ...(row === fileLine && offset > 0 && { offset }) };
      },
      async resume(stored) {
        if (stored?.kind === 'text') {
          textView.gotoFileLine(stored.line);
          views.modes.returnTo({ row: stored.line, offset: stored.offset ?? 0 });
        }
        void textFog.restoreFog();
        // A mode takes over the place that is on the screen.
        // Somebody may have asked for the source meanwhile.
        if (mode === 'markdown' && !becomesDocument) return;
        if (again && before) await readAgain.comeBack(before);
        else if (before) await viewModes.renewViewMode(mode);
        else await viewModes.restoreViewMode(meta);
        becomesDocument = false;
      },
      get options() {
        return textView.options;
      },
      setOptions(patch) {
        const { lineHeight } = textView;
        const result = textView.setOptions(patch);
        const withoutEffect = result.changed.length > 0 ? whyNothingShows(patch, lineHeight) : '';
        return withoutEffect === '' ? result : { ...result, withoutEffect };
      },
      get keys() {
        return [...firstKeys.flatMap((rows) => rows()), ...keys.now()];
      },
      resetFog: textFog.resetFog,
      async followLines({ windowEnd, delta }) {
        textFog.abandonFog();
        await rereading;
        if (closed.aborted || state.over?.kind === 'edit') return;
        const { fileLine } = textView;
        if (fileLine !== null && fileLine >= windowEnd) textView.gotoFileLine(fileLine + delta);
        textFog.reset();
        await textFog.restoreFog();
      },
      get textPx() {
        return metricsOf(textView.options, textView.fontSize).fontSize;
      },
      get makeRoom() {
        // A rendered document has a measure of its own, and nothing to set or to find.
        const { coming } = views.modes;
        const isDocument = becomesDocument || (coming ?? textView.viewMode) === 'markdown';
        if (!isDocument) return undefined;
        return () => {
          becomesDocument = false;
          return viewModes.switchViewMode('plain');
        };
      },
      close() {
        isShown = false;
        textFog.flushFog();
        left = readAgain.standing();
        page.change({ encoding: null, jsonShape: null, viewMode: 'plain' });
        minimap.reset();
        document.body.classList.remove('mm-suppressed');
        shell.describeFile('');
        showPlace('');
      },
    };
  }

  page.onChange(['file'], () => {
    const { file } = state;
    if (file?.kind !== 'text') {
      textView.parts.markdown?.hide();
      suggestion.hideSuggestion();
      viewModes.syncModeSeg();
      return;
    }
    page.change({ encoding: file.meta.encoding });
    minimapFit.syncMinimap();
    viewModes.detect(file.meta);
    suggestion.refreshSuggestion(file.meta);
    indexStatus.follow(file);
  });

  page.opening.add({
    takes: (answer) => answer.channel === 'indexed',
    prepare: (answer) => (entry) => {
      const opened = answer as IndexedOpen;
      ownParagraphs.show(opened.firstLines);
      return enter(opened, entry);
    },
  });

  return {
    ...views,
    minimapFit,
    viewModes,
    suggestion,
    jsonCheck,
    readAgain,
    addKeys: (rows) => void firstKeys.push(rows),
  };
}

function createViews({ elements, koviReader }: FilePage): TextViews {
  const textView = new TextView(elements['text-view'], koviReader.bigfile);
  const minimap = new MinimapView(elements.minimap, {
    fetchLines: (start, count) => textView.fetchLinesFor(start, count),
    textVersion: () => textView.textVersion,
    viewLineOf: (line) => textView.viewLineOf(line),
    onSeek: (line) => (line === null ? textView.gotoEnd() : textView.gotoLine(line)),
    onPreview: (line) => showLinePreview(elements['mm-bubble'], minimap, line),
  });
  // The strip is no part of what scrolls, but lies beside it.
  elements.minimap.addEventListener(
    'wheel',
    ({ deltaX, deltaY, ctrlKey }) => {
      if (!ctrlKey) textView.host.scrollBy(deltaX, deltaY);
    },
    { passive: true },
  );
  const textFog = createTextFog(textView, koviReader.project);
  textView.parts.fog = textFog;
  return { textView, minimap, textFog, modes: new TextModes(textView) };
}

/** Where the reader is, in the words that fit what is shown. */
function placeLabel(status: TextViewStatus): string {
  const { currentLine, totalLines, originalLine, filtered, sorted, exact, pages } = status;
  if (totalLines === 0) return filtered ? '没有匹配的行' : '空文件';
  const row = fmtNum(currentLine + 1);
  const total = fmtNum(totalLines);
  if (filtered)
    return `第 ${originalLine === null ? '…' : fmtNum(originalLine + 1)} 行（${sorted ? '排序' : '过滤'}后 ${row}/${total}）`;
  if (pages) return `${describePages(pages)} · 第 ${row} 行`;
  return `第 ${row} 行 / ${exact ? '' : '约 '}${total} 行`;
}
