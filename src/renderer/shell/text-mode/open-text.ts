/** The open text, as the shell asks it: where the reader is, how it looks, what keys do. One object for each open. */

import type { ContentReplaced } from '../../../bridge/families/edit.ts';
import type { FileOpenMeta } from '../../../bridge/families/files.ts';
import type { Rows, RowsName } from '../../../core/app/reading.ts';
import type { ReadingPosition } from '../../../core/project/positions.ts';
import { type Domain, domainOf } from '../../../core/text/domains.ts';
import type { OptionSet } from '../../../core/view/display-options.ts';
import type { SwitchableMode } from '../../../core/view/modes.ts';
import { metricsOf } from '../../../core/view/option-rules.ts';
import type { FileLine } from '../../text-view/numberings.ts';
import type { KeyRow } from '../keys/press.ts';
import type { Entry, OptionChange, TextFile } from '../open-file.ts';
import type { JsonCheck } from './json-check.ts';
import type { MinimapFit } from './minimap-fit.ts';
import type { ReadAgain, Standing } from './read-again.ts';
import type { TextPage } from './text-page.ts';
import type { ViewModes } from './view-modes.ts';

export interface OpenTextPage extends TextPage {
  readonly viewModes: ViewModes;
  readonly readAgain: ReadAgain;
  readonly jsonCheck: JsonCheck;
  readonly minimapFit: MinimapFit;
  keysNow(): readonly KeyRow[];
  /** Done when lines that another window has read again are on the screen. Answers which one stood at the top before. */
  reread(): Promise<FileLine | null>;
  /** The text leaves the screen, on which it stands as told. */
  left(standing: Standing): void;
}

export class OpenText implements TextFile {
  readonly kind = 'text';
  readonly meta: FileOpenMeta;
  readonly path: string;
  readonly name: string;
  readonly domain: Domain;
  readonly closed: AbortSignal;
  readonly #page: OpenTextPage;
  /** How the window has shown the same text until now. */
  readonly #before: Standing | null;
  readonly #again: boolean;
  readonly #mode: SwitchableMode;
  /** The lines show only until the rendered document is there again. */
  #becomesDocument: boolean;

  /** Puts it on the screen, from what its record holds. */
  constructor(page: OpenTextPage, meta: FileOpenMeta, entry: Entry, before: Standing | null) {
    this.meta = meta;
    this.path = meta.path;
    this.name = meta.name;
    this.domain = domainOf(meta.name);
    this.closed = entry.closed;
    this.#page = page;
    this.#before = before;
    this.#again = entry.again;
    this.#mode = before?.mode ?? page.viewModes.rememberedMode(meta);
    this.#becomesDocument = this.#mode === 'markdown';
    if (before && entry.again) page.readAgain.expect(entry.closed, before);
    const staysDocument = entry.again && this.#becomesDocument;
    page.textView.open(meta, entry.options, staysDocument ? 'markdown' : 'plain');
    page.minimap.reset();
    page.minimap.setTotalLines(meta.estimatedLines);
  }

  get rowsName(): RowsName | undefined {
    return this.#page.textView.rowsName;
  }

  rowsAre(rows: Rows): void {
    const { textView } = this.#page;
    if (rows.id !== textView.rows?.id) textView.surface.refused(rows);
  }

  // Places

  place(): ReadingPosition | null {
    const { textView, modes } = this.#page;
    const { fileLine } = textView;
    if (fileLine === null) return null;
    const { row, offset } = modes.place();
    return { kind: 'text', line: fileLine, ...(row === fileLine && offset > 0 && { offset }) };
  }

  async resume(stored: ReadingPosition | null, arrived: () => void): Promise<boolean> {
    const { textView, textFog, modes } = this.#page;
    if (stored?.kind === 'text') textView.gotoFileLine(stored.line);
    const start = stored?.kind === 'text' ? { row: stored.line, offset: stored.offset ?? 0 } : modes.place();
    modes.returnTo(start);
    if (!this.#before) arrived();
    void textFog.restoreFog();
    // Somebody may have asked for the source meanwhile.
    if (this.#mode === 'markdown' && !this.#becomesDocument) {
      this.#page.readAgain.stay();
      return false;
    }
    await this.#takeUpMode();
    this.#becomesDocument = false;
    return !this.#before && !modes.isAt(start);
  }

  /** It takes over the place that is on the screen. */
  #takeUpMode(): Promise<void> {
    const { viewModes, readAgain } = this.#page;
    if (!this.#before) return viewModes.restoreViewMode(this.meta);
    return this.#again ? readAgain.comeBack(this.closed, this.#before) : viewModes.renewViewMode(this.#mode);
  }

  async followLines({ windowEnd, delta }: ContentReplaced): Promise<void> {
    const { textView, textFog, state, reread } = this.#page;
    textFog.abandonFog();
    const before = await reread();
    if (this.closed.aborted || state.over?.kind === 'edit') return;
    const { filterActive, pixelsAbove } = textView;
    // Under a filter, the old number has led to the next line that matches.
    const fileLine = filterActive && before !== null ? before : textView.fileLine;
    if (fileLine !== null && fileLine >= windowEnd && delta !== 0) {
      if (textView.viewMode === 'markdown') textView.gotoLine(fileLine + delta);
      else {
        textView.gotoFileLine(fileLine + delta);
        if (pixelsAbove > 0) textView.list.scrollBy(pixelsAbove);
      }
    }
    textFog.reset();
    await textFog.restoreFog();
  }

  // Look

  get options(): OptionSet {
    return this.#page.textView.options;
  }

  get textPx(): number {
    const { options, fontSize } = this.#page.textView;
    return metricsOf(options, fontSize).fontSize;
  }

  setOptions(patch: OptionSet): OptionChange {
    const { textView } = this.#page;
    const { lineHeight } = textView;
    const result = textView.setOptions(patch);
    const withoutEffect = result.changed.length > 0 ? this.#whyNothingShows(patch, lineHeight) : '';
    return withoutEffect === '' ? result : { ...result, withoutEffect };
  }

  /** Why a choice that was just made doesn't show, as a sentence; "" where it does. */
  #whyNothingShows(patch: OptionSet, lineHeightBefore: number): string {
    const { minimapFit, jsonCheck, textView } = this.#page;
    if (patch.minimap === 'on') {
      const { reason } = minimapFit.minimapState();
      return reason && `概览图未显示：${reason}`;
    }
    if (patch.jsonLint === 'on') return jsonCheck.markFaults();
    // Lines are whole pixels high, so small letters have fewer steps.
    const isSame = patch.density !== undefined && textView.lineHeight === lineHeightBefore;
    return isSame ? '这个字号下行距不变，换衬线字体或大一号就能看出差别' : '';
  }

  /** A rendered document has a measure of its own, and nothing to set or to find. */
  get makeRoom(): (() => Promise<void>) | undefined {
    const { modes, textView, viewModes } = this.#page;
    const isDocument = this.#becomesDocument || (modes.coming ?? textView.viewMode) === 'markdown';
    if (!isDocument) return undefined;
    return () => {
      this.#becomesDocument = false;
      return viewModes.switchViewMode('plain');
    };
  }

  get keys(): readonly KeyRow[] {
    return this.#page.keysNow();
  }

  resetFog(): void {
    this.#page.textFog.resetFog();
  }

  close(): void {
    const { textFog, minimap, readAgain, left } = this.#page;
    textFog.flushFog();
    left(readAgain.standing());
    minimap.reset();
  }
}
