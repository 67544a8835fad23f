/**
 * The menus in the title band, by pointer and by keyboard. They are drawn anew before one opens, so an item always says
 * what is possible now. At most one is open, and which one is read from the elements.
 */

import { type Menu, visibleMenus } from '../../core/view/menu-items.ts';
import { nextFrame } from '../dom/next-frame.ts';
import type { PageBase } from '../shell/base.ts';
import { focusReading } from '../shell/keys/focus.ts';
import { viewModeOf } from '../shell/state.ts';
import type { ViewModes } from '../shell/text-mode/view-modes.ts';
import { canNarrate } from '../voice/can-narrate.ts';
import { drawMenu } from './menu-elements.ts';

export function wireMenuBar(page: PageBase & { readonly viewModes: ViewModes }): void {
  const { state, elements, commands } = page;
  const bar = elements.menubar;
  /** Where the keyboard was before it came to the bar. */
  let cameFrom: HTMLElement | null = null;

  const menus = () => [...bar.querySelectorAll<HTMLElement>('.menu')];
  const openMenu = () => bar.querySelector<HTMLElement>('.menu.open');
  const triggerOf = (menu: HTMLElement) => menu.querySelector<HTMLButtonElement>('.menu-trigger')!;
  const itemsOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLButtonElement>('.menu-item:enabled')];

  function currentMenus(): Menu[] {
    return visibleMenus({
      hasFile: state.file !== null,
      isComparing: state.over?.paths !== undefined,
      hasProject: state.project !== null,
      treeOpen: state.treeOpen,
      domain: state.file?.domain ?? null,
      canNarrate: canNarrate(state.file),
      hasOutline: state.contents.length > 0,
      hasConflict: state.hasConflict,
      viewMode: viewModeOf(state),
      editActive: state.over?.kind === 'edit',
      // Under a comparison nobody sees how the text is shown.
      viewSegments: state.over && state.over.kind !== 'edit' ? [] : page.viewModes.viewSegments(),
    });
  }

  function show(id: string | undefined): void {
    for (const menu of menus()) {
      const isOpen = menu.dataset.menu === id;
      menu.classList.toggle('open', isOpen);
      triggerOf(menu).ariaExpanded = String(isOpen);
    }
  }

  const closeMenus = () => show(undefined);

  /** Without `items` only what the bar itself shows. */
  function renderMenus({ items = true } = {}): void {
    const open = openMenu()?.dataset.menu;
    const focused = document.activeElement?.closest<HTMLElement>('#menubar .menu')?.dataset.menu;
    bar.replaceChildren(...currentMenus().map((menu) => drawMenu(items ? menu : { ...menu, items: [] })));
    show(open);
    const again = menus().find((menu) => menu.dataset.menu === focused);
    if (again) triggerOf(again).focus();
  }

  /** Opens a menu with the keyboard on its first item. */
  function enter(id: string | undefined): void {
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && !bar.contains(activeElement)) cameFrom = activeElement;
    renderMenus();
    show(id);
    const menu = openMenu();
    if (menu) itemsOf(menu)[0]?.focus();
  }

  function leave(): void {
    closeMenus();
    if (bar.contains(document.activeElement)) {
      if (cameFrom) cameFrom.focus();
      else focusReading(elements.stage);
    }
    cameFrom = null;
  }

  bar.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return;
    const trigger = target.closest<HTMLElement>('.menu-trigger');
    if (trigger) {
      const id = trigger.parentElement!.dataset.menu;
      renderMenus();
      show(id);
      return;
    }
    const item = target.closest<HTMLButtonElement>('.menu-item:enabled');
    if (!item) return;
    const { action, intent } = item.dataset;
    leave();
    if (intent === undefined) commands.run(action!);
    else void page.viewModes.applyLensIntent(JSON.parse(intent));
  });
  bar.addEventListener('pointerover', ({ target }) => {
    const trigger = target instanceof Element && target.closest('.menu-trigger');
    if (trigger && openMenu()) show(trigger.parentElement!.dataset.menu);
  });
  addEventListener('pointerdown', ({ target }) => {
    if (!bar.contains(target as Node)) closeMenus();
  });

  /** Alt was pressed, and nothing since. */
  let isAltAlone = false;
  const forgetAlt = () => {
    isAltAlone = false;
  };
  addEventListener('pointerdown', forgetAlt);
  addEventListener('blur', forgetAlt);

  document.addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey } = event;
    if (key !== 'Alt') isAltAlone = false;
    else if (!event.repeat) isAltAlone = !ctrlKey && !metaKey;

    const open = openMenu();
    if (!open || event.isComposing || event.defaultPrevented) return;
    const all = menus();
    const sideways = (step: number) => enter(all.at((all.indexOf(open) + step) % all.length)!.dataset.menu);
    const move: Readonly<Record<string, () => void>> = {
      Escape: leave,
      ArrowRight: () => sideways(1),
      ArrowLeft: () => sideways(-1),
      ArrowDown: () => focusNext(itemsOf(open), 1),
      ArrowUp: () => focusNext(itemsOf(open), -1),
    };
    if (!Object.hasOwn(move, key)) return;
    event.preventDefault();
    move[key]!();
  });
  document.addEventListener('keyup', (event) => {
    if (event.key !== 'Alt' || !isAltAlone) return;
    // Behind the settings.
    if (bar.closest('[inert]')) return;
    isAltAlone = false;
    event.preventDefault();
    if (openMenu()) leave();
    else enter(menus()[0]?.dataset.menu);
  });

  let isUnfinished = false;
  /** A file that opens is on the screen before the items are drawn. */
  function follow(): void {
    const isOpen = openMenu() !== null;
    renderMenus({ items: isOpen });
    if (isOpen || isUnfinished) return;
    isUnfinished = true;
    void nextFrame().then(() => {
      isUnfinished = false;
      // One that has opened since was drawn whole, and the keyboard may be in it.
      if (!openMenu()) renderMenus();
    });
  }
  page.onChange(['file', 'over', 'contents', 'project', 'treeOpen', 'hasConflict'], follow);
  follow();
}

/** Around the ends. Without a focused item the first or the last one is next. */
function focusNext(items: readonly HTMLElement[], step: 1 | -1): void {
  const now = items.indexOf(document.activeElement as HTMLElement);
  const next = now < 0 && step < 0 ? -1 : (now + step) % items.length;
  items.at(next)?.focus();
}
