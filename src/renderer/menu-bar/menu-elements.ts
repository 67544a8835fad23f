/** The elements of the menu bar. What a press on one leads to stands in its data attributes. */

import type { ActionItem, Menu, MenuItem, ViewModeItem } from '../../core/view/menu-items.ts';
import { element } from '../dom/element.ts';
import { withKeys } from '../shell/keys/names.ts';

export function drawMenu({ id, label, items }: Menu): HTMLElement {
  const trigger = element(
    'button',
    { type: 'button', className: 'menu-trigger', ariaHasPopup: 'true', ariaExpanded: 'false' },
    label,
    part('menu-caret', '▾'),
  );
  const looks = { className: 'menu-dropdown', role: 'menu', ariaLabel: label };
  const menu = element('div', { className: 'menu' }, trigger, element('div', looks, ...items.map(drawItem)));
  menu.dataset.menu = id;
  return menu;
}

function drawItem(item: MenuItem): HTMLElement {
  if (item.kind === undefined) return element('div', { className: 'menu-sep', role: 'separator' });
  const { action, label, enabled, reason } = item;
  const row = element(
    'button',
    { type: 'button', className: 'menu-item', role: 'menuitem', disabled: !enabled },
    part('mi-active', item.active ? '✓' : ''),
    part('mi-label', label),
  );
  row.dataset.action = action;
  if (!enabled && reason) row.title = reason;
  if (item.kind === 'view-mode') dressViewMode(row, item);
  else dressAction(row, item);
  return row;
}

function dressViewMode(row: HTMLButtonElement, item: ViewModeItem): void {
  if (item.intent) row.dataset.intent = JSON.stringify(item.intent);
  row.classList.toggle('mi-static', item.static);
}

function dressAction(row: HTMLButtonElement, { shortcut }: ActionItem): void {
  if (shortcut) row.append(part('mi-shortcut', withKeys(shortcut)));
}

const part = (className: string, text: string) => element('span', { className }, text);
