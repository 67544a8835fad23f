/**
 * The modes of a text file: its own lines, formatted JSON, or a rendered Markdown document. A switch waits for whatever it
 * needs and then happens in one step; until then, and when it is refused, everything stays as it is. It leads to the same
 * place of the file, and straight back to the very row it was made from.
 */

import { messageOf } from '../../core/app/faults.ts';
import type { JsonShapeDetection } from '../../core/json/detect.ts';
import { SNIFF_LINES } from '../../core/json/json-limits.ts';
import {
  createJsonState,
  errorAt,
  type JsonViewState,
  notesAt,
  reset,
  storeLint,
} from '../../core/json/state.ts';
import { normalizeMode, type SwitchableMode } from '../../core/view/modes.ts';
import { isMarkdownFile } from '../../parsers/markdown/source.ts';
import { MarkdownView } from '../markdown/markdown-view.ts';
import type { TryDrawing } from '../picture/tried-picture.ts';
import { syncGutterWidth } from './gutter-width.ts';
import type { JsonFacts } from './json/entry.ts';
import { type JsonLines, jsonRows, type Place } from './json/json-rows.ts';
import type { ShapedLint } from './json/lint.ts';
import type { ReadBytes } from './json/long-text.ts';
import { REASON, Refusal } from './json/refusal.ts';
import { shapeOfStart } from './json/shape.ts';
import { createTurns, type Turn, type Turns } from './newest-only.ts';
import type { FileLine, ScreenRow } from './numberings.ts';
import type { JsonPart, TextSurface } from './seams.ts';
import type { TextView } from './text-view.ts';
import { wholeRows } from './whole-rows.ts';

/** A newer call, or another file, came first: nothing was changed. */
export interface Cancelled {
  readonly cancelled: true;
  readonly ms?: number;
}

export interface ViewModeResult extends JsonFacts {
  readonly changed: boolean;
  /** The mode shown now. */
  readonly mode: SwitchableMode;
  /** The rows there are now. */
  readonly viewLines: number;
  readonly ms: number;
  /** Why the mode was refused, to be shown. */
  readonly error?: string;
  readonly cancelled?: undefined;
}

/** The heads of what is folded, as lines of the whole expansion. */
export type JsonFolded = JsonViewState['collapsed'];

export type JsonLintResult = ShapedLint & { readonly cancelled?: undefined };

export interface Sample {
  readonly sampleLines?: readonly string[];
  readonly name?: string;
}

/** What a switch does once everything is there. */
type Show = (place: Place) => JsonFacts | undefined;

export class TextModes {
  readonly json: JsonViewState = createJsonState();
  readonly markdown: MarkdownView;
  readonly #view: TextView;
  readonly #surface: TextSurface;
  readonly #readBytes: ReadBytes;
  readonly #switches: Turns;
  readonly #lints: Turns;
  #jsonLines: JsonLines | null = null;
  #coming: SwitchableMode | null = null;
  /** The last switch: the place it was made for, and where that led. */
  #last: { readonly from: Place; readonly to: Place } | null = null;

  constructor(view: TextView, readBytes: ReadBytes, koviReader: TryDrawing) {
    this.#readBytes = readBytes;
    const { surface, parts } = view;
    this.#view = view;
    this.#surface = surface;
    this.#switches = createTurns(() => surface.rows.lines);
    this.#lints = createTurns(() => surface.rows.lines);
    this.markdown = new MarkdownView(view.host, surface.api, koviReader, surface.emit);
    parts.markdown = this.markdown;
    parts.json = this.#part();
  }

  #part(): JsonPart {
    return {
      reset: () => {
        this.#switches.end();
        this.#lints.end();
        this.#coming = null;
        this.#last = null;
        reset(this.json);
      },
      forgetShape: () => {
        this.json.detect = null;
      },
      lintClassOf: (line) => {
        if (errorAt(this.json, line)) return 'json-error';
        return notesAt(this.json, line).length > 0 ? 'json-note' : null;
      },
    };
  }

  /** Null unless JSON is shown. */
  get #shownJson(): JsonLines | null {
    return this.#surface.rows.formatted === this.#jsonLines ? this.#jsonLines : null;
  }

  /** The mode that is being prepared and will show in a moment. */
  get coming(): SwitchableMode | null {
    return this.#coming;
  }

  /** What is folded; nothing unless JSON is shown. */
  get folds(): JsonFolded {
    return new Set(this.#shownJson ? this.json.collapsed : []);
  }

  // Places

  /** Where the reader is in the file, whatever the mode makes of its lines. */
  place(): Place {
    return (
      this.#shownJson?.placeAt(this.#view.list.currentLine) ?? { row: this.#view.fileLine ?? 0, offset: 0 }
    );
  }

  /** The next switch of the mode leads to a place that the lines of this one can't tell, unless the reader moves on. */
  returnTo(place: Place): void {
    this.#last = { from: place, to: this.place() };
  }

  /** Whether the reader stands where he was led to with this place, in whichever mode. */
  isAt({ row, offset }: Place): boolean {
    const place = this.#placeToShow();
    return place.row === row && place.offset === offset;
  }

  /** Where the next mode begins: for a reader who has not moved since the last switch, the place he made it from. */
  #placeToShow(): Place {
    const here = this.place();
    const last = this.#last;
    return last?.to.row === here.row && last.to.offset === here.offset ? last.from : here;
  }

  // Switching

  /**
   * `anew`: the file was read again, and the mode that shows is made from it. Refused, it ends. `folds`: those of the same
   * JSON before.
   */
  async setViewMode(
    wanted: string,
    { anew = false, folds }: { readonly anew?: boolean; readonly folds?: JsonFolded } = {},
  ): Promise<ViewModeResult | Cancelled> {
    const start = performance.now();
    const mode = normalizeMode(wanted);
    const turn = this.#switches.begin();
    const resultOf = (changed: boolean, more?: Partial<ViewModeResult>): ViewModeResult => ({
      changed,
      mode: this.#surface.rows.mode,
      viewLines: this.markdown.active ? this.markdown.lineCount : this.#view.list.totalLines,
      ms: performance.now() - start,
      ...more,
    });
    this.#coming = null;
    if (mode === this.#surface.rows.mode && !anew) return resultOf(false, { ms: 0 });
    try {
      this.#coming = mode;
      const show = await this.#prepare(mode, turn, folds);
      turn.check();
      // A document stays until it is made anew, and whoever reads it has gone on.
      const isRead = anew && this.markdown.active;
      const from = isRead ? this.place() : this.#placeToShow();
      const facts = show(from);
      this.#last = { from, to: this.place() };
      return resultOf(true, facts);
    } catch (fault) {
      if (turn.isOver()) return { cancelled: true, ms: performance.now() - start };
      if (!(fault instanceof Refusal)) throw fault;
      if (anew) this.#showPlain(this.place());
      return resultOf(false, { error: fault.message });
    } finally {
      if (!turn.isOver()) this.#coming = null;
    }
  }

  async #prepare(mode: SwitchableMode, turn: Turn, folds?: JsonFolded): Promise<Show> {
    if (mode === 'json') return this.#prepareJson(turn, folds);
    if (mode === 'markdown') return this.#prepareDocument(turn);
    return (place) => this.#showPlain(place);
  }

  #showPlain(place: Place): undefined {
    this.markdown.hide();
    this.#showFileLines('plain', place);
  }

  async #prepareDocument(turn: Turn): Promise<Show> {
    const { markdown } = this;
    const { file, rows, look } = this.#surface;
    const path = file.path ?? '';
    if (!isMarkdownFile(path)) throw new Refusal(REASON.notMarkdown);
    if (rows.chosen) throw new Refusal(REASON.filteredMarkdown);
    const prepared = await markdown.prepare(path, file.bytes).catch((fault) => {
      throw new Refusal(messageOf(fault));
    });
    turn.check();
    return (place) => {
      this.#showFileLines('markdown', place);
      markdown.setFontSize(1.4 * look.fontSize);
      markdown.show(prepared!, place.row);
      return undefined;
    };
  }

  async #prepareJson(turn: Turn, folds?: JsonFolded): Promise<Show> {
    const surface = this.#surface;
    const { json } = this;
    if (surface.rows.chosen) throw new Refusal(REASON.filteredJson);
    // Loaded with the first JSON that is shown.
    const { prepareJson } = await import('./json/entry.ts');
    const prepared = await prepareJson(this.#view, () => this.#placeToShow(), turn, this.#readBytes);
    if (folds && prepared.state.expanded) prepared.state.collapsed = new Set(folds);
    return (place) => {
      this.markdown.hide();
      // The last check still holds for a whole text; line-wise JSON is marked anew while it is read.
      const lint = prepared.state.window ? null : json.lint;
      Object.assign(json, prepared.state, { lint });
      const lines = prepared.createLines(json);
      this.#jsonLines = lines;
      surface.show(jsonRows(surface.rows.lines, lines), { total: lines.total, row: lines.rowAt(place) });
      // What is folded keeps its numbers.
      if (json.expanded) syncGutterWidth(surface, json.expanded.lines.length);
      return prepared.facts;
    };
  }

  /** Fills the list with the file's own lines. A rendered document needs that too: it only stands before the list. */
  #showFileLines(mode: 'plain' | 'markdown', { row }: Place): void {
    const { rows, count, show, emit } = this.#surface;
    const next = wholeRows(rows.lines, mode);
    if (rows.formatted) {
      show(next, { total: count.lines, row: row as number });
      const closed = { expanded: null, window: null, collapsed: new Set(), foldRanges: null };
      Object.assign(this.json, { mode: 'off', ...closed });
    } else show(next);
    // A jump to the row that is there already would lead from its middle to its beginning.
    if (row !== this.#view.list.currentLine) this.#view.gotoFileLine(row as number);
    emit();
  }

  // JSON

  /** Judges the file by its first lines; `sampleLines` are those when given. */
  detectJson({ sampleLines, name }: Sample = {}): JsonShapeDetection {
    const { file, count, rows } = this.#surface;
    const lines = sampleLines ?? rows.lines.firstTexts(SNIFF_LINES);
    // The last line of a first screen may be only the start of one.
    const isWhole = (text: string, line: FileLine) => rows.lines.textOnDisk(line as number) === text;
    const exact = count.isExact && count.lines === lines.length && lines.every(isWhole);
    this.json.detect = shapeOfStart(lines, { name: name ?? file.path ?? '', byteSize: file.bytes, exact });
    return this.json.detect;
  }

  /** Checks the JSON of the file and marks its faults on the rows. Fails with a sentence to show. */
  async runJsonLint({ strict = true } = {}): Promise<JsonLintResult | Cancelled> {
    const { json } = this;
    if (this.#surface.rows.chosen) throw new Refusal(REASON.filteredLint);
    const turn = this.#lints.begin();
    try {
      const { lintFile } = await import('./json/lint.ts');
      const { shape: expected } = json.detect ?? this.detectJson();
      const { shape, ...found } = await lintFile(this.#view, expected, strict, turn);
      const result = storeLint(json, found, shape);
      this.#view.setOptions({ jsonLint: 'on' });
      void this.#view.list.render(true);
      return result;
    } catch (fault) {
      if (turn.isOver()) return { cancelled: true };
      throw fault;
    }
  }

  /** The row that shows a line of the file; the line itself unless JSON is shown. */
  jsonViewLineOf(line: FileLine): ScreenRow {
    return this.#shownJson?.rowOf(line) ?? (line as number);
  }

  toggleJsonFold(row: ScreenRow): boolean {
    return this.#shownJson?.folds?.toggle(row) ?? false;
  }

  expandAllJsonFolds(): boolean {
    return this.#shownJson?.folds?.expandAll() ?? false;
  }

  collapseJsonToTopLevel(): boolean {
    return this.#shownJson?.folds?.collapseToTopLevel() ?? false;
  }
}
