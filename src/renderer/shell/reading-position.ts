/**
 * Where the person is reading: saved for every file, and taken up again when the file opens. Opening a file writes nothing:
 * what the restore reached is the baseline, and only a later change counts as reading on.
 */

import { mayFail } from '../../core/app/faults.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { SavePace } from '../save-pace.ts';
import type { PageBase } from './base.ts';
import type { Shown } from './open-file.ts';

export interface Positions {
  /** Null where nothing is open, and where a place can't be told. */
  collectPosition(): ReadingPosition | null;
  /** To be called after every change of the view, also with each frame of scrolling. */
  notifyPositionChanged(): void;
  /** Hears each of these calls, whether the place is kept or not. */
  onMoved(listener: () => void): void;
  flushPositionWrite(): void;
  /** Before the window shows something else: saves the place of now, and follows the reader no more. */
  stopTracking(): void;
  /** The reader was under way in another view of the file, to a place that this one has not shown yet. */
  leaveAt(file: Shown, position: ReadingPosition): void;
  /** Lines get other numbers: what is pending is dropped, and the reader followed no more until `followAgain`. */
  forget(): void;
  /** The view has moved with its lines. */
  followAgain(): void;
  /**
   * Takes the file up where it was left, else at the fallback, and follows the reader from there. `isOwn`: the fallback is
   * this window's own place of a moment ago, and what is stored may be another's.
   */
  restore(file: Shown, fallback: ReadingPosition | null, how?: { readonly isOwn?: boolean }): Promise<void>;
  /** Done when the file opened last is where it was left: who leads to another place waits for it. */
  restored(): Promise<void>;
  /** Changes what the view shows around the reader: the place that it tells afterwards is no news. */
  unmoved(change: () => void): void;
}

export interface PositionContext extends Pick<PageBase, 'state'> {
  readonly koviReader: {
    readonly project: Pick<PageBase['koviReader']['project'], 'loadPosition' | 'savePosition'>;
    readonly window: Pick<PageBase['koviReader']['window'], 'reportPosition'>;
  };
}

const POSITION_REPORT_MS = 2000;

interface PendingWrite {
  readonly file: Shown;
  readonly path: string;
  readonly position: ReadingPosition;
}

export function wirePositions({ state, koviReader }: PositionContext): Positions {
  let isTracking = false;
  let pending: PendingWrite | null = null;
  let reportTimer: ReturnType<typeof setTimeout> | undefined;
  /** The position that was saved last, or reached by the restore, as text; null when it could not be saved. */
  let baseline: string | null = null;
  let lastSave: Promise<unknown> = Promise.resolve();
  let lastRestore: Promise<void> = Promise.resolve();
  const movedListeners: (() => void)[] = [];

  const collectPosition = () => state.file?.place() ?? null;
  const settle = () => {
    baseline = JSON.stringify(collectPosition());
  };

  function notifyPositionChanged(): void {
    for (const listener of movedListeners) listener();
    if (!isTracking) return;
    reportTimer ??= setTimeout(report, POSITION_REPORT_MS);
    const { file } = state;
    const position = collectPosition();
    if (!file || file.path === null || !position) return;
    if (JSON.stringify(position) === baseline) {
      pending = null;
      return;
    }
    pending = { file, path: file.path, position };
    pace.changed();
  }

  function report(): void {
    reportTimer = undefined;
    const position = collectPosition();
    if (position) koviReader.window.reportPosition(position).catch(mayFail);
  }

  const pace = new SavePace(() => {
    if (!pending) return null;
    const { file, path, position } = pending;
    pending = null;
    // At once: who goes back while it is being saved has moved.
    const saved = JSON.stringify(position);
    if (state.file === file) baseline = saved;
    const failed = () => {
      // The next change queues it again.
      if (state.file === file && baseline === saved) baseline = null;
    };
    lastSave = koviReader.project.savePosition(path, position).then(
      ({ ok }) => void (ok || failed()),
      (error) => {
        mayFail(error);
        failed();
      },
    );
    return lastSave;
  });
  const flushPositionWrite = () => pace.flush();

  async function restore(...[file, fallback, how]: Parameters<Positions['restore']>): Promise<void> {
    // The file may have been open a moment ago: what was saved then comes first.
    await lastSave;
    const isKnown = file.path === null || (how?.isOwn && fallback);
    const stored = isKnown ? null : await koviReader.project.loadPosition(file.path!).catch(mayFail);
    if (file.closed.aborted) return;
    const arrived = () => {
      settle();
      follow(true);
    };
    const hasGoneOn = await file.resume(stored ?? fallback, arrived);
    if (file.closed.aborted) return;
    if (hasGoneOn) return;
    // Whatever has moved the text meanwhile, it was nobody reading.
    pending = null;
    arrived();
  }

  function follow(isFollowed: boolean): void {
    clearTimeout(reportTimer);
    reportTimer = undefined;
    isTracking = isFollowed;
  }

  return {
    collectPosition,
    notifyPositionChanged,
    onMoved: (listener) => void movedListeners.push(listener),
    flushPositionWrite,
    stopTracking() {
      // The browser tells of scrolling only with the next frame.
      if (isTracking) notifyPositionChanged();
      flushPositionWrite();
      follow(false);
    },
    leaveAt(file, position) {
      if (file.path !== null) pending = { file, path: file.path, position };
      flushPositionWrite();
    },
    unmoved(change) {
      // What was read on until now is saved all the same, also where the browser has not told of the scrolling yet.
      if (isTracking) notifyPositionChanged();
      change();
      if (!pending) settle();
    },
    forget() {
      pending = null;
      follow(false);
    },
    followAgain() {
      follow(true);
      notifyPositionChanged();
    },
    restore(...how) {
      lastRestore = restore(...how);
      return lastRestore;
    },
    restored: () => lastRestore,
  };
}
