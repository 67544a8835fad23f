/** The small bar above selected text of a book that marks it. It shows only where a press on it works. */

import { ANNOTATION_TYPES, type AnnotationType } from '../../core/book/annotation.ts';
import { element } from '../dom/element.ts';
import { joinTabStops } from '../dom/tab-stop.ts';
import type { BookSelection } from './annotated-view.ts';

export interface SelectionBar {
  hide(): void;
  /** For text that was selected by keys: shows the bar, where it can do something. */
  offer(): void;
  /** The keyboard goes to its buttons. */
  enter(): void;
}

export interface SelectionBarContext {
  /** Around the text, and what lies over it. */
  readonly host: HTMLElement;
  /** Null where nothing can be marked. */
  selection(): BookSelection | null;
  mark(type: AnnotationType): void;
  /** The keyboard goes back to the text. */
  leave(): void;
}

const LABELS: Readonly<Record<AnnotationType, string>> = {
  highlight: '高亮',
  underline: '划线',
  note: '旁批',
};

const WIDTH_PX = 180;
const HEIGHT_PX = 44;
const EDGE_PX = 8;

export function createSelectionBar({ host, selection, mark, leave }: SelectionBarContext): SelectionBar {
  const buttons = ANNOTATION_TYPES.map((type) => {
    const button = element('button', { type: 'button', textContent: LABELS[type] });
    button.dataset.act = type;
    button.addEventListener('click', () => {
      hide();
      mark(type);
    });
    return button;
  });
  const bar = element(
    'div',
    { id: 'sel-bar', className: 'ui', role: 'toolbar', ariaLabel: '标记所选文字' },
    ...buttons,
  );
  host.append(bar);
  joinTabStops(bar);

  function hide(): void {
    const hadFocus = bar.contains(document.activeElement);
    bar.classList.remove('on');
    if (hadFocus) leave();
  }

  function sync(): void {
    const selected = selection();
    if (!selected) {
      hide();
      return;
    }
    const { left, top, width } = selected.rect;
    const middle = left + width / 2 - WIDTH_PX / 2;
    bar.style.left = `${Math.max(EDGE_PX, Math.min(innerWidth - WIDTH_PX - 10, middle))}px`;
    bar.style.top = `${Math.max(EDGE_PX, top - HEIGHT_PX)}px`;
    bar.classList.add('on');
  }

  // The selection is what it will be only after the release.
  document.addEventListener('mouseup', () => setTimeout(sync));
  // The text may move away from under the bar.
  for (const type of ['wheel', 'keydown']) {
    document.addEventListener(
      type,
      ({ target }) => {
        if (!bar.contains(target as Node)) hide();
      },
      { passive: true },
    );
  }
  addEventListener('resize', hide);
  // A press on a button leaves the text selected.
  bar.addEventListener('mousedown', (event) => event.preventDefault());
  return {
    hide,
    offer: sync,
    enter() {
      sync();
      buttons[0]!.focus();
    },
  };
}
