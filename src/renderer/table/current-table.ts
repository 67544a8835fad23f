/**
 * Which table the window shows. It is found out when a file opens, and again after a decision about the file. All that works
 * with tables asks here, and hears here that another one has taken the place of the last.
 */

import type { TableDescriptionReply } from '../../bridge/families/table.ts';
import { MAX_TABLE_BYTES } from '../../table/schema.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { TextFile } from '../shell/open-file.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import { TableLayer } from './layer.ts';
import { createOpenTable, type OpenTable } from './open-table.ts';

export type TablePage = FilePage & { readonly text: TextMode };

const TOO_LARGE = `按纯文本显示：表格最大 ${MAX_TABLE_BYTES / 2 ** 20} MB，这个文件更大`;

export class CurrentTable {
  readonly layer: TableLayer;
  readonly #page: TablePage;
  readonly #listeners: (() => void)[] = [];
  #table: OpenTable | null = null;
  #opened: Promise<OpenTable | null> = Promise.resolve(null);
  /** Why the open file is shown as text. */
  #refusal: string | null = null;

  constructor(page: TablePage) {
    this.#page = page;
    this.layer = new TableLayer(page.text.textView);
    // After the words that tell what was set.
    page.onChange(['options'], () => queueMicrotask(() => this.#tellWhyPlain()));
  }

  /** The table of the open file; null until it is described, and for a file that is no table. */
  get table(): OpenTable | null {
    return this.#table;
  }

  /** The same, but null while its lines show as they stand. */
  get shown(): OpenTable | null {
    return this.#page.text.textView.options.schema === 'on' ? this.#table : null;
  }

  /** Another table, or none, has come in the place of the last. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener);
  }

  /** The table of the file that was opened last, once it is described; null when it is shown as text, or has closed. */
  get opened(): Promise<OpenTable | null> {
    return this.#opened;
  }

  open(file: TextFile, description: Promise<TableDescriptionReply>): Promise<OpenTable | null> {
    this.#opened = this.#open(file, description);
    return this.#opened;
  }

  async #open(file: TextFile, description: Promise<TableDescriptionReply>): Promise<OpenTable | null> {
    const reply = await this.#described(file, description);
    if (file.closed.aborted) return null;
    file.closed.addEventListener('abort', () => {
      this.#refusal = null;
      this.#show(null);
    });
    if (reply.error !== undefined) {
      this.#refusal = file.meta.bytes > MAX_TABLE_BYTES ? TOO_LARGE : `按纯文本显示：${reply.error}`;
      this.#tellWhyPlain();
      return null;
    }
    const { stamp, reading: _, ...described } = reply;
    // That the header's lines are no rows any more is no reading on.
    this.#page.positions.unmoved(() => this.#show(createOpenTable(file, described, stamp)));
    return this.#table;
  }

  /** After a decision about the table, or when its lines say something else. What is unsaved stays. */
  async describeAgain(): Promise<void> {
    const before = this.#table;
    if (!before) return;
    const reply = await this.#described(before.file);
    if (this.#table !== before || reply.error !== undefined) return;
    const { stamp, reading: _, ...described } = reply;
    const isUnsaved = before.edits.pending.size > 0;
    if (!isUnsaved) before.stamp = stamp;
    const { delim, headerDepth, encoding } = before.description;
    // What is unsaved is saved as its lines were read, also where another window has chosen something else since.
    const description = isUnsaved ? { ...described, encoding } : described;
    if (delim === description.delim && headerDepth === description.headerDepth) {
      before.description = description;
      this.layer.refresh();
    } else if (delim === description.delim) {
      // Other lines are data now.
      this.#show(createOpenTable(before.file, description, before.stamp, before.edits));
    } else if (!isUnsaved) {
      // What is unsaved was written for cells as they were cut: it stays until it is saved or given up.
      this.#show(createOpenTable(before.file, description, before.stamp));
    }
  }

  /** Describes the table anew when others have written the line since: where its record begins would be unknown. */
  async describeUpTo(line: number): Promise<void> {
    if (this.#table && line >= this.#table.description.lineCount) await this.describeAgain();
  }

  /** As the lines in force are read: another window may choose an encoding, or read a changed file, in the meantime. */
  async #described(
    { path, closed }: TextFile,
    asked?: Promise<TableDescriptionReply>,
  ): Promise<TableDescriptionReply> {
    const { koviReader, text } = this.#page;
    for (let asking = asked; ; asking = undefined) {
      const reply = await (asking ?? koviReader.table.describe(path));
      if (closed.aborted || reply.error !== undefined || reply.reading === undefined) return reply;
      if (reply.reading >= (text.textView.rows?.reading.id ?? 0)) return reply;
    }
  }

  #show(table: OpenTable | null): void {
    this.#table = table;
    this.layer.show(table);
    for (const tell of this.#listeners) tell();
  }

  /** A person who wants a table and sees text is told the reason. */
  #tellWhyPlain(): void {
    const { text, showStatus } = this.#page;
    if (this.#refusal !== null && text.textView.options.schema === 'on') showStatus(this.#refusal);
  }
}
