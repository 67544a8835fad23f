/**
 * Editing the open text where it is being read. The file is the only truth: the page holds a few of its lines and what was
 * changed, a save writes just that, and when editing ends the reading view opens the file anew. Whatever goes wrong, the
 * edits stay until they are saved or a person gives them up; the caret's line is where reading goes on, however they leave.
 */

import { messageOf } from '../../core/app/faults.ts';
import { haveSameLines } from '../../core/app/file-version.ts';
import { endOf } from '../../core/edit/draft.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { Over } from '../shell/open-file.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import { bringTo, type PagePlace, selectionInPage, topOf } from './caret-place.ts';
import { type Edges, watchEdges } from './edges.ts';
import { createEditView, type EditView, SILENT_MS } from './edit-elements.ts';
import { editKeys } from './edit-keys.ts';
import { createField, type EditField } from './field.ts';
import { createLines, type Lines, type ReadLines } from './lines.ts';
import { setLikePage } from './paper.ts';
import { EditRun, failure, type SaveOutcome } from './run.ts';
import { Saving } from './saving.ts';
import { statusOf } from './status.ts';

export type EditPage = FilePage & Pick<TextMode, 'textView' | 'textFog' | 'news'>;

/** The reading view may have a long document to parse before it is back in its mode. */
const LONGEST_COVER_MS = 1000;
/** All other commands would work on a text that isn't shown. */
const ALLOWED_MEANWHILE = /^(file\.(edit|close-file|close-folder|new-window)|view\.|help\.)/;

export class EditMode {
  readonly field: EditField;
  readonly edges: Edges;
  readonly #page: EditPage;
  readonly #view: EditView;
  readonly #saving: Saving;
  /** Null while the text is read. */
  #run: EditRun | null = null;
  #over: Over | null = null;

  constructor(page: EditPage) {
    const { elements, textView, leaving, news } = page;
    const view = createEditView(elements.stage, elements['text-bar']);
    const { input, notify } = view;
    const changed = () => this.#showStatus();
    this.#page = page;
    this.#view = view;
    this.field = createField(input, view.ruler, { onChange: changed, onRefusal: notify });
    this.edges = watchEdges(input, this.field, {
      isHeld: () => this.#run?.phase !== 'editing',
      read: (line, side) => this.#read(this.#run!, (lines) => lines[side](line)),
      onFolded: notify,
    });
    this.#saving = new Saving({
      ...{ page, view, field: this.field, changed },
      moveToLine: (line) => this.moveToLine(line),
      openAnew: (run, message) => this.#openAnew(run, message),
    });
    leaving.guard({
      reasons: () => this.#unsaved(),
      save: () => this.#saveToLeave(),
      saving: () => (this.#run?.isSaving ? this.#saving.settled.then((saved) => saved!.ok) : null),
      discard: () => this.#discard(),
    });

    document.addEventListener('selectionchange', () => {
      if (this.#run && document.activeElement === input) changed();
    });
    const look = () => this.#setLikePage();
    page.onChange(['options', 'themeId', 'textSize'], look);
    new ResizeObserver(look).observe(textView.host);
    view.save.addEventListener('click', () => void this.saveEditMode());
    view.exit.addEventListener('click', () => void this.exitEditMode());
    view.cancel.addEventListener('click', () => this.#run && this.#saving.cancelByHand(this.#run));
    news.listen({
      'book:content-replaced': (_file, { stamp }) => {
        const run = this.#run;
        if (!run?.facts || run.isSaving) return;
        run.isGone = false;
        run.isStale ||= !haveSameLines(stamp, run.facts.stamp);
        changed();
      },
    });
    addEventListener('beforeunload', () => this.#keepPlace());
  }

  get run(): Readonly<EditRun> | null {
    return this.#run;
  }

  async #read(run: EditRun, ask: (lines: Lines) => ReturnType<Lines['after']>): ReturnType<Lines['after']> {
    const reading = {};
    const slow = setTimeout(
      () => run.phase !== 'over' && this.#view.tellWork(reading, '正在载入…'),
      SILENT_MS,
    );
    const answer = await run.read(ask);
    clearTimeout(slow);
    this.#view.tellWork(reading, '');
    return answer;
  }

  // Entering

  async enterEditMode(line?: number): Promise<boolean> {
    const { state, textView, positions } = this.#page;
    const { file } = state;
    if (this.#run) {
      this.#view.input.focus({ preventScroll: true });
      return true;
    }
    if (file?.kind !== 'text' || state.over) return false;
    const selected = line === undefined ? selectionInPage(textView) : null;
    const here = line ?? textView.fileLine ?? 0;
    const start = selected?.start ?? { line: here, column: 0 };

    const run = new EditRun(file, createLines(this.#page.koviReader, file.path));
    this.#run = run;
    // From now on the page under the sheet is nobody's reading place. What is stored of it moves with every save.
    positions.stopTracking();
    this.#page.textFog.flushFog();
    this.#view.setName(file.name);
    this.#over = this.#createOver(run);
    this.#page.change({ over: this.#over, side: { ...state.side, open: false } });
    this.#showStatus();
    this.#view.awaitText();
    const answer = await this.#read(run, (lines) => lines.around(start.line));
    if (run.phase !== 'opening') return false;
    run.phase = 'editing';
    const fault = answer.ok
      ? this.#showFirst(run, answer, { start, end: selected?.end ?? start })
      : answer.error;
    if (fault === null) return true;
    this.#tearDown();
    void positions.restore(file, null);
    this.#page.showStatus(fault);
    void this.#page.dialogs.showAlert(fault);
    return false;
  }

  /** Shows the field in one frame with the end of reading. Answers why it can't be done. */
  #showFirst(run: EditRun, answer: ReadLines, { start, end }: PagePlace): string | null {
    run.facts = answer;
    this.#view.show(true);
    this.#setLikePage();
    try {
      this.field.show(answer, start, { end, top: topOf(this.#page.textView, start.line) });
    } catch (error) {
      return messageOf(error);
    }
    this.#view.input.focus({ preventScroll: true });
    return null;
  }

  /** What the rest of the page sees of editing. */
  #createOver(run: EditRun): Over {
    const { commands } = this.#page;
    return {
      kind: 'edit',
      title: run.file.name,
      keys: editKeys(this.#view.input, this.field, {
        save: () => void this.saveEditMode(),
        exit: () => void this.exitEditMode(),
        goToLine: () => void this.gotoLineInEdit(),
        goToEnd: (end) => void this.goToEnd(end),
        replace: () => commands.run('read.find'),
        notify: this.#view.notify,
      }),
      allows: (action) => {
        if (ALLOWED_MEANWHILE.test(action)) return true;
        const wanted = action === 'file.refresh' ? '刷新' : '执行该操作';
        this.#view.refuse(`请先退出编辑（Esc）再${wanted}`);
        return false;
      },
      say: this.#view.notify,
      fileChanged: (_, reason) => this.#fileChanged(run, reason),
      isSaving: () => run.isSaving,
      close: () => {
        this.#keepPlace();
        this.#end();
      },
    };
  }

  /** What is gone can be written again, and what was appended stays when the edits are saved. */
  async #fileChanged(run: EditRun, reason: 'changed' | 'gone'): Promise<string | null> {
    run.isGone = reason === 'gone';
    if (run.isGone) {
      this.#showStatus();
      return '';
    }
    await this.#saving.settled;
    if (this.#run !== run || !run.facts) return null;
    await run.readFacts();
    if (this.#run !== run) return null;
    this.field.grow(run.facts.totalLines);
    this.#showStatus();
    return run.isStale ? '磁盘内容已被外部修改；保存会被拒绝，可先复制内容' : null;
  }

  // Saving

  async saveEditMode(): Promise<SaveOutcome> {
    const run = this.#run;
    if (run?.phase !== 'editing' && !run?.isSaving) return failure('not-active', '当前不在编辑模式');
    return this.#saving.save(run);
  }

  #unsaved(): string[] {
    const run = this.#run;
    if (!run || run.isLeaving) return [];
    return [
      ...(this.field.hasEdits() || run.isGone ? ['编辑模式有未保存的改动'] : []),
      ...(run.isSaving ? ['编辑内容正在保存'] : []),
    ];
  }

  async #saveToLeave(): Promise<boolean> {
    const run = this.#run;
    if (run?.isSaving) await this.#saving.settled;
    if (!run || this.#run !== run) return true;
    return this.#unsaved().length === 0 || (await this.saveEditMode()).ok;
  }

  // Moving

  /** Shows the lines around another one. The edits stay. */
  async moveToLine(line: number): Promise<boolean> {
    const run = this.#run;
    if (run?.phase !== 'editing') return false;
    run.phase = 'moving';
    this.#showStatus();
    const answer = await this.#read(run, (lines) => lines.around(line));
    // Who has left meanwhile goes nowhere else.
    if (run.phase !== 'moving') return false;
    run.phase = 'editing';
    const hasMoved = answer.ok && this.field.jump(answer, line);
    if (!answer.ok) this.#view.notify(answer.error);
    this.#showStatus();
    return hasMoved;
  }

  /** Asks for the line. */
  async gotoLineInEdit(): Promise<boolean> {
    const run = this.#run;
    if (run?.phase !== 'editing' || !run.facts) return false;
    const { dialogs } = this.#page;
    const { field } = this;
    const { totalLines } = run.facts;
    const now = Math.max(1, Math.min(totalLines, field.draft!.start + field.caret().line + 1));
    const answer = await dialogs.showPrompt(`跳到第几行？（1–${totalLines}）`, String(now));
    const number = /^\d+$/.test(answer?.trim() ?? '') ? Number(answer) : 0;
    if (this.#run !== run || number < 1 || number > totalLines) return false;
    return this.#goTo(number - 1);
  }

  /** Goes to an end of the whole file, of which the field may hold only a part. */
  async goToEnd(end: 'first' | 'last'): Promise<void> {
    const { field } = this;
    if (this.#run?.phase !== 'editing' || !field.draft) return;
    if (!(await this.#goTo(end === 'first' ? 0 : field.draft.baseLineCount - 1))) return;
    const place = end === 'first' ? 0 : Number.POSITIVE_INFINITY;
    field.setCaret({ line: place, column: place });
  }

  async #goTo(line: number): Promise<boolean> {
    const { field } = this;
    const draft = field.draft!;
    if (line >= draft.start && line < endOf(draft)) {
      field.setCaret({ line: line - draft.start, column: 0 });
    } else {
      const question = '跳转会折叠当前窗口：未保存的修改会保留（保存时一起写回），但撤销历史会重置。继续？';
      if (field.hasEdits() && !(await this.#page.dialogs.showConfirm(question))) return false;
      if (!(await this.moveToLine(line))) return false;
      this.#view.notify(`已跳到第 ${line + 1} 行`);
    }
    this.#view.input.focus({ preventScroll: true });
    return true;
  }

  // Leaving

  /** False when the person stays, or a save under way fails. `force` drops the edits without a question. */
  async exitEditMode({ force = false } = {}): Promise<boolean> {
    const run = this.#run;
    if (run?.isSaving && !(await this.#isSavedFirst(run))) return false;
    if (!run || this.#run !== run || run.isSaving || run.isLeaving) return false;
    if (!this.field.draft) {
      // Nothing was shown yet.
      this.#tearDown();
      void this.#page.positions.restore(run.file, null);
      return true;
    }
    if (!force && !(await this.#page.leaving.confirmLeave('退出编辑'))) return false;
    // Who gave the edits up there is on the way already.
    if (this.#run === run && !run.isLeaving) await this.#backToReading(run);
    return true;
  }

  /** Who leaves while the text is saved reads on from now on: no key is meant for the text any more. */
  async #isSavedFirst(run: EditRun): Promise<boolean> {
    if (run.leavesOnceSaved) return false;
    run.leavesOnceSaved = true;
    this.#showStatus();
    const saved = await this.#saving.settled;
    run.leavesOnceSaved = false;
    this.#showStatus();
    return saved?.ok === true;
  }

  #discard(): void {
    const run = this.#run;
    if (!run) return;
    this.#saving.cancel(run);
    void this.#backToReading(run);
  }

  /** Reads the file from the disk. What was edited is given up, if there is anything to read. */
  async #openAnew(run: EditRun, message?: string): Promise<void> {
    const { koviReader, dialogs } = this.#page;
    const isWanted = () => this.#run === run && !run.isLeaving;
    if (!isWanted()) return;
    const answer = await koviReader.reload(run.file.path);
    if (!isWanted()) return;
    if (answer.error !== undefined) {
      await dialogs.showAlert(`无法刷新：${answer.error}`);
      return;
    }
    await this.#backToReading(run, async () => answer);
    if (message !== undefined) await dialogs.showAlert(message);
  }

  /** The sheet stays until the page under it shows the caret's line, in the same place if it is in sight. */
  async #backToReading(run: EditRun, ask = () => this.#page.koviReader.reopen(run.file.path)): Promise<void> {
    const { positions, opening, textView } = this.#page;
    const place = this.#keepPlace();
    const top = this.field.topOf();
    run.phase = 'leaving';
    this.#showStatus();
    const { path } = run.file;
    const opened = await opening.open(ask, { path, failure: null, place, again: true });
    if (this.#run !== run) return;
    const comeBack = async () => {
      await (opened ? positions.restored() : positions.restore(run.file, place));
      if (top === undefined || !place) return;
      await textView.list.render(true);
      if (this.#run === run) bringTo(textView, place.line, top);
    };
    const late = new Promise((resolve) => setTimeout(resolve, LONGEST_COVER_MS));
    await Promise.race([comeBack(), late]);
    if (this.#run === run) this.#tearDown();
  }

  /** Where reading goes on: at the caret, from the moment it can be seen. */
  #keepPlace() {
    const run = this.#run;
    if (!run || run.isLeaving || !this.field.draft) return null;
    const place = { kind: 'text', line: this.field.fileLine() } as const;
    this.#page.positions.leaveAt(run.file, place);
    return place;
  }

  #tearDown(): void {
    const { state, change, textView } = this.#page;
    this.#end();
    if (state.over === this.#over) change({ over: null });
    textView.host.focus({ preventScroll: true });
  }

  #end(): void {
    if (this.#run) this.#run.phase = 'over';
    this.#run = null;
    this.#view.show(false);
    this.field.clear();
    this.#showStatus();
  }

  // What the person sees of it

  #setLikePage(): void {
    const { isShown, input, ruler } = this.#view;
    if (!isShown) return;
    setLikePage([input, ruler], this.#page.textView);
    this.field.sight.follow();
  }

  #showStatus(): void {
    const run = this.#run;
    const { input } = this.#view;
    input.readOnly = !run || run.isLoading || run.isLeaving || run.leavesOnceSaved;
    const selected = input.selectionEnd - input.selectionStart;
    const isKnown = run?.facts && this.field.draft;
    this.#view.setStatus(isKnown ? statusOf(run, run.facts!, this.field, selected) : null);
  }
}
