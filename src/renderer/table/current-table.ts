/**
 * Which table the window shows. It is found out when a file opens, and again after a decision about the file. All that works
 * with tables asks here, and hears here that another one has taken the place of the last.
 */

import type { TableDescriptionReply } from '../../bridge/families/table.ts';
import { MAX_TABLE_BYTES } from '../../table/budget.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { TextFile } from '../shell/open-file.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import { createTableLayer, type TableLayer } from './layer.ts';
import { createOpenTable, type OpenTable } from './open-table.ts';

export type TablePage = FilePage & { readonly text: TextMode };

export interface CurrentTable {
  readonly layer: TableLayer;
  /** The table of the open file; null until it is described, and for a file that is no table. */
  readonly table: OpenTable | null;
  /** The same, but null while its lines show as they stand. */
  readonly shown: OpenTable | null;
  /** Another table, or none, has come in the place of the last. */
  onChange(listener: () => void): void;
  /** Answers the table, unless the file is shown as text. */
  open(file: TextFile, description: Promise<TableDescriptionReply>): Promise<OpenTable | null>;
  /** After a decision about the table, or when its lines say something else. What is unsaved stays. */
  describeAgain(): Promise<void>;
}

const TOO_LARGE = `按纯文本显示：表格最大 ${MAX_TABLE_BYTES / 2 ** 20} MB，这个文件更大`;

export function createCurrentTable(page: TablePage): CurrentTable {
  const { textView } = page.text;
  const layer = createTableLayer(textView);
  const listeners: (() => void)[] = [];
  let table: OpenTable | null = null;
  /** Why the open file is shown as text. */
  let refusal: string | null = null;

  function show(next: OpenTable | null): void {
    table = next;
    layer.show(next);
    for (const tell of listeners) tell();
  }

  /** A person who wants a table and sees text is told the reason. */
  function tellWhyPlain(): void {
    if (refusal !== null && textView.options.schema === 'on') page.showStatus(refusal);
  }
  // After the words that tell what was set.
  page.onChange(['options'], () => queueMicrotask(tellWhyPlain));

  return {
    layer,
    get table() {
      return table;
    },
    get shown() {
      return textView.options.schema === 'on' ? table : null;
    },
    onChange: (listener) => void listeners.push(listener),
    async open(file, description) {
      const reply = await description;
      if (file.closed.aborted) return null;
      file.closed.addEventListener('abort', () => {
        refusal = null;
        show(null);
      });
      if (reply.error !== undefined) {
        refusal = file.meta.bytes > MAX_TABLE_BYTES ? TOO_LARGE : `按纯文本显示：${reply.error}`;
        tellWhyPlain();
        return null;
      }
      const { stamp, ...described } = reply;
      show(createOpenTable(file, described, stamp));
      return table;
    },
    async describeAgain() {
      const before = table;
      if (!before) return;
      const reply = await page.koviReader.table.describe(before.file.path);
      if (table !== before || reply.error !== undefined) return;
      const { stamp, ...description } = reply;
      const isUnsaved = before.edits.pending.size > 0;
      if (!isUnsaved) before.stamp = stamp;
      const { delim, headerDepth } = before.description;
      if (delim === description.delim && headerDepth === description.headerDepth) {
        before.description = description;
        layer.refresh();
      } else if (delim === description.delim) {
        // Other lines are data now.
        show(createOpenTable(before.file, description, before.stamp, before.edits));
      } else if (!isUnsaved) {
        // What is unsaved was written for cells as they were cut: it stays until it is saved or given up.
        show(createOpenTable(before.file, description, before.stamp));
      }
    },
  };
}
