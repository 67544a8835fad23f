/**
 * Saves what is edited, while the person goes on typing. Whatever goes wrong, the edits stay, and the person hears what
 * happened.
 */

import type { SaveStage } from '../../bridge/families/edit.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { EditPlan } from '../../core/edit/operations.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { copyOffer } from '../dialogs/copy-offer.ts';
import type { PageBase } from '../shell/base.ts';
import type { EditView } from './edit-elements.ts';
import type { EditField } from './field.ts';
import { type EditRun, failure, type SaveFault, type SaveOutcome } from './run.ts';

export interface SavingContext {
  readonly page: Pick<PageBase, 'koviReader' | 'dialogs'>;
  readonly view: EditView;
  readonly field: EditField;
  /** What the view says of the run has changed. */
  changed(): void;
  /** Reads the lines around another one, which is then in the field. */
  moveToLine(line: number): Promise<boolean>;
  /** Reads the file from the disk and gives up what is edited. */
  openAnew(run: EditRun, message?: string): Promise<void>;
}

const STAGE_LABEL: Readonly<Record<SaveStage, string>> = {
  writing: '正在写入副本…',
  replacing: '正在替换原文件…',
  rebuilding: '正在重建索引…',
  shifting: '正在平移阅读位置…',
};

export class Saving {
  readonly #ctx: SavingContext;
  #run: EditRun | null = null;
  #last: Promise<SaveOutcome | null> = Promise.resolve(null);

  constructor(ctx: SavingContext) {
    this.#ctx = ctx;
    ctx.page.koviReader.on('book:save-progress', ({ path, stage, ratio }) => {
      if (!this.#run?.isSaving || !isSameFilePath(path, this.#run.file.path)) return;
      const share = ratio === undefined ? '' : ` ${Math.round(Math.min(1, ratio) * 100)}%`;
      this.#tell(`${STAGE_LABEL[stage]}${share}`);
    });
  }

  /** What has come of the save asked for last; null before the first one. */
  get settled(): Promise<SaveOutcome | null> {
    return this.#last;
  }

  /** While a save is under way, the next one waits for it and takes what was typed meanwhile. */
  save(run: EditRun): Promise<SaveOutcome> {
    const saving = run.isSaving ? this.#saveNext(run, this.#last) : this.#saveNow(run);
    this.#last = saving;
    return saving;
  }

  async #saveNext(run: EditRun, underWay: Promise<SaveOutcome | null>): Promise<SaveOutcome> {
    const saved = (await underWay)!;
    return saved.ok && run.phase === 'editing' && this.#ctx.field.hasEdits() ? this.#saveNow(run) : saved;
  }

  async #saveNow(run: EditRun): Promise<SaveOutcome> {
    const edits = this.#ctx.field.edits();
    if (!edits.ok) return this.#failed(run, failure('ops-conflict', edits.error));
    return this.#write(run, edits.plan, edits.text);
  }

  /** The original stays as it is, unless it has been replaced already. */
  cancel(run: EditRun): void {
    if (run.isSaving) void this.#ctx.page.koviReader.cancelSave(run.file.path).catch(mayFail);
  }

  cancelByHand(run: EditRun): void {
    if (run.isSaving) this.#tell('正在取消…');
    this.cancel(run);
  }

  #tell(work: string): void {
    this.#ctx.view.tellWork(this, work);
  }

  async #write(run: EditRun, plan: EditPlan, text: string): Promise<SaveOutcome> {
    const { page, view, field, changed } = this.#ctx;
    const { stamp, encoding } = run.facts!;
    this.#run = run;
    run.phase = 'saving';
    run.lastError = null;
    // Without edits the main process only looks whether the file is still there.
    if (!plan.empty) {
      this.#tell('正在保存…');
      changed();
    }
    const result = await page.koviReader
      .saveInPlace(run.file.path, plan.ops, stamp, plan.baseLineCount, encoding)
      .catch((error) => failure('internal', messageOf(error)));
    if (!run.isSaving) return result;
    run.phase = 'editing';
    this.#tell('');
    if (!result.ok) {
      if ('line' in result && result.line !== undefined)
        await this.#showRefused(plan, result.line, result.samples);
      return this.#failed(run, result);
    }
    run.isGone = false;
    if (!result.saved) {
      field.saved(plan, plan.baseLineCount, text);
      return result;
    }

    run.savedOnce = true;
    run.isStale = false;
    run.facts = { ...run.facts!, stamp: result.stamp, totalLines: result.lineCount };
    const appended = result.baseLineCount - plan.baseLineCount;
    field.saved(plan, result.lineCount - appended, text);
    field.grow(result.lineCount);
    void run.readFacts().then(changed);
    if (result.dataShift === 'failed') view.notify('已保存（阅读位置未能平移）');
    changed();
    return result;
  }

  /**
   * The line that can't be saved, as the file numbers it. Where it is in sight, the caret stays with the person's typing, else
   * it goes behind the first character that is to blame.
   */
  async #showRefused(plan: EditPlan, line: number, [character]: readonly string[] = []): Promise<void> {
    const { field, moveToLine } = this.#ctx;
    const { start, lines } = field.draft!;
    const isThere = line >= start && line <= start + lines.length;
    if (!isThere && !(await moveToLine(line))) return;
    const shown = plan.newIndexOf(line) - field.draft!.newStart;
    if (!isThere || field.topOf(shown) === undefined) field.setCaret(field.placeBehind(character, shown));
  }

  /** Nobody waits for the person to hear it. */
  #failed(run: EditRun, fault: SaveFault): SaveFault {
    const { page, view, changed, openAnew } = this.#ctx;
    run.lastError = fault;
    if (fault.code === 'canceled') {
      view.notify('已取消保存');
    } else if (fault.saved) {
      // Written, but the window can't go on from here.
      void openAnew(run, fault.error);
    } else if (fault.code === 'stamp-mismatch' || fault.code === 'base-mismatch') {
      run.isStale = true;
      void this.#offerReload(run, fault.error);
    } else {
      void page.dialogs.showAlert(`保存失败：${fault.error || '未知错误'}`);
    }
    changed();
    return fault;
  }

  async #offerReload(run: EditRun, reason: string): Promise<void> {
    const { page, field, openAnew } = this.#ctx;
    const question = '确定：从磁盘重新加载并丢弃本地改动？\n（取消 = 保留当前编辑内容，可先复制出去）';
    const edits = field.edits();
    const texts = edits.ok ? edits.plan.ops.flatMap((op) => (op.kind === 'delete' ? [] : [op.text])) : [];
    if (await page.dialogs.showConfirm(`${reason}\n\n${question}`, copyOffer(texts))) await openAnew(run);
  }
}
