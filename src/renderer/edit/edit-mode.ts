/**
 * Editing the open text where it is being read. The file is the only truth: the page holds a few of its lines and what was
 * changed, a save writes just that, and when editing ends the reading view opens the file anew. Whatever goes wrong, the
 * edits stay until they are saved or a person gives them up.
 */

import type { InPlaceSaveResult, SaveStage } from '../../bridge/families/edit.ts';
import { isSameStamp } from '../../core/app/file-version.ts';
import { endOf } from '../../core/edit/draft.ts';
import type { EditPlan } from '../../core/edit/operations.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { messageOf } from '../../core/project/json.ts';
import type { FilePage } from '../shell/file-page.ts';
import { ctrl, key, withoutAlt, withoutShift, withShift } from '../shell/keys/press.ts';
import type { Over, TextFile } from '../shell/open-file.ts';
import type { TextViews } from '../shell/text-mode/text-page.ts';
import { type Edges, watchEdges } from './edges.ts';
import { createField, type EditField } from './field.ts';
import { createLines, type Facts, type Lines, type ReadLines } from './lines.ts';
import { setLikePage } from './paper.ts';
import { bringTo, selectionInPage, topOf } from './place.ts';
import { statusOf } from './status.ts';
import { createEditView } from './view.ts';

export type EditPage = FilePage & Pick<TextViews, 'textView' | 'textFog'>;

export type SaveOutcome =
  | InPlaceSaveResult
  | { readonly ok: true; readonly noop: true; readonly saved?: undefined }
  | { readonly ok: false; readonly code: string; readonly error: string; readonly saved?: undefined };

type SaveFault = Extract<SaveOutcome, { ok: false }>;

export interface EditMode {
  /** Null while the text is read. */
  readonly session: Readonly<EditSession> | null;
  readonly field: EditField;
  readonly edges: Edges;
  enterEditMode(line?: number): Promise<boolean>;
  /** False when the person stays, or a save is under way. `force` drops the edits without a question. */
  exitEditMode(options?: { readonly force?: boolean }): Promise<boolean>;
  saveEditMode(): Promise<SaveOutcome>;
  /** Asks for the line. */
  gotoLineInEdit(): Promise<boolean>;
  /** Shows the lines around another one. The edits stay. */
  moveToLine(line: number): Promise<boolean>;
}

/** From entering to leaving. Whoever has waited asks whether it is still the same one. */
interface EditSession {
  readonly file: TextFile;
  readonly over: Over;
  readonly lines: Lines;
  facts: Facts | null;
  isLoading: boolean;
  isSaving: boolean;
  /** The file is no longer the one whose lines are edited: a save would be refused. */
  isStale: boolean;
  savedOnce: boolean;
  /** On the way back to reading: the edits are saved, or given up. */
  isLeaving: boolean;
  lastError: SaveFault | null;
}

const SAVE_STAGE_LABEL: Readonly<Record<SaveStage, string>> = {
  writing: '正在写入副本…',
  replacing: '正在替换原文件…',
  rebuilding: '正在重建索引…',
  shifting: '正在平移阅读位置…',
};
const NOTICE_MS = 3000;
/** What takes less is not worth a word. */
const SILENT_MS = 300;
/** The reading view may have a long document to parse before it is back in its mode. */
const LONGEST_COVER_MS = 1000;
/** All other commands would work on a text that isn't shown. */
const ALLOWED_MEANWHILE = /^(file\.(edit|close-file|close-folder|new-window)|view\.|help\.)/;

export function createEditMode(page: EditPage): EditMode {
  const { state, koviReader, elements, textView, dialogs, leaving, positions } = page;
  const view = createEditView(elements.stage, elements['text-bar']);
  const { input, setSavingLabel } = view;
  let session: EditSession | null = null;
  /** The save made last. */
  let running: Promise<unknown> = Promise.resolve();

  const notify = (sentence: string) => setSavingLabel(sentence, NOTICE_MS);
  const field = createField(input, view.ruler, { onChange: updateEditStatus, onRefusal: notify });
  const edges = watchEdges(input, field, {
    isHeld: () => !session || session.isLoading || session.isSaving || session.isLeaving,
    read: (line, side) => read(session!, (lines) => lines[side](line)),
    onFolded: notify,
  });
  const caretLine = () => (field.draft ? field.draft.start + field.caret().line : 0);

  // Reading

  async function read(mine: EditSession, ask: (lines: Lines) => ReturnType<Lines['after']>) {
    const slow = setTimeout(() => setSavingLabel('正在载入…'), SILENT_MS);
    try {
      const answer = await ask(mine.lines);
      const isAnother = answer.ok
        ? mine.facts !== null && !isSameStamp(answer.stamp, mine.facts.stamp)
        : answer.code === 'stamp-mismatch';
      if (!isAnother) return answer;
      mine.isStale = true;
      return failure('stamp-mismatch', '文件已被其他程序修改，不能载入其余内容');
    } catch (error) {
      return failure('internal', messageOf(error));
    } finally {
      clearTimeout(slow);
      if (view.savingLabel === '正在载入…') setSavingLabel('');
    }
  }

  // Entering

  async function enterEditMode(line?: number): Promise<boolean> {
    const { file } = state;
    if (session) {
      input.focus({ preventScroll: true });
      return true;
    }
    if (file?.kind !== 'text' || state.over) return false;
    const selected = line === undefined ? selectionInPage(textView) : null;
    const here = line ?? textView.fileLine ?? 0;
    const start = selected?.start ?? { line: here, column: 0 };

    const mine = createSession(file);
    session = mine;
    // From now on the page under the sheet is nobody's reading place. What is stored of it moves with every save.
    positions.stopTracking();
    page.textFog.flushFog();
    view.setName(file.name);
    page.change({ over: mine.over, side: { ...state.side, open: false } });
    updateEditStatus();
    const slow = setTimeout(() => view.showLoading(), SILENT_MS);
    const answer = await read(mine, (lines) => lines.around(start.line));
    clearTimeout(slow);
    if (session !== mine) return false;
    mine.isLoading = false;
    const fault = answer.ok ? showFirst(mine, answer, { ...selected, start }) : answer.error;
    if (fault === null) return true;
    tearDown(mine);
    void positions.restore(file, null);
    page.showStatus(`不能编辑：${fault}`);
    void dialogs.showAlert(fault);
    return false;
  }

  /** In one frame with the end of reading. Answers why it can't be done. */
  function showFirst(
    mine: EditSession,
    answer: ReadLines,
    { start, end }: { readonly start: Parameters<EditField['show']>[1]; readonly end?: typeof start },
  ): string | null {
    mine.facts = answer;
    view.show(true);
    look();
    try {
      field.show(answer, start, { end, top: topOf(textView, start.line) });
    } catch (error) {
      return messageOf(error);
    }
    input.focus({ preventScroll: true });
    return null;
  }

  function createSession(file: TextFile): EditSession {
    return {
      file,
      lines: createLines(koviReader, file.path),
      facts: null,
      isLoading: true,
      isSaving: false,
      isStale: false,
      savedOnce: false,
      isLeaving: false,
      lastError: null,
      over: {
        kind: 'edit',
        title: file.name,
        keys: [
          { meant: withoutAlt(ctrl('s', 'S')), act: () => void saveEditMode() },
          { meant: withoutShift(withoutAlt(ctrl('e', 'E'))), act: () => void exitEditMode() },
          { meant: withoutAlt(ctrl('g', 'G')), act: () => void gotoLineInEdit() },
          { meant: withoutShift(ctrl('z', 'Z')), possible: isInField, act: field.undo },
          { meant: withShift(ctrl('z', 'Z')), possible: isInField, act: field.redo },
          { meant: ctrl('y', 'Y'), possible: isInField, act: field.redo },
          { meant: ctrl('a', 'A'), possible: isInField, act: selectAll },
          { meant: ctrl('h', 'H'), act: () => page.commands.run('read.find') },
          { meant: key('Escape'), act: () => void exitEditMode() },
          { meant: key('Tab'), possible: isInField, act: typeTab },
        ],
        allows(action) {
          if (ALLOWED_MEANWHILE.test(action)) return true;
          view.say(
            action === 'file.refresh' ? '请先退出编辑（Esc）再刷新' : '请先退出编辑（Esc）再执行该操作',
          );
          return false;
        },
        fileChanged(_, reason) {
          // What is gone can be written again.
          if (session && reason !== 'gone') session.isStale = true;
          updateEditStatus();
          return '磁盘内容已被外部修改；保存会被拒绝，可先复制内容';
        },
        close: () => end(),
      },
    };
  }

  const isInField = () => document.activeElement === input;

  /** Whoever copies or deletes all of a long file learns that it is only a part of it. */
  function selectAll(): void {
    input.select();
    const { draft } = field;
    if (!draft || draft.lines.length === draft.baseLineCount) return;
    notify(`只选中了已载入的 ${input.value.split('\n').length} 行`);
  }

  /** As typing does: it can be undone. */
  function typeTab(): void {
    document.execCommand('insertText', false, '\t');
  }

  function look(): void {
    if (view.isShown) setLikePage([input, view.ruler], textView);
  }

  // Saving

  async function saveEditMode(): Promise<SaveOutcome> {
    const mine = session;
    if (!mine || mine.isLoading) return failure('not-active', '当前不在编辑模式');
    if (mine.isSaving) return failure('busy', '保存正在进行中');
    const edits = field.edits();
    if (!edits.ok) return failed(mine, failure('ops-conflict', edits.error));
    const { plan, text } = edits;
    if (plan.empty) {
      field.saved(plan, plan.baseLineCount, text);
      return { ok: true, noop: true };
    }

    const saving = savePlan(mine, plan, text);
    running = saving;
    return saving;
  }

  /** The person goes on typing meanwhile. */
  async function savePlan(mine: EditSession, plan: EditPlan, text: string): Promise<SaveOutcome> {
    const { stamp, encoding } = mine.facts!;
    mine.isSaving = true;
    mine.lastError = null;
    setSavingLabel('正在保存…');
    updateEditStatus();
    const result = await koviReader
      .saveInPlace(mine.file.path, plan.ops, stamp, plan.baseLineCount, encoding)
      .catch((error) => failure('internal', messageOf(error)));
    mine.isSaving = false;
    if (session !== mine || mine.isLeaving) return result;
    setSavingLabel('');
    if (!result.ok) {
      if ('line' in result && result.line !== undefined) await showLine(plan, result.line);
      return failed(mine, result);
    }
    if (!result.saved) return result;

    mine.savedOnce = true;
    mine.isStale = false;
    mine.facts = { ...mine.facts!, stamp: result.stamp, totalLines: result.lineCount };
    field.saved(plan, result.lineCount, text);
    void readFacts(mine);
    if (result.dataShift === 'failed') notify('已保存（阅读位置未能平移）');
    updateEditStatus();
    return result;
  }

  /** The one that can't be saved, as the file numbers it. */
  async function showLine(plan: EditPlan, line: number): Promise<void> {
    const { start, newStart, lines } = field.draft!;
    if (line < start || line > start + lines.length) await moveToLine(line);
    else field.setCaret({ line: plan.newIndexOf(line) - newStart, column: 0 });
  }

  /** How the file ends may have changed. */
  async function readFacts(mine: EditSession): Promise<void> {
    const answer = await read(mine, (lines) => lines.after(mine.facts!.totalLines));
    if (answer.ok && session === mine && !mine.isSaving) mine.facts = answer;
    updateEditStatus();
  }

  /** The edits stay. The person hears what happened, and nobody waits for that. */
  function failed(mine: EditSession, fault: SaveFault): SaveFault {
    mine.lastError = fault;
    if (fault.code === 'canceled') {
      notify('已取消保存');
    } else if (fault.saved) {
      // Written, but the window can't go on from here.
      void openAnew(mine, fault.error);
    } else if (fault.code === 'stamp-mismatch' || fault.code === 'base-mismatch') {
      mine.isStale = true;
      void offerReload(mine, fault.error);
    } else {
      void dialogs.showAlert(`保存失败：${fault.error || '未知错误'}`);
    }
    updateEditStatus();
    return fault;
  }

  async function offerReload(mine: EditSession, reason: string): Promise<void> {
    const question = '确定：从磁盘重新加载并丢弃本地改动？\n（取消 = 保留当前编辑内容，可先复制出去）';
    if ((await dialogs.showConfirm(`${reason}\n\n${question}`)) && session === mine) await openAnew(mine);
  }

  /** Reads the file from the disk. What was edited is given up, if there is anything to read. */
  async function openAnew(mine: EditSession, message?: string): Promise<void> {
    const answer = await koviReader.reload(mine.file.path);
    if (session !== mine) return;
    if (answer.error !== undefined) {
      await dialogs.showAlert(`无法刷新：${answer.error}`);
      return;
    }
    await backToReading(mine, async () => answer);
    if (message !== undefined) await dialogs.showAlert(message);
  }

  // Leaving

  async function exitEditMode({ force = false } = {}): Promise<boolean> {
    const mine = session;
    if (!mine || mine.isSaving || mine.isLeaving) return false;
    if (!field.draft) {
      // Nothing was shown yet.
      tearDown(mine);
      void positions.restore(mine.file, null);
      return true;
    }
    if (!force && !(await leaving.confirmLeave('退出编辑'))) return false;
    // Who gave the edits up there is on the way already.
    if (session === mine && !mine.isLeaving) await backToReading(mine);
    return true;
  }

  /** The sheet stays until the page under it shows the caret's line, in the same place if it is in sight. */
  async function backToReading(
    mine: EditSession,
    ask = () => koviReader.reopen(mine.file.path),
  ): Promise<void> {
    mine.isLeaving = true;
    updateEditStatus();
    const place = { kind: 'text', line: caretLine() } as const;
    const top = field.topOfCaret();
    positions.leaveAt(mine.file, place);
    const opened = await page.opening.open(ask, { failure: null });
    if (session !== mine) return;
    async function comeBack(): Promise<void> {
      await (opened ? positions.restored() : positions.restore(mine.file, place));
      if (top === undefined) return;
      await textView.list.render(true);
      if (session === mine) bringTo(textView, place.line, top);
    }
    const late = new Promise((resolve) => setTimeout(resolve, LONGEST_COVER_MS));
    await Promise.race([comeBack(), late]);
    if (session === mine) tearDown(mine);
  }

  function tearDown(mine: EditSession): void {
    end();
    if (state.over === mine.over) page.change({ over: null });
    textView.host.focus({ preventScroll: true });
  }

  function end(): void {
    session = null;
    view.show(false);
    field.clear();
    setSavingLabel('');
    updateEditStatus();
  }

  leaving.guard({
    reasons() {
      if (!session || session.isLeaving) return [];
      return [
        ...(field.hasEdits() ? ['编辑模式有未保存的改动'] : []),
        ...(session.isSaving ? ['编辑内容正在保存'] : []),
      ];
    },
    async save() {
      const mine = session;
      if (!mine) return true;
      if (mine.isSaving) await running;
      if (session !== mine) return true;
      return !field.hasEdits() || (await saveEditMode()).ok;
    },
    discard() {
      const mine = session;
      if (!mine) return;
      if (mine.isSaving) void koviReader.cancelSave(mine.file.path).catch(() => {});
      void backToReading(mine);
    },
  });

  // Moving

  async function moveToLine(line: number): Promise<boolean> {
    const mine = session;
    if (!mine || mine.isLoading || mine.isSaving) return false;
    mine.isLoading = true;
    updateEditStatus();
    const answer = await read(mine, (lines) => lines.around(line));
    if (session !== mine) return false;
    mine.isLoading = false;
    const hasMoved = answer.ok && field.jump(answer, line);
    if (!answer.ok) notify(answer.error);
    updateEditStatus();
    return hasMoved;
  }

  async function gotoLineInEdit(): Promise<boolean> {
    const mine = session;
    if (!mine?.facts || mine.isLoading || mine.isSaving) return false;
    const { totalLines } = mine.facts;
    const now = Math.max(1, Math.min(totalLines, caretLine() + 1));
    const answer = await dialogs.showPrompt(`跳到第几行？（1–${totalLines}）`, String(now));
    const number = /^\d+$/.test(answer?.trim() ?? '') ? Number(answer) : 0;
    if (session !== mine || number < 1 || number > totalLines) return false;
    const line = number - 1;
    const draft = field.draft!;
    if (line >= draft.start && line < endOf(draft)) {
      field.setCaret({ line: line - draft.start, column: 0 });
    } else {
      const question = '跳转会折叠当前窗口：未保存的修改会保留（保存时一起写回），但撤销历史会重置。继续？';
      if (field.hasEdits() && !(await dialogs.showConfirm(question))) return false;
      if (!(await moveToLine(line))) return false;
      notify(`已跳到第 ${number} 行`);
    }
    input.focus({ preventScroll: true });
    return true;
  }

  // What the person sees of it

  function updateEditStatus(): void {
    const mine = session;
    input.readOnly = !mine || mine.isLoading || mine.isLeaving;
    if (!mine?.facts || !field.draft) {
      view.setStatus(null);
      return;
    }
    view.setStatus(statusOf(mine, mine.facts, field, input.selectionEnd - input.selectionStart));
  }

  document.addEventListener('selectionchange', () => {
    if (session && document.activeElement === input) updateEditStatus();
  });
  page.onChange(['options', 'themeId', 'textSize'], look);
  new ResizeObserver(look).observe(textView.host);
  view.save.addEventListener('click', () => void saveEditMode());
  view.exit.addEventListener('click', () => void exitEditMode());
  view.cancel.addEventListener('click', () => {
    if (!session?.isSaving) return;
    setSavingLabel('正在取消…');
    void koviReader.cancelSave(session.file.path).catch(() => {});
  });
  koviReader.on('book:save-progress', ({ path, stage, ratio }) => {
    if (!session?.isSaving || !isSameFilePath(path, session.file.path)) return;
    const share = ratio === undefined ? '' : ` ${Math.round(Math.min(1, ratio) * 100)}%`;
    setSavingLabel(`${SAVE_STAGE_LABEL[stage]}${share}`);
  });
  koviReader.on('book:content-replaced', ({ path, stamp }) => {
    if (!session?.facts || session.isSaving || !isSameFilePath(path, session.file.path)) return;
    session.isStale ||= !isSameStamp(stamp, session.facts.stamp);
    updateEditStatus();
  });

  return {
    get session() {
      return session;
    },
    field,
    edges,
    enterEditMode,
    exitEditMode,
    saveEditMode,
    gotoLineInEdit,
    moveToLine,
  };
}

function failure<Code extends string>(code: Code, error: string) {
  return { ok: false, code, error } as const;
}
