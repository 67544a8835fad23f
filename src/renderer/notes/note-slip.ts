/** The slip on which an annotation is read, changed and deleted. What is typed counts only once it is saved. */

import type { Annotation } from '../../core/book/annotation.ts';
import { placeBeside } from '../dom/beside.ts';
import { element } from '../dom/element.ts';

export interface Popover {
  isOpen(): boolean;
  /** Beside the drawn mark; always with the note that is stored. Of several on the same words the first shows first. */
  open(annotations: readonly Annotation[], mark: Element): void;
  close(): void;
}

export interface PopoverContext {
  save(annotation: Annotation, note: string): void;
  remove(annotation: Annotation): void;
}

export function createPopover({ save, remove }: PopoverContext): Popover {
  let edited: Annotation | null = null;
  let onTheseWords: readonly Annotation[] = [];
  /** Gets the keyboard back. */
  let cameFrom: Element | null = null;

  const quote = element('blockquote', { id: 'ann-pop-quote' });
  const note = element('textarea', { id: 'ann-pop-note', rows: 3, placeholder: '写下旁批…' });
  note.setAttribute('aria-label', '旁批');
  /** Each closes the slip first. */
  const button = (id: string, label: string, act: (annotation: Annotation) => void) => {
    const made = element('button', { type: 'button', id, textContent: label });
    made.addEventListener('click', () => {
      const annotation = edited;
      close();
      if (annotation) act(annotation);
    });
    return made;
  };
  const accept = button('ann-pop-save', '保存', (annotation) => save(annotation, note.value));
  accept.className = 'primary';
  const next = element('button', { type: 'button', id: 'ann-pop-next' });
  next.addEventListener('click', () => {
    show(onTheseWords[(onTheseWords.indexOf(edited!) + 1) % onTheseWords.length]!);
    note.focus();
  });
  // What is typed would be dropped without a word.
  note.addEventListener('input', () => {
    next.disabled = note.value !== (edited?.note ?? '');
  });
  note.addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    if (key === 'Enter' && (ctrlKey || metaKey)) accept.click();
  });
  const popover = element(
    'div',
    { id: 'ann-pop', className: 'ui', role: 'dialog', ariaLabel: '编辑批注' },
    quote,
    note,
    element(
      'div',
      {},
      button('ann-pop-del', '删除', remove),
      next,
      button('ann-pop-cancel', '取消', () => {}),
      accept,
    ),
  );
  popover.dataset.wheelOwner = '';
  document.body.append(popover);

  function show(annotation: Annotation): void {
    edited = annotation;
    quote.textContent = annotation.text || '（这条批注没有原文快照）';
    note.value = annotation.note ?? '';
    next.disabled = false;
    next.hidden = onTheseWords.length < 2;
    next.textContent = `下一条（${onTheseWords.indexOf(annotation) + 1}/${onTheseWords.length}）`;
  }

  function open(annotations: readonly Annotation[], mark: Element): void {
    onTheseWords = annotations;
    cameFrom = document.activeElement;
    popover.classList.add('on');
    show(annotations[0]!);
    placeBeside(popover, () => mark.getBoundingClientRect());
    note.focus();
  }

  function close(): void {
    edited = null;
    const hadFocus = popover.contains(document.activeElement);
    popover.classList.remove('on');
    if (hadFocus && cameFrom instanceof HTMLElement) cameFrom.focus({ preventScroll: true });
  }

  // The slip closes at the press: a click would first move the focus.
  document.addEventListener('mousedown', ({ target }) => {
    if (edited && !popover.contains(target as Node)) close();
  });
  // Before every other layer of the page; the keys of an input method choose words.
  document.addEventListener(
    'keydown',
    (event) => {
      if (!edited || event.key !== 'Escape' || event.isComposing) return;
      event.preventDefault();
      event.stopPropagation();
      close();
    },
    { capture: true },
  );
  return { isOpen: () => edited !== null, open, close };
}
