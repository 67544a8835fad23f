/** Tables join the page here. What they need is loaded with the first one, while the main process describes it. */

import { DOMAIN } from '../../core/text/domains.ts';
import type { TablePage } from './current-table.ts';
import type { Tables } from './tables.ts';

/** Answers what works on tables, once there was one. */
export function wireTables(page: TablePage): () => Tables | null {
  const { state, koviReader } = page;
  let loading: Promise<Tables> | undefined;
  let tables: Tables | null = null;

  page.onChange(['file'], () => {
    const { file } = state;
    if (file?.kind !== 'text' || file.domain !== DOMAIN.TABLE) return;
    const description = koviReader.table.describe(file.path);
    if (tables) {
      void tables.open(file, description);
      return;
    }
    loading ??= import('./tables.ts').then(({ createTables }) => createTables(page));
    void loading.then((made) => {
      tables = made;
      return made.open(file, description);
    });
  });
  return () => tables;
}
