/** What a page is told of a comparison as a whole. */

import type { DiffMode, DiffOptions, DiffSummary } from '../../bridge/families/diff.ts';
import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import { totalOf } from '../../core/diff/runs.ts';
import type { Both, DiffResult } from './work/job.ts';

/**
 * Flattens a finished comparison, its settings and the encodings into one record for a page. The
 * fields are the same in each mode: where the result has no table, neutral values stand in, such
 * as -1 for the key columns, 0 for the counts and a comma for the delimiters. The number of rows
 * is taken from the runs.
 */
export interface ComparisonSettings extends Required<DiffOptions> {
  /** Null: the mode in which the pair was opened. */
  readonly mode: DiffMode | null;
}

export interface Summarized {
  readonly result: DiffResult;
  readonly settings: ComparisonSettings;
  /**
   * Passed on as they are unless the tables are blocked; then only "text" is offered.
   */
  readonly modes: readonly DiffMode[];
  /** The tables are too large to be compared as such. */
  readonly isBlocked: boolean;
  /**
   * Null leaves the encoding of both sides null in the summary.
   */
  readonly encodings: Both<EncodingInfo> | null;
}

/**
 * The mode of the result and the one asked for are told apart: `modeOverride` stays null where
 * nobody chose a mode.
 */
export function summaryOf({ result, settings, modes, isBlocked, encodings }: Summarized): DiffSummary {
  const { mode, stats, passedOver, json, table, truncated, coarse, blockAligned, runs } = result;
  return {
    ready: true,
    mode,
    modeOverride: settings.mode,
    allowedModes: isBlocked ? ['text'] : modes,
    compare: settings.compare,
    ignore: settings.ignore,
    stats,
    passedOver,
    json: json && { valuesA: json[0].values, valuesB: json[1].values },
    key: table?.key ?? { aCol: -1, bCol: -1, name: null, reliable: false },
    columns: {
      matched: table?.columns.matched.length ?? 0,
      overlap: table?.columns.overlap ?? 0,
      order: table?.columns.order ?? [],
      widthsA: table?.widths?.[0] ?? null,
      widthsB: table?.widths?.[1] ?? null,
    },
    degraded: table?.degraded ?? false,
    degradedReason: table?.degradedReason ?? null,
    tableBlocked: isBlocked,
    recommend: table?.recommend ?? null,
    truncated,
    coarse,
    blockAligned,
    total: totalOf(runs),
    delimA: table?.delims[0] ?? ',',
    delimB: table?.delims[1] ?? ',',
    encodingA: encodings?.[0] ?? null,
    encodingB: encodings?.[1] ?? null,
  };
}
