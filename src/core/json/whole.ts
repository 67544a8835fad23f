/**
 * Reads an entire text as one JSON value: what it is, and how it looks expanded. It takes seconds and much memory for a
 * text of tens of megabytes, and gives plain data, so that a worker can do it.
 */

import { type DetectOptions, detectJsonShape, type JsonShapeDetection } from './detect.ts';
import { MAX_EXPAND_DEPTH } from './json-limits.ts';
import type { SourceRow } from './lint.ts';
import { verifyRoundtrip } from './roundtrip.ts';
import { type JsonProjection, projectJson } from './view-lines.ts';

export interface WholeExpansion {
  readonly projection: JsonProjection;
  /** Why the formatted lines were not trusted; the projection then holds the rows as they stand. */
  readonly roundtripFailed?: string;
}

export interface WholeText {
  readonly detect: JsonShapeDetection;
  /** Null unless the text is one value in standard JSON. */
  readonly expansion: WholeExpansion | null;
}

export function readWholeText(rows: readonly SourceRow[], options: DetectOptions): WholeText {
  const lines = rows.map((row) => row.text);
  const detect = detectJsonShape(lines, { ...options, exact: true });
  return { detect, expansion: detect.shape === 'whole' && detect.valid ? expandRows(rows) : null };
}

/** Levels beyond the limit are written as a summary, which the round trip can't read back. */
const TOO_DEEP = `嵌套超过 ${MAX_EXPAND_DEPTH} 层，无法完整展开，已保持原文显示`;

/**
 * Formatted only when the formatted lines read back to an equal value. Strictly: the round trip would refuse every other
 * dialect.
 */
export function expandRows(rows: readonly SourceRow[]): WholeExpansion {
  const projection = projectJson(rows, { shape: 'whole' });
  if (projection.errors.length > 0) return { projection };
  if (projection.truncated) return { projection: projectJson(rows), roundtripFailed: TOO_DEEP };
  const { ok, reason } = verifyRoundtrip(rows.map((row) => row.text).join('\n'), projection.lines);
  return ok ? { projection } : { projection: projectJson(rows), roundtripFailed: reason };
}
