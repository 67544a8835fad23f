/** How a test drives editing, and reads what it holds. */

import { endOf, linesIn } from '../../core/edit/draft.ts';
import type { TextView } from '../text-view/text-view.ts';
import type { Editing } from './start-editing.ts';

/**
 * Nothing is kept between calls: `editing.mode` can be absent or replaced at any time, so each
 * hook looks it up again.
 */
export function editHooks(editing: Editing, textView: TextView) {
  const run = () => editing.mode?.run ?? null;
  const field = () => editing.mode?.field ?? null;
  const input = () => document.querySelector<HTMLTextAreaElement>('#edit-input');
  // Compares only the text now in the input with its baseline. Edits held in the draft's
  // `elsewhere` don't count here; `status` adds them for `hasPending`.
  const isDirty = () => {
    const draft = field()?.draft;
    return draft ? input()!.value !== draft.baseline : false;
  };

  // A snapshot that can be read without a run too: then the defaults stand, such as null for the
  // path and 0 for counts.
  function state() {
    const now = run();
    const draft = field()?.draft;
    const { stamp = null, encoding = '', endsWithNewline = true, totalLines = 0 } = now?.facts ?? {};
    return {
      active: now !== null && !now.isLoading,
      loading: now?.isLoading ?? false,
      saving: now?.isSaving ?? false,
      path: now?.file.path ?? null,
      stamp,
      baseLineCount: draft?.baseLineCount ?? 0,
      totalLines,
      encoding,
      endsWithNewline,
      baseline: draft?.baseline ?? '',
      dirty: isDirty(),
      savedOnce: now?.savedOnce ?? false,
      winStart: draft?.start ?? 0,
      winEnd: draft ? endOf(draft) : 0,
      sessionOps: [...(draft?.elsewhere ?? [])],
      edgeLoading: editing.mode?.edges.isReaching ?? false,
      stale: now?.isStale ?? false,
      lastError: now?.lastError ?? null,
    };
  }

  return {
    get active() {
      return state().active;
    },
    get dirty() {
      return isDirty();
    },
    get path() {
      return state().path;
    },
    get state() {
      return state();
    },
    canEnter: () => editing.editBlockReason() === null,
    reason: editing.editBlockReason,
    // A negative current line becomes 0, so editing starts at the first line.
    enter: (line = Math.max(0, textView.list.currentLine)) => editing.enterEditMode(line),
    // False when there is no mode to leave.
    exit: async (force = false) => (await editing.mode?.exitEditMode({ force: Boolean(force) })) ?? false,
    save: async () => editing.mode?.saveEditMode(),
    goto: async () => (await editing.mode?.gotoLineInEdit()) ?? false,
    fold: async (line: number) => (await editing.mode?.moveToLine(line)) ?? false,
    value: () => input()?.value ?? '',
    setValue(text: unknown) {
      const area = input();
      if (!area) return false;
      area.value = String(text ?? '');
      // Setting `value` from a script fires no event, so the listeners for typing would miss the
      // change.
      area.dispatchEvent(new InputEvent('input', { bubbles: true }));
      return true;
    },
    // An empty list may also mean that the edits could not be worked out.
    ops() {
      const edits = run() ? field()!.edits() : null;
      return edits?.ok ? edits.plan.ops : [];
    },
    setCaret(line: number, column = 0) {
      const draft = field()?.draft;
      if (!draft) return false;
      // `line` counts from the start of the file. With `start` 200 and 5 lines loaded, 204 gives 4
      // and is accepted, 205 gives 5 and is refused. An empty input counts as no lines, so every
      // line is refused.
      const local = Number(line) - draft.start;
      const count = input()!.value === '' ? 0 : linesIn(draft, input()!.value).length;
      if (!Number.isInteger(local) || local < 0 || local >= count) return false;
      field()!.setCaret({ line: local, column });
      input()!.focus({ preventScroll: true });
      return true;
    },
    status() {
      const { sessionOps, dirty, ...now } = state();
      const text = input()?.value ?? '';
      const { line, column: col } = field()?.draft ? field()!.caret() : { line: 0, column: 0 };
      return {
        ...now,
        dirty,
        line,
        col,
        absoluteLine: now.winStart + line,
        hasPending: dirty || sessionOps.length > 0,
        loadedLines: text === '' ? 0 : text.split('\n').length,
        sessionOps: sessionOps.length,
      };
    },
  };
}
