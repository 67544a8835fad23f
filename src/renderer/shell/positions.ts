/**
 * Where the person is reading: saved for every file, and taken up again when the file opens. A place is a line of the file
 * itself, whatever filter or view it is read in. Opening a file writes nothing: what the restore reached is the baseline,
 * and only a later change counts as reading on.
 */

import type { ReadingPosition } from '../../core/project/positions.ts';
import type { TextView } from '../text-view/text-view.ts';
import type { PageContext } from './context.ts';

export interface Positions {
  /** Null where nothing is open, and where a place can't be told as a line. */
  collectPosition(): ReadingPosition | null;
  /** To be called after every change of the view. */
  notifyPositionChanged(): void;
  flushPositionWrite(): void;
  /** Before the window shows something else: saves what is pending, and follows the reader no more. */
  stopTracking(): void;
  /** The stored place wins over the fallback. Answers whether there was one. */
  restoreFilePosition(path: string, fallback: ReadingPosition | null): Promise<boolean>;
  /** The exact line count has come. A place beyond the estimated end can be reached only now. */
  finishRestore(): void;
}

export interface PositionContext extends Pick<PageContext, 'state'> {
  readonly opening: Pick<PageContext['opening'], 'currentOpenPath'>;
  readonly views: { readonly textView: ReadText };
  readonly koviReader: {
    readonly project: Pick<PageContext['koviReader']['project'], 'loadPosition' | 'savePosition'>;
    readonly window: Pick<PageContext['koviReader']['window'], 'reportPosition'>;
  };
}

type ReadText = Pick<TextView, 'gotoLine' | 'viewLineOf' | 'originalLineOf'> & {
  readonly list: Pick<TextView['list'], 'currentLine'>;
  readonly parts: Pick<TextView['parts'], 'markdown'>;
};

export const POSITION_SAVE_THROTTLE_MS = 800;
const POSITION_REPORT_MS = 2000;

interface PendingWrite {
  readonly path: string;
  readonly position: ReadingPosition;
}

export function wirePositions(page: PositionContext): Positions {
  const { state, koviReader } = page;
  let isTracking = false;
  let pending: PendingWrite | null = null;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  let reportTimer: ReturnType<typeof setTimeout> | undefined;
  /** As text. What was saved last, or reached by the restore. */
  let baseline: string | null = null;
  let lastSave: Promise<unknown> = Promise.resolve();
  /** A restore that ended short of its line, and where it ended. */
  let cutShort: { readonly line: number; readonly reached: string | null } | null = null;

  const snapshot = () => JSON.stringify(collectPosition());

  function collectPosition(): ReadingPosition | null {
    if (!state.textMode) return null;
    const { textView } = page.views;
    const { markdown } = textView.parts;
    const line = markdown?.active ? markdown.currentLine : textView.originalLineOf(textView.list.currentLine);
    return line === null ? null : { kind: 'text', line };
  }

  function notifyPositionChanged(): void {
    if (!isTracking) return;
    reportTimer ??= setTimeout(report, POSITION_REPORT_MS);
    const path = page.opening.currentOpenPath();
    const position = collectPosition();
    if (path === null || !position) return;
    if (JSON.stringify(position) === baseline) {
      pending = null;
      return;
    }
    pending = { path, position };
    saveTimer ??= setTimeout(flushPositionWrite, POSITION_SAVE_THROTTLE_MS);
  }

  function report(): void {
    reportTimer = undefined;
    const position = collectPosition();
    if (position) koviReader.window.reportPosition(position).catch(() => {});
  }

  function flushPositionWrite(): void {
    clearTimeout(saveTimer);
    saveTimer = undefined;
    if (!pending) return;
    const { path, position } = pending;
    const { shown } = state;
    pending = null;
    lastSave = koviReader.project
      .savePosition(path, position)
      .then(({ ok }) => {
        // Otherwise the next change queues it again.
        if (ok && state.shown === shown) baseline = JSON.stringify(position);
      })
      .catch(() => {});
  }

  function goTo(position: ReadingPosition): void {
    if (position.kind !== 'text' || !state.textMode) return;
    const { textView } = page.views;
    textView.gotoLine(textView.viewLineOf(position.line));
    const reached = snapshot();
    cutShort = reached === JSON.stringify(position) ? null : { line: position.line, reached };
  }

  return {
    collectPosition,
    notifyPositionChanged,
    flushPositionWrite,
    stopTracking() {
      flushPositionWrite();
      clearTimeout(reportTimer);
      reportTimer = undefined;
      isTracking = false;
      cutShort = null;
    },
    async restoreFilePosition(path, fallback) {
      const { shown } = state;
      // The file may have been open a moment ago: what was saved then comes first.
      await lastSave;
      const stored = await koviReader.project.loadPosition(path).catch(() => null);
      if (state.shown !== shown) return false;
      const position = stored ?? fallback;
      if (position) goTo(position);
      baseline = snapshot();
      isTracking = true;
      return position !== null;
    },
    finishRestore() {
      if (!cutShort || cutShort.reached !== snapshot()) return;
      goTo({ kind: 'text', line: cutShort.line });
      baseline = snapshot();
      cutShort = null;
    },
  };
}
