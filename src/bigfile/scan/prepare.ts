/** The one place that knows which work belongs to which task. */

import { copyMatches, copyReplaced, copyTranscoded } from './copiers.ts';
import { findChanges, findHits, findLines, findRows } from './finders.ts';
import type { Heartbeat, SliceWork } from './slices.ts';
import type { FoundBy, Task, TaskKind } from './tasks.ts';

const WORKS: {
  readonly [Kind in TaskKind]: (task: Task<Kind>, beat: Heartbeat) => SliceWork<FoundBy<Kind>>;
} = {
  hits: findHits,
  lines: findLines,
  rows: findRows,
  changes: findChanges,
  extract: copyMatches,
  replace: copyReplaced,
  transcode: copyTranscoded,
};

/** Compiles what a task needs once for all its slices. */
export function prepareWork<Kind extends TaskKind>(
  task: Task<Kind>,
  beat: Heartbeat,
): SliceWork<FoundBy<Kind>> {
  return WORKS[task.kind](task, beat);
}
