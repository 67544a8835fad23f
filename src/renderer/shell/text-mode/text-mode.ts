/**
 * The text mode: every file that the main process serves line by line, in the one text view of the window. The first screen
 * comes with the answer and shows at once; whatever needs reading is only started here, and gives up when the window shows
 * something else by then.
 */

import type { IndexedOpen } from '../../../bridge/families/files.ts';
import { areSameLines, type Rows } from '../../../core/app/reading.ts';
import { TEXT_SIZES } from '../../../core/paper/typography.ts';
import { fmtNum } from '../../../core/text/format-numbers.ts';
import { describePages } from '../../../core/text/page-count.ts';
import { valueLabel } from '../../../core/view/option-rules.ts';
import { showLinePreview } from '../../minimap/line-preview.ts';
import { MinimapView } from '../../minimap/minimap-view.ts';
import { createTextFog, type TextFog } from '../../text-view/fog/text-fog.ts';
import { TextModes } from '../../text-view/modes.ts';
import type { FileLine } from '../../text-view/numberings.ts';
import type { TextViewStatus } from '../../text-view/status.ts';
import { TextView } from '../../text-view/text-view.ts';
import type { FilePage } from '../file-page.ts';
import type { KeyRow } from '../keys/press.ts';
import type { Entry, TextFile } from '../open-file.ts';
import { readBytes } from '../sent-bytes.ts';
import { wireGoToLine } from './go-to-line.ts';
import { type JsonCheck, wireJsonCheck } from './json-check.ts';
import { type MinimapFit, wireMinimapFit } from './minimap-fit.ts';
import { TextNews } from './news.ts';
import { OpenText, type OpenTextPage } from './open-text.ts';
import { type OwnParagraphsShown, wireOwnParagraphs } from './own-paragraphs.ts';
import { createReadAgain, type ReadAgain, type Standing } from './read-again.ts';
import { createIndexStatus, type IndexStatus } from './size-and-lines.ts';
import { type Suggestion, wireSuggestion } from './suggestion.ts';
import { createTextKeys, type TextKeys } from './text-keys.ts';
import type { TextPage, TextViews } from './text-page.ts';
import { type ViewModes, wireViewModes } from './view-modes.ts';

export const wireTextMode = (page: FilePage): TextMode => new TextMode(page);

export class TextMode implements TextViews {
  readonly textView: TextView;
  readonly minimap: MinimapView;
  readonly textFog: TextFog;
  readonly modes: TextModes;
  readonly minimapFit: MinimapFit;
  readonly viewModes: ViewModes;
  readonly suggestion: Suggestion;
  readonly jsonCheck: JsonCheck;
  readonly readAgain: ReadAgain;
  readonly news: TextNews;

  readonly #page: TextPage;
  readonly #ownParagraphs: OwnParagraphsShown;
  readonly #indexStatus: IndexStatus;
  readonly #keys: TextKeys;
  readonly #firstKeys: (() => readonly KeyRow[])[] = [];
  #isShown = false;
  /** How the window showed the text that has just left the screen. */
  #left: Standing | null = null;
  #rereading: Promise<FileLine | null> = Promise.resolve(null);
  #shownPlace = '';

  constructor(shell: FilePage) {
    const views = createViews(shell);
    const page: TextPage = { ...shell, ...views };
    this.#page = page;
    this.textView = views.textView;
    this.minimap = views.minimap;
    this.textFog = views.textFog;
    this.modes = views.modes;
    this.minimapFit = wireMinimapFit(page);
    this.viewModes = wireViewModes(page);
    this.suggestion = wireSuggestion(page);
    this.jsonCheck = wireJsonCheck({ ...page, suggestion: this.suggestion });
    wireGoToLine(page);
    this.#ownParagraphs = wireOwnParagraphs(page);
    this.#keys = createTextKeys(page, this);
    this.readAgain = createReadAgain({ ...page, viewModes: this.viewModes });
    this.#indexStatus = this.#createIndexStatus();
    // The keyboard scrolls and selects there.
    Object.assign(this.textView.host, { tabIndex: 0, role: 'region', ariaLabel: '正文' });

    this.#followLook();
    this.news = this.#followNews();
    this.#followRefusals();
    this.textView.onStatus((status) => this.#tellStatus(status));
    this.textView.onNotice(shell.showStatus);
    addEventListener('beforeunload', () => this.textFog.flushFog());
    page.onChange(['file'], () => this.#takeFile());
    page.opening.add({
      takes: (answer) => answer.channel === 'indexed',
      prepare: (answer) => (entry) => this.#enter(answer as IndexedOpen, entry),
    });
  }

  /** For what works on the lines: these keys come before those of every text, while there are any. */
  addKeys(rows: () => readonly KeyRow[]): void {
    this.#firstKeys.push(rows);
  }

  #createIndexStatus(): IndexStatus {
    const { textView } = this;
    return createIndexStatus({
      ...this.#page,
      jsonRows: () => (textView.viewMode === 'json' ? textView.list.totalLines : null),
      whenLetGo: (act) => textView.whenLetGo(act),
      onExactCount: (count, file) => {
        textView.setExactLineCount(count);
        this.#ownParagraphs.linesAreCounted(count);
        // Whether a text is one JSON document can be told only now.
        if (textView.viewMode === 'plain') this.viewModes.detect(file.meta);
        this.minimapFit.syncMinimap();
      },
    });
  }

  #followLook(): void {
    const { state, onChange, options, showStatus } = this.#page;
    onChange(['themeId'], () => {
      this.textView.applyTheme(state.themeId);
      this.minimap.applyTheme(state.themeId);
    });
    onChange(['textSize'], () => {
      this.textView.setFontSize(TEXT_SIZES[state.textSize]!);
      this.minimapFit.syncMinimap();
    });
    this.textFog.onFogRadiusChange((value) => {
      options.follow();
      showStatus(`揭示范围：${valueLabel('fogRadius', value)}`);
    });
  }

  // The rows in force

  #followNews(): TextNews {
    const { textView } = this;
    return new TextNews(this.#page, {
      ...this.#indexStatus.hears,
      // Another window has read a changed file again, or has saved it.
      'bigfile:replaced': (file, { rows, linesMoved }) => this.#follow(file, rows, linesMoved),
      'encoding:changed': (file, { rows, encoding }) => {
        const before = this.readAgain.standing();
        textView.followRows(rows);
        void this.readAgain.readAs(file, encoding, before);
      },
      // Before it writes, a save takes up what other programs have appended.
      'book:content-replaced': (file, { lineCount, bytesWritten }) => {
        if (lineCount !== undefined) this.#indexStatus.counted(file, lineCount, bytesWritten);
      },
    });
  }

  // The window's rows went with an open that came to nothing, or others came while the file was on its way to the screen.
  #followRefusals(): void {
    this.textView.onRefused((rows) => {
      const { file } = this.#page.state;
      if (file?.kind !== 'text') return;
      const shown = this.textView.rows;
      const areSame = shown !== null && areSameLines(shown, rows);
      this.#follow(file, rows, !areSame);
      void this.#followEncoding(file, rows);
    });
  }

  /** These are in force, and others are on the screen. */
  #follow(file: TextFile, rows: Rows, linesMoved: boolean): void {
    const { textView } = this;
    // Formatted rows and a rendered document are made anew, and so is what has not been read yet.
    if (linesMoved || textView.viewMode !== 'plain' || textView.areRowsOld) this.#reread(file, rows);
    // Nothing moves under whoever reads, or types into a cell.
    else if (textView.followRows(rows)) void textView.reloadContent();
  }

  #reread(file: TextFile, rows: Rows): void {
    const before = this.readAgain.standing();
    this.textView.followRows(rows);
    this.#indexStatus.follow(file);
    this.#rereading = this.readAgain.follow(file.closed, before).then(() => before.line);
  }

  async #followEncoding(file: TextFile, { reading }: Rows): Promise<void> {
    const { state, koviReader, change } = this.#page;
    if (reading.encoding === state.encoding?.id) return;
    const encoding = await koviReader.encoding.info(file.path);
    if (!file.closed.aborted && encoding.error === undefined) change({ encoding });
  }

  // The file

  #enter(opened: IndexedOpen, entry: Entry): TextFile {
    this.#ownParagraphs.show(opened.firstLines);
    const page: OpenTextPage = {
      ...this.#page,
      viewModes: this.viewModes,
      readAgain: this.readAgain,
      jsonCheck: this.jsonCheck,
      minimapFit: this.minimapFit,
      keysNow: () => [...this.#firstKeys.flatMap((rows) => rows()), ...this.#keys.now()],
      reread: () => this.#rereading,
      left: (standing) => this.#leave(standing),
    };
    const file = new OpenText(page, opened, entry, entry.isSame ? this.#left : null);
    this.#isShown = true;
    this.textView.surface.emit();
    return file;
  }

  #takeFile(): void {
    const { state, change } = this.#page;
    const { file } = state;
    if (file?.kind !== 'text') {
      this.textView.parts.markdown?.hide();
      this.suggestion.hideSuggestion();
      this.viewModes.syncModeSeg();
      return;
    }
    change({ encoding: file.meta.encoding });
    this.minimapFit.syncMinimap();
    this.viewModes.detect(file.meta);
    this.suggestion.refreshSuggestion(file.meta);
    this.#indexStatus.follow(file);
  }

  #leave(standing: Standing): void {
    this.#isShown = false;
    this.#left = standing;
    this.#page.change({ encoding: null, jsonShape: null, viewMode: 'plain' });
    document.body.classList.remove('mm-suppressed');
    this.#page.describeFile('');
    this.#showPlace('');
  }

  // The status line

  #tellStatus(status: TextViewStatus): void {
    if (!this.#isShown) return;
    const { state, change, positions } = this.#page;
    const { viewMode, host } = this.textView;
    if (viewMode !== state.viewMode) change({ viewMode });
    positions.notifyPositionChanged();
    this.minimapFit.followText(status);
    const label = placeLabel(status);
    this.#showPlace(label);
    // An empty page says why it is empty.
    if (status.totalLines === 0) host.dataset.empty = label;
    else delete host.dataset.empty;
  }

  /** This comes with every frame of scrolling: writing what stands there already would cost a layout. */
  #showPlace(label: string): void {
    if (label === this.#shownPlace) return;
    this.#shownPlace = this.#page.elements['text-pos'].textContent = label;
  }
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
  const modes = new TextModes(textView, (path, read) => readBytes({ koviReader }, path, read), koviReader);
  return { textView, minimap, textFog, modes };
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
