/** How else a column could be read: every structure that fits its values, with what it makes of them and what it costs. */

import { messageOf } from '../../core/app/faults.ts';
import type { CandidateItem } from '../../table/describe.ts';
import { specName } from '../../table/grammar.ts';
import { element } from '../dom/element.ts';
import type { TablePage } from './current-table.ts';
import type { Decisions } from './decisions.ts';
import { columnKey, type OpenTable, settledKey, specOf } from './open-table.ts';

const MOST_OTHERS = 12;

const group = (textContent: string) => element('p', { className: 'hp-cand-group', textContent });

/** Fills `place` with the menu of one column. What is chosen there is kept. */
export async function showOtherShapes(
  place: HTMLElement,
  table: OpenTable,
  col: number,
  { koviReader, decisions }: Pick<TablePage, 'koviReader'> & { readonly decisions: Decisions },
): Promise<void> {
  place.replaceChildren(group('正在分析…'));
  const { path } = table.file;
  const column = columnKey(table, col);
  const key = settledKey(table, col);
  const menu = await koviReader.table
    .candidates(path, column)
    .catch((error) => ({ error: messageOf(error) }));
  if (menu.error !== undefined) {
    place.replaceChildren(group(menu.error || '取不到候选'));
    return;
  }
  const now = specName(specOf(table, col));
  const itemOf = (item: CandidateItem) =>
    candidateButton(item, item.name === now, () => {
      const request = koviReader.table.confirmSpec(path, key, item.spec);
      void decisions.keep(request, `已记住：${column} 按「${item.name}」解析`);
    });
  const recommended = new Set(menu.recommended.map(({ name }) => name));
  const others = menu.compatible.filter(({ name }) => !recommended.has(name)).slice(0, MOST_OTHERS);
  const asItIs = buttonOf('按原样显示，不做任何解析', '这列不是结构化的 —— 永久记住');
  asItIs.addEventListener('click', () => {
    void decisions.keep(koviReader.table.negate(path, key), `已记住：${column} 按原样显示`);
  });
  place.replaceChildren(
    ...(recommended.size > 0 ? [group(`推荐（${recommended.size}）`), ...menu.recommended.map(itemOf)] : []),
    ...(others.length > 0 ? [group('其他能解析的'), ...others.map(itemOf)] : []),
    group('都不对？'),
    asItIs,
  );
}

const buttonOf = (preview: string, name: string) =>
  element(
    'button',
    { type: 'button', className: 'hp-cand' },
    element('span', { className: 'hp-cand-preview', textContent: preview }),
    element('span', { className: 'hp-cand-name', textContent: name }),
  );

function formatParsed(value: unknown, depth = 0): string {
  if (value === undefined || value === null) return '';
  if (Array.isArray(value)) {
    return value.map((item) => formatParsed(item, depth + 1)).join(depth === 0 ? ' ; ' : '|');
  }
  if (typeof value !== 'object') return String(value);
  const entries = Object.entries(value).map(([name, each]) => `${name}:${formatParsed(each, depth + 1)}`);
  return entries.join('|') || '{}';
}

function candidateButton(item: CandidateItem, isCurrent: boolean, choose: () => void): HTMLElement {
  const { name, preview, failCount, total } = item;
  const shown = preview.find(({ ok }) => ok) ?? preview[0];
  const text = shown ? `${shown.raw} → ${shown.ok ? formatParsed(shown.out) : '解不出'}` : '（无样例）';
  const button = buttonOf(text, isCurrent ? `${name}（当前）` : name);
  button.classList.toggle('current', isCurrent);
  if (failCount > 0) {
    const textContent = `⚠ ${failCount}/${total} 行将无法解析`;
    button.append(element('span', { className: 'hp-cand-cost', textContent }));
  }
  button.addEventListener('click', choose);
  return button;
}
