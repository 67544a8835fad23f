/** The sheet over a comparison that is being computed: how far it is, and a way to end it. Short work shows none. */

import { element } from '../dom/element.ts';

export interface Loading {
  readonly sheet: HTMLElement;
  readonly isActive: boolean;
  begin(text: string): void;
  /** Tells only how far it is. */
  update(text: string): void;
  end(): void;
  /** Stops the comparison, as the button does. */
  stop(): void;
}

const DELAY_MS = 150;

/** `cancel` answers whether there was anything to be cancelled; how that ends, the comparison itself tells. */
export function createLoading(host: HTMLElement, cancel: () => Promise<boolean>): Loading {
  const words = element('p', { id: 'diff-loading-text', role: 'status' });
  const button = element('button', { type: 'button', id: 'diff-loading-cancel' }, '取消');
  const sheet = element('div', { id: 'diff-loading', className: 'ui', ariaHidden: 'true' }, words, button);
  let isActive = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function show(isShown: boolean): void {
    sheet.classList.toggle('on', isShown);
    sheet.ariaHidden = String(!isShown);
  }

  function end(): void {
    isActive = false;
    clearTimeout(timer);
    show(false);
    host.ariaBusy = 'false';
  }

  async function stop(): Promise<void> {
    if (!isActive || button.disabled) return;
    words.textContent = '正在取消…';
    button.disabled = true;
    if (!(await cancel())) end();
  }
  button.addEventListener('click', () => void stop());

  return {
    sheet,
    get isActive() {
      return isActive;
    },
    begin(text) {
      isActive = true;
      words.textContent = text;
      button.disabled = false;
      host.ariaBusy = 'true';
      clearTimeout(timer);
      timer = setTimeout(show, DELAY_MS, true);
    },
    update(text) {
      words.textContent = text;
    },
    end,
    stop: () => void stop(),
  };
}
