/** Tables join the page here. What they need is loaded with the first one, while the main process describes it. */

import { DOMAIN } from '../../core/text/domains.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import type { TableContext, Tables } from './tables.ts';

export type TablePage = FilePage & { readonly text: TextMode };

/** Answers what works on tables, once there was one. */
export function wireTables(page: TablePage): () => TableContext | null {
  const { state, koviReader } = page;
  let loading: Promise<Tables> | undefined;
  let context: TableContext | null = null;

  page.onChange(['file'], () => {
    const { file } = state;
    if (file?.kind !== 'text' || file.domain !== DOMAIN.TABLE) return;
    const description = koviReader.table.describe(file.path);
    loading ??= import('./tables.ts').then(({ createTables }) => createTables(page));
    void loading.then((tables) => {
      context = tables.context;
      return tables.open(file, description);
    });
  });
  return () => context;
}
