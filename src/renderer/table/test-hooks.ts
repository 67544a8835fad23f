/** What a test drives and reads of the window's tables. Before the first one there is nothing to read. */

import { DOMAIN } from '../../core/text/domains.ts';
import type { PageBase } from '../shell/base.ts';
import type { Tables } from './tables.ts';

/**
 * Nothing is kept here: each member asks `tables()` again when it is used, so hooks made before
 * the first table work once there is one.
 */
export function tableHooks({
  state,
  tables,
}: Pick<PageBase, 'state'> & { readonly tables: () => Tables | null }) {
  const table = () => tables()?.current.table ?? null;
  const folder = () => tables()?.folder;
  return {
    get domain() {
      return state.file?.domain ?? DOMAIN.TEXT;
    },
    get desc() {
      return table()?.description ?? null;
    },
    // Null until the folder has a report, even if the table has references already. An edge with a
    // verdict other than these two is in neither list.
    get graph() {
      const edges = [...(table()?.references.values() ?? [])];
      const withVerdict = (wanted: string) => edges.filter(({ verdict }) => verdict === wanted);
      return folder()?.report ? { edges: withVerdict('confirmed'), suspects: withVerdict('suspect') } : null;
    },
    get report() {
      return folder()?.report ?? null;
    },
    // A copy, so what a test holds stays as it was when the selection moves on.
    get selection() {
      const selection = tables()?.selecting.selection;
      return selection ? structuredClone(selection) : null;
    },
    /** Whole lines by their number in the file. */
    get unsaved() {
      return [...(table()?.edits.pending ?? [])];
    },
    save: () => tables()?.saving.save(),
    scan: () => folder()?.runTableScan(),
    exportReport: () => folder()?.exportTableReport(),
    ambiguous: {
      refresh: () => folder()?.refreshAmbiguousSuggestion(),
      get groups() {
        return folder()?.groups ?? [];
      },
      // Also 0 when there are no groups, so it alone doesn't tell that one is there.
      get index() {
        return folder()?.index ?? 0;
      },
      startQueue: () => folder()?.startAmbiguousQueue(),
      goTo: (at: number) => folder()?.showAmbiguousGroup(at),
      confirmCurrent() {
        // Without a folder the chain ends before the brackets, so the `!` inside is never reached.
        // With no groups, index 0 finds nothing and the answer is null.
        const group = folder()?.groups[folder()!.index];
        return group ? folder()!.confirmAmbiguousGroup(group) : null;
      },
    },
  };
}
