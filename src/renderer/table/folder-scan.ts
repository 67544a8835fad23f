/**
 * What the tables of a folder are together: offered, and looked at only when a person agrees. The scan marks references and
 * faults in the open table; what it could not decide is asked group by group.
 */

import type { AmbiguousGroup, ReferenceFound, TableScanResult } from '../../bridge/families/table.ts';
import { messageOf } from '../../core/app/faults.ts';
import { element } from '../dom/element.ts';
import { leftOutOf } from '../shell/left-out.ts';
import { readRecord, writeEntry } from '../shell/page-storage.ts';
import type { Offer } from '../shell/text-mode/suggestion.ts';
import type { ColumnSheet } from './column-sheet.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { sentenceOf } from './decisions.ts';
import { columnCount, columnKey, folderOf, type OpenTable } from './open-table.ts';

/**
 * Leads a person from the offer of a folder scan to its results, and then through the column
 * groups that are still undecided. An accepted scan stores its report, switches on two view
 * options, puts the references on the open table and asks for ambiguous groups; accepting that
 * second offer opens them one at a time. Report, groups and index live in the closure and are
 * shared by the methods. Since a person may open another table during a request, the scan and both
 * offers compare current.table with the one they began with before using a reply.
 */
const DISMISSED_SCANS = 'kovi.table.dismiss';
const DISMISSED_GROUPS = 'kovi.table.ambdismiss';
const SHOWN_MEMBERS = 6;

export interface FolderWork {
  /** Offers the scan, unless the folder's person has declined it. */
  offerScan(table: OpenTable): Promise<void>;
  runTableScan(): Promise<void>;
  exportTableReport(): Promise<void>;
  refreshAmbiguousSuggestion(): Promise<void>;
  startAmbiguousQueue(): void;
  showAmbiguousGroup(index: number): void;
  confirmAmbiguousGroup(group: AmbiguousGroup): Promise<void>;
  readonly report: TableScanResult | null;
  readonly groups: readonly AmbiguousGroup[];
  readonly index: number;
}

/**
 * Only the last extension goes: "a.b.txt" becomes "a.b", and a name without a dot stays whole.
 */
const withoutExtension = (file: string) => file.replace(/\.[^.]*$/, '');

export function createFolderWork(
  page: TablePage,
  current: CurrentTable,
  columnSheet: ColumnSheet,
): FolderWork {
  const { storage, showStatus } = page;
  const { suggestion } = page.text;
  const { table: channels } = page.koviReader;
  let report: TableScanResult | null = null;
  let groups: readonly AmbiguousGroup[] = [];
  let index = 0;

  /** Once declined it never comes again in that folder. */
  function offer(key: string, table: OpenTable, what: Omit<Offer, 'dismiss'>): void {
    // Stored by folder, not by file, so a refusal at one table holds for its neighbours. The two
    // keys keep refusing the scan apart from refusing the groups.
    const dismiss = () => writeEntry(storage, key, folderOf(table), true);
    suggestion.suggest({ ...what, dismiss });
  }
  const isDeclined = (key: string, table: OpenTable) => readRecord(storage, key)[folderOf(table)] === true;

  const work: FolderWork = {
    // A getter, because the variable is assigned anew; a plain property would keep the null it was
    // created with.
    get report() {
      return report;
    },
    get groups() {
      return groups;
    },
    get index() {
      return index;
    },
    async offerScan(table) {
      // Looked up before the channel is asked, so a declined folder causes no request.
      if (isDeclined(DISMISSED_SCANS, table)) return;
      const { show, fileCount, reason } = await channels.suggest(table.file.path);
      if (!show || current.table !== table) return;
      offer(DISMISSED_SCANS, table, {
        text: `同目录有 ${fileCount} 个同构表 · 建立引用关系`,
        reason,
        label: '扫描并体检',
        accept: () => void work.runTableScan(),
      });
    },

    async runTableScan() {
      const table = current.table;
      if (!table) return;
      suggestion.hideSuggestion();
      showStatus('正在扫描同目录的表…');
      const leftOut = leftOutOf(page.state, table.file.path);
      // A rejected call takes the shape of an answered error, so the one branch below handles
      // both.
      const reply = await channels.scan(table.file.path).catch((error) => ({ error: messageOf(error) }));
      if (current.table !== table) return;
      // Tested against undefined because an empty error text is a failure too; the message then
      // ends without the colon.
      if (reply.error !== undefined) {
        showStatus(`扫描失败${reply.error && `：${reply.error}`}`);
        return;
      }
      report = reply;
      // The layer shows a table only while this option is on; otherwise the lines stand as raw
      // text, without header cells.
      page.options.changeOption('schema', 'on');
      page.options.changeOption('cellLint', 'on');
      table.references = referencesOf(table, reply.edges);
      // Must follow the new references, since header and rows are drawn from the table's record.
      current.layer.refresh();
      const faults = reply.issues.filter(({ severity }) => severity === 'error').slice(0, 3);
      // With faults, the empty entry makes a blank line before the closing hint; without any, the
      // hint stands alone.
      const title = [
        ...faults.map((fault) => `${fault.table}.${fault.column ?? ''} ${fault.message}`),
        ...(faults.length > 0 ? [''] : []),
        '点击导出完整报告',
      ].join('\n');
      const action = { title, act: () => void work.exportTableReport() };
      const words = [`${reply.tables} 个表`, reply.summary, ...leftOut];
      page.say(work, words.join(' · '), { passes: true, action });
      await work.refreshAmbiguousSuggestion();
    },

    async exportTableReport() {
      const table = current.table;
      // The report only proves here that a scan has succeeded: the channel gets the path, not the
      // report itself.
      if (!report || !table) return;
      const reply = await channels.saveReport(table.file.path);
      if (reply.error !== undefined) showStatus(`导出失败：${reply.error}`);
      else if (!reply.canceled) showStatus(`报告已保存到 ${reply.path}`);
    },

    // What only a person can decide

    async refreshAmbiguousSuggestion() {
      // Emptied before the first check, so an early return leaves no groups from an earlier call
      // in the queue.
      groups = [];
      index = 0;
      const table = current.table;
      if (!table || isDeclined(DISMISSED_GROUPS, table)) return;
      const reply = await channels.ambiguousGroups(table.file.path);
      // A failed request is as silent as an empty answer: no offer appears, and groups stays
      // empty.
      if (current.table !== table || reply.error !== undefined || reply.groups.length === 0) return;
      groups = reply.groups;
      offer(DISMISSED_GROUPS, table, {
        text: `${groups.length} 组列的结构待确认（共 ${reply.totalColumns} 列）`,
        reason: '算法只给默认项，最终由你确认。点开逐组过一遍，不点则不生效。',
        label: '逐组确认',
        accept: work.startAmbiguousQueue,
      });
    },

    // Can be handed over bare as the accept callback, because it uses work and the closure instead
    // of `this`.
    startAmbiguousQueue() {
      suggestion.hideSuggestion();
      work.showAmbiguousGroup(0);
    },

    showAmbiguousGroup(at) {
      // The upper end is one past the last group, which is how the queue finishes: with 3 groups,
      // index 3 finds none, closes the sheet and reports the end. With no groups, index 0 does the
      // same.
      index = Math.max(0, Math.min(groups.length, at));
      const group = groups[index];
      if (!group) {
        columnSheet.close();
        showStatus(`已过完 ${groups.length} 组`);
        return;
      }
      // contentOf reads index for its heading, so index has to be set by now.
      columnSheet.openCentred(...contentOf(group));
    },

    async confirmAmbiguousGroup(group) {
      const table = current.table;
      if (!table) return;
      const reply = await channels.confirmGroup(table.file.path, group.members, group.spec);
      // On failure index is untouched and the sheet isn't advanced, so the same group can be
      // confirmed again.
      if (reply.error !== undefined) {
        showStatus(`确认失败：${sentenceOf(reply.error)}`);
        return;
      }
      // The next group is shown before the table is described again, so the person needn't wait
      // for it. The count comes last, after any message that the queue has ended.
      work.showAmbiguousGroup(index + 1);
      await current.describeAgain();
      showStatus(`已确认 ${reply.confirmed} 列（${group.specName}）`);
    },
  };

  function contentOf(group: AmbiguousGroup): readonly HTMLElement[] {
    const { members, samples, count, specName } = group;
    // Zero or less when all members fit, and then no remainder is shown. Nine members give six
    // names and "…另 3 列".
    const rest = members.length - SHOWN_MEMBERS;
    const button = (textContent: string, className: string, act: () => void) => {
      const made = element('button', { type: 'button', textContent, className });
      made.addEventListener('click', act);
      return made;
    };
    return [
      element('h2', {
        className: 'hp-title',
        textContent: `第 ${index + 1} / ${groups.length} 组 · ${count} 列`,
      }),
      element('p', { className: 'hp-sub', textContent: specName }),
      element(
        'div',
        { className: 'hp-samples' },
        ...samples.map((each) => element('code', { textContent: each })),
      ),
      element(
        'div',
        { className: 'hp-samples amb-members' },
        ...members
          .slice(0, SHOWN_MEMBERS)
          .map(({ file, column }) => element('span', { textContent: `${withoutExtension(file)}.${column}` })),
        ...(rest > 0 ? [`…另 ${rest} 列`] : []),
      ),
      element(
        'div',
        { className: 'hp-actions' },
        button(`确认这 ${count} 列`, 'primary', () => void work.confirmAmbiguousGroup(group)),
        button('跳过', '', () => work.showAmbiguousGroup(index + 1)),
      ),
    ];
  }

  // Acts only when no table is left. The empty text goes out under the same sender, work, as the
  // scan's result did.
  current.onChange(() => {
    if (current.table) return;
    report = null;
    groups = [];
    page.say(work, '');
  });
  return work;
}

/** References of this very table; the certain ones come first and count. */
function referencesOf(table: OpenTable, edges: readonly ReferenceFound[]): Map<string, ReferenceFound> {
  const name = withoutExtension(table.description.file);
  // Counted by columnCount, so columns that the header doesn't name have keys too. Edges from
  // other tables, or from columns this one lacks, drop out below.
  const keys = new Set(Array.from({ length: columnCount(table) }, (_, col) => columnKey(table, col)));
  const own = edges.filter(({ fromTable, fromColumn }) => fromTable === name && keys.has(fromColumn));
  // A Map keeps the last entry for a repeated key, so reversing lets the first edge win: of A and
  // B on one column, B is set first and A replaces it. The reversal works in place, but on the
  // array that filter made, so the report's edges keep their order.
  return new Map(own.reverse().map((edge) => [edge.fromColumn, edge]));
}
