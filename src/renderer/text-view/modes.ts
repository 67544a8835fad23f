/**
 * The modes of a text file: its own lines, formatted JSON, or a rendered Markdown document. A switch waits for whatever it
 * needs and then happens in one step; until then, and when it is refused, everything stays as it is. It leads to the same
 * place of the file, and straight back to the very row it was made from.
 */

import { SNIFF_LINES } from '../../core/json/budget.ts';
import type { JsonShapeDetection } from '../../core/json/detect.ts';
import type { JsonIssue } from '../../core/json/lint.ts';
import {
  createJsonState,
  errorAt,
  type JsonViewState,
  notesAt,
  reset,
  storeLint,
} from '../../core/json/view.ts';
import { normalizeMode, type SwitchableMode } from '../../core/view/modes.ts';
import { isMarkdownFile } from '../../parsers/markdown/source.ts';
import { MarkdownView } from '../markdown/markdown-view.ts';
import { type JsonFacts, prepareJson } from './json/entry.ts';
import type { JsonLines, Place } from './json/lines.ts';
import { lintFile, type ShapedLint } from './json/lint.ts';
import { awaitRowCount } from './json/reading.ts';
import { REASON, Refusal } from './json/refusal.ts';
import { shapeOfStart } from './json/shape.ts';
import { createTurns, type Turn } from './json/turns.ts';
import { enterLineSpace } from './line-space.ts';
import { originalTextOf } from './lines.ts';
import { writeDataAttributes } from './look.ts';
import type { FileLine, ScreenRow, ViewRow } from './state.ts';
import type { TextView } from './text-view.ts';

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

export type JsonLintResult = ShapedLint & { readonly cancelled?: undefined };

/** Plain functions, so that they can be taken from here one by one. */
export interface TextModes {
  readonly json: JsonViewState;
  readonly markdown: MarkdownView;
  setViewMode(mode: string): Promise<ViewModeResult | Cancelled>;
  /** Where the reader is in the file, whatever the mode makes of its lines. */
  place(): Place;
  /** The next switch of the mode leads to a place that the lines of this one can't tell, unless the reader moves on. */
  returnTo(place: Place): void;
  /** Judges the file by its first lines; `sampleLines` are those when given. */
  detectJson(options?: {
    readonly sampleLines?: readonly string[];
    readonly name?: string;
  }): JsonShapeDetection;
  /** Checks the JSON of the file and marks its faults on the rows. Fails with a sentence to show. */
  runJsonLint(options?: { readonly strict?: boolean }): Promise<JsonLintResult | Cancelled>;
  jsonErrorAt(line: FileLine): JsonIssue | null;
  jsonNotesAt(line: FileLine): readonly JsonIssue[];
  /** The row that shows a line of the file; the line itself unless JSON is shown. */
  jsonViewLineOf(line: FileLine): ScreenRow;
  toggleJsonFold(row: ScreenRow): boolean;
  expandAllJsonFolds(): boolean;
  collapseJsonToTopLevel(): boolean;
}

/** What a switch does once everything is there. */
type Show = (place: Place) => JsonFacts | undefined;

export function createTextModes(view: TextView): TextModes {
  const { surface, parts, list } = view;
  const { state } = surface;
  const json = createJsonState();
  const markdown = new MarkdownView(view.host, surface.api, surface.emit);
  const switches = createTurns(state);
  const lints = createTurns(state);
  let jsonLines: JsonLines | null = null;
  /** The lines that were cached when JSON replaced them, for the way back: one may take seconds to read. */
  let kept: { readonly texts: ReadonlyMap<ViewRow, string>; readonly total: number } | null = null;
  /** The last switch: the place it was made for, and where that led. */
  let last: { readonly from: Place; readonly to: Place } | null = null;

  parts.markdown = markdown;
  parts.json = {
    reset() {
      switches.end();
      lints.end();
      markdown.hide();
      last = null;
      kept = null;
      reset(json);
    },
    forgetShape() {
      json.detect = null;
    },
    lintClassOf(line) {
      if (errorAt(json, line)) return 'json-error';
      return notesAt(json, line).length > 0 ? 'json-note' : null;
    },
  };

  /** Null unless JSON is shown. */
  const shownJson = () => (parts.structure === jsonLines ? jsonLines : null);

  function placeNow(): Place {
    return shownJson()?.placeAt(list.currentLine) ?? { row: view.fileLine ?? 0, offset: 0 };
  }

  /** Where the next mode begins: for a reader who has not moved since the last switch, the place he made it from. */
  function placeToShow(): Place {
    const here = placeNow();
    return last?.to.row === here.row && last.to.offset === here.offset ? last.from : here;
  }

  /** Fills the list with the file's own lines. A rendered document needs that too: it only stands before the list. */
  function showFileLines(viewMode: SwitchableMode, { row }: Place): void {
    if (parts.structure) {
      const total = state.sourceLines;
      const texts = kept?.total === total ? kept.texts : undefined;
      kept = null;
      enterLineSpace(surface, { viewMode, structure: null, total, row: row as number, texts });
      Object.assign(json, {
        mode: 'off',
        expanded: null,
        window: null,
        collapsed: new Set(),
        foldRanges: null,
      });
    } else {
      state.viewMode = viewMode;
      state.sought = null;
      writeDataAttributes(surface);
    }
    // A jump to the row that is there already would lead from its middle to its beginning.
    if (row !== list.currentLine) view.gotoFileLine(row as number);
    surface.emit();
  }

  const prepare: Record<SwitchableMode, (turn: Turn) => Promise<Show>> = {
    async plain() {
      return (place) => {
        markdown.hide();
        showFileLines('plain', place);
        return undefined;
      };
    },

    async markdown(turn) {
      const path = state.path ?? '';
      if (!isMarkdownFile(path)) throw new Refusal(REASON.notMarkdown);
      if (state.filterActive) throw new Refusal(REASON.filteredMarkdown);
      const prepared = await markdown.prepare(path, state.bytes).catch((fault: Error) => {
        throw new Refusal(fault.message);
      });
      turn.check();
      return (place) => {
        showFileLines('markdown', place);
        markdown.setFontSize(1.4 * state.fontSize);
        markdown.show(prepared!, place.row);
        return undefined;
      };
    },

    async json(turn) {
      if (state.filterActive) throw new Refusal(REASON.filteredJson);
      const total = await awaitRowCount(view, turn.check);
      const prepared = await prepareJson(surface, total, placeToShow(), turn);
      return (place) => {
        markdown.hide();
        // The last check still holds for a whole text; line-wise JSON is marked anew while it is read.
        const lint = prepared.state.window ? null : json.lint;
        Object.assign(json, prepared.state, { lint });
        const { texts, cutRow } = surface.lines;
        kept = { texts: new Map([...texts].filter(([row]) => row !== cutRow)), total };
        const lines = prepared.createLines(json);
        jsonLines = lines;
        enterLineSpace(surface, {
          viewMode: 'json',
          structure: lines,
          total: lines.total,
          row: lines.rowAt(place),
        });
        return prepared.facts;
      };
    },
  };

  async function setViewMode(wanted: string): Promise<ViewModeResult | Cancelled> {
    const start = performance.now();
    const mode = normalizeMode(wanted);
    const turn = switches.begin();
    const resultOf = (changed: boolean, more?: Partial<ViewModeResult>): ViewModeResult => ({
      changed,
      mode: state.viewMode,
      viewLines: markdown.active ? markdown.lineCount : list.totalLines,
      ms: performance.now() - start,
      ...more,
    });
    if (mode === state.viewMode) return resultOf(false, { ms: 0 });
    try {
      const show = await prepare[mode](turn);
      turn.check();
      const from = placeToShow();
      const facts = show(from);
      last = { from, to: placeNow() };
      return resultOf(true, facts);
    } catch (fault) {
      if (turn.isOver()) return { cancelled: true, ms: performance.now() - start };
      if (!(fault instanceof Refusal)) throw fault;
      return resultOf(false, { error: fault.message });
    }
  }

  function detectJson({
    sampleLines,
    name = state.path ?? '',
  }: Parameters<TextModes['detectJson']>[0] = {}): JsonShapeDetection {
    const lines = sampleLines ?? [...surface.lines.texts.values()].slice(0, SNIFF_LINES);
    // The last line of a first screen may be only the start of one.
    const isWhole = (text: string, line: FileLine) => originalTextOf(surface, line as number) === text;
    const exact = state.exactLines && state.sourceLines === lines.length && lines.every(isWhole);
    json.detect = shapeOfStart(lines, { name, byteSize: state.bytes, exact });
    return json.detect;
  }

  async function runJsonLint({ strict = true } = {}): Promise<JsonLintResult | Cancelled> {
    if (state.filterActive) throw new Refusal(REASON.filteredLint);
    const turn = lints.begin();
    try {
      const { shape, ...found } = await lintFile(view, (json.detect ?? detectJson()).shape, strict, turn);
      const result = storeLint(json, found, shape);
      state.options = { ...state.options, jsonLint: 'on' };
      writeDataAttributes(surface);
      void list.render(true);
      surface.emit();
      return result;
    } catch (fault) {
      if (turn.isOver()) return { cancelled: true };
      throw fault;
    }
  }

  return {
    json,
    markdown,
    setViewMode,
    place: placeNow,
    returnTo(place) {
      last = { from: place, to: placeNow() };
    },
    detectJson,
    runJsonLint,
    jsonErrorAt: (line) => errorAt(json, line),
    jsonNotesAt: (line) => notesAt(json, line),
    jsonViewLineOf: (line) => shownJson()?.rowOf(line) ?? (line as number),
    toggleJsonFold: (row) => shownJson()?.folds?.toggle(row) ?? false,
    expandAllJsonFolds: () => shownJson()?.folds?.expandAll() ?? false,
    collapseJsonToTopLevel: () => shownJson()?.folds?.collapseToTopLevel() ?? false,
  };
}
