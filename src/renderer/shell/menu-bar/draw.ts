/** The elements of the menu bar. What a press on one leads to stands in its data attributes. */

import type { ActionItem, Menu, MenuItem, ViewModeItem } from '../../../core/view/menus.ts';

export function drawMenu({ id, label, items }: Menu): HTMLElement {
  const menu = element('div', 'menu');
  menu.dataset.menu = id;
  const trigger = button('menu-trigger');
  trigger.ariaHasPopup = 'true';
  trigger.ariaExpanded = 'false';
  trigger.append(label, element('span', 'menu-caret', '▾'));
  const dropdown = element('div', 'menu-dropdown');
  dropdown.role = 'menu';
  dropdown.ariaLabel = label;
  dropdown.append(...items.map(drawItem));
  menu.append(trigger, dropdown);
  return menu;
}

function drawItem(item: MenuItem): HTMLElement {
  if (item.kind === undefined) {
    const rule = element('div', 'menu-sep');
    rule.role = 'separator';
    return rule;
  }
  const { action, label, enabled, reason } = item;
  const row = button('menu-item');
  row.role = 'menuitem';
  row.dataset.action = action;
  row.disabled = !enabled;
  if (!enabled && reason) row.title = reason;
  row.append(element('span', 'mi-active', item.active ? '✓' : ''), element('span', 'mi-label', label));
  if (item.kind === 'view-mode') dressViewMode(row, item);
  else dressAction(row, item);
  return row;
}

function dressViewMode(row: HTMLButtonElement, item: ViewModeItem): void {
  if (item.intent) row.dataset.intent = JSON.stringify(item.intent);
  row.classList.toggle('mi-static', item.static);
}

function dressAction(row: HTMLButtonElement, { shortcut }: ActionItem): void {
  if (shortcut) row.append(element('span', 'mi-shortcut', shortcut));
}

function button(className: string): HTMLButtonElement {
  return Object.assign(document.createElement('button'), { type: 'button', className });
}

function element(tag: 'div' | 'span', className: string, text = ''): HTMLElement {
  return Object.assign(document.createElement(tag), { className, textContent: text });
}
