/**
 * The keys of the whole window. It hears a press after every element and every other part of the page, and leaves alone
 * what one of them has answered: one press does one thing.
 */

import type { PageContext } from './context.ts';
import { createRows, type Row } from './keys/rows.ts';

export function wireKeys(page: PageContext): void {
  const rows = createRows(page);

  function rowsFor(target: EventTarget | null): readonly Row[] {
    const element = target instanceof Element ? target : null;
    // An open list has keys of its own.
    if (element?.matches('option')) return [];
    if (element?.matches('input, select, textarea')) return [...rows.anywhere, ...rows.inFields];
    const global = [...rows.anywhere, ...rows.commands];
    // What lies behind an open menu or dialog stays where it is.
    const isBehind = page.settings.isOpen() || element?.closest('[role="menu"]');
    if (isBehind || !page.state.textMode) return global;
    return [...global, ...(page.views.textView.viewMode === 'markdown' ? rows.document : rows.text)];
  }

  addEventListener('keydown', (press) => {
    // The keys of an input method choose words and command nothing.
    if (press.defaultPrevented || press.isComposing || press.key === 'Process') return;
    const row = rowsFor(press.target).find(({ meant, possible }) => meant(press) && (possible?.() ?? true));
    if (!row) return;
    press.preventDefault();
    row.act(press);
  });
}
