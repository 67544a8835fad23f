/**
 * What a person settles about a table: asked for in a dialog, kept beside the tables, and followed at once. A decision that
 * could not be kept changes nothing.
 */

import { messageOf } from '../../core/app/faults.ts';
import type { FileSettings } from '../../table/profile.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { OpenTable } from './open-table.ts';

export const DELIMITERS: Readonly<Record<string, string>> = {
  ',': '逗号',
  ';': '分号',
  '\t': '制表符',
  '|': '竖线',
};
/** Names of several lines may take more: what was found is an answer as well. */
const MOST_HEADER_ROWS = 40;

const SENTENCES: Readonly<Record<string, string>> = {
  'source-corrupted': '.kovi-reader/csv.json 无法完整读取，没有改动它。请先修复或移走这个文件',
  'no-project': '这个文件不属于任何工作区，设置无处保存',
};

/** What the store answers is for programs. */
export const sentenceOf = (error: string) => SENTENCES[error] ?? (error || '未知原因');

export class Decisions {
  readonly #page: TablePage;
  readonly #current: CurrentTable;
  readonly #kept: () => void;

  /** `kept` is called once a decision is kept, before the table shows it. */
  constructor(page: TablePage, current: CurrentTable, kept: () => void) {
    this.#page = page;
    this.#current = current;
    this.#kept = kept;
  }

  /** `done` tells what was settled. */
  async keep(request: Promise<{ readonly error?: string | undefined }>, done: string): Promise<void> {
    const { showStatus } = this.#page;
    const { error } = await request.catch((error) => ({ error: messageOf(error) }));
    if (error !== undefined) {
      showStatus(`保存失败：${sentenceOf(error)}`);
      return;
    }
    this.#kept();
    await this.#current.describeAgain();
    showStatus(done);
  }

  async chooseHeader(table: OpenTable): Promise<void> {
    const { headerDepth } = table.description;
    const question = `表头占几行？（当前 ${headerDepth} 行）\n改完所有列的名字与类型都会重新解析。`;
    const most = Math.max(MOST_HEADER_ROWS, headerDepth);
    const headerRows = await this.#askNumber(question, headerDepth, most);
    if (headerRows !== null) await this.#set(table, { headerRows });
  }

  async chooseTypeRow(table: OpenTable): Promise<void> {
    const { typeRowIndex, headerDepth } = table.description;
    const now = typeRowIndex === null ? 0 : typeRowIndex + 1;
    const question = `类型写在表头的第几行？（当前 ${now || '无'}）\n填 0 表示这个文件没有类型行。`;
    const answer = await this.#askNumber(question, now, Math.max(1, headerDepth));
    if (answer !== null) await this.#set(table, { typeRow: answer === 0 ? null : answer - 1 });
  }

  async chooseDelimiter(table: OpenTable): Promise<void> {
    const { dialogs, showStatus } = this.#page;
    // What is unsaved was written for cells as they are cut now.
    if (table.edits.pending.size > 0) {
      showStatus('有未保存的单元格，请先保存或撤销，再改分隔符');
      return;
    }
    const names = Object.entries(DELIMITERS).map(([sign, name]) =>
      sign === '\t' ? `\\t ${name}` : `${sign} ${name}`,
    );
    const { delim: now } = table.description;
    const question = `各列用什么字符分隔？（${names.join('、')}）`;
    const answer = await dialogs.showPrompt(question, now === '\t' ? '\\t' : now);
    const delim = answer === '\\t' ? '\t' : answer;
    if (delim === null || delim === now) return;
    if (delim.length === 1 && !/["\r\n]/.test(delim)) await this.#set(table, { delim });
    else await dialogs.showAlert('请输入一个字符，引号与换行除外');
  }

  #set({ file: { path } }: OpenTable, settings: FileSettings): Promise<void> {
    const request = this.#page.koviReader.table.setFileSetting(path, settings);
    return this.keep(request, '已保存到本目录的 .kovi-reader/csv.json，下次打开仍生效');
  }

  async #askNumber(message: string, now: number, most: number): Promise<number | null> {
    const { dialogs } = this.#page;
    const answer = await dialogs.showPrompt(message, String(now));
    if (answer === null) return null;
    const number = Number(answer);
    if (answer.trim() !== '' && Number.isInteger(number) && number >= 0 && number <= most) return number;
    await dialogs.showAlert(`请输入 0–${most} 之间的整数`);
    return null;
  }
}
