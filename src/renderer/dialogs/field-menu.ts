/**
 * The menu under a right click in a text field: what the keyboard does there, for the mouse. The browser's own would
 * offer to search the web, to print and to inspect the page.
 */

import { isEditable } from '../bridge/last-word.ts';
import { element } from '../dom/element.ts';

interface Command {
  readonly label: string;
  /** The browser's name for it, by which it also tells whether there is anything to do. */
  readonly name: string;
  /** What it needs as well. */
  readonly text?: () => Promise<string>;
}

const COMMANDS: readonly Command[] = [
  { label: '剪切', name: 'cut' },
  { label: '复制', name: 'copy' },
  { label: '粘贴', name: 'insertText', text: () => navigator.clipboard.readText() },
  { label: '全选', name: 'selectAll' },
];

export function wireFieldMenu(): void {
  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented || !isEditable(event.target)) return;
    event.preventDefault();
    show(event.target as HTMLElement, event.clientX, event.clientY);
  });
}

function show(field: HTMLElement, x: number, y: number): void {
  const menu = element('div', { className: 'ui field-menu', role: 'menu', popover: 'manual' });
  const isOver = new AbortController();
  const close = () => {
    isOver.abort();
    menu.remove();
  };
  menu.append(...COMMANDS.map((command) => item(command, close)));
  // What lies behind a modal dialog takes no clicks.
  (field.closest('dialog') ?? document.body).append(menu);
  menu.showPopover();
  const { offsetWidth: width, offsetHeight: height } = menu;
  menu.style.left = `${Math.min(x, innerWidth - width)}px`;
  menu.style.top = `${Math.min(y, innerHeight - height)}px`;

  const options = { capture: true, signal: isOver.signal };
  // The field keeps the focus and its selection.
  menu.addEventListener('mousedown', (event) => event.preventDefault());
  const closeOutside = (event: Event) => {
    if (event.target instanceof Node && menu.contains(event.target)) return;
    close();
    if (event instanceof KeyboardEvent && event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  for (const type of ['pointerdown', 'keydown', 'wheel', 'blur', 'resize']) {
    addEventListener(type, closeOutside, options);
  }
}

function item({ label, name, text }: Command, close: () => void): HTMLElement {
  const disabled = !document.queryCommandEnabled(name);
  const looks = { type: 'button', className: 'menu-item', role: 'menuitem', disabled } as const;
  const button = element('button', looks, label);
  button.onclick = async () => {
    close();
    document.execCommand(name, false, await text?.());
  };
  return button;
}
