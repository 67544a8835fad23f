/**
 * The slip on which an annotation is read, changed and deleted. What is typed counts only once it is saved, and goes only
 * when the person says so: a press beside the slip closes it while nothing has changed.
 */

import type { Annotation } from '../../core/book/annotation.ts';
import { placeBeside } from '../dom/beside.ts';
import { element } from '../dom/element.ts';

export interface Popover {
  isOpen(): boolean;
  /** What is typed there isn't saved. */
  isChanged(): boolean;
  /**
   * Beside the drawn mark; always with the note that is stored. Of several on the same words the first shows first. One that
   * is being written stays where it is.
   */
  open(annotations: readonly Annotation[], mark: Element): void;
  /** Saves what is typed, and closes. */
  accept(): void;
  /** What is typed is dropped. */
  close(): void;
}

export interface PopoverContext {
  save(annotation: Annotation, note: string): void;
  /** False when the person has thought better of it. */
  remove(annotation: Annotation): Promise<boolean>;
}

export function createPopover({ save, remove }: PopoverContext): Popover {
  let edited: Annotation | null = null;
  let onTheseWords: readonly Annotation[] = [];
  /** Gets the keyboard back. */
  let cameFrom: Element | null = null;

  const quote = element('blockquote', { id: 'ann-pop-quote' });
  const note = element('textarea', { id: 'ann-pop-note', rows: 3, placeholder: '写下旁批…' });
  note.setAttribute('aria-label', '旁批');
  const button = (id: string, textContent: string, onclick: () => void) =>
    element('button', { type: 'button', id, textContent, onclick });
  const isChanged = () => edited !== null && note.value !== (edited.note ?? '');

  function accept(): void {
    const annotation = edited;
    close();
    if (annotation) save(annotation, note.value);
  }

  async function erase(): Promise<void> {
    const annotation = edited!;
    if (!isChanged()) close();
    if ((await remove(annotation)) && edited === annotation) close();
  }

  const keep = button('ann-pop-save', '保存', accept);
  keep.className = 'primary';
  const next = element('button', { type: 'button', id: 'ann-pop-next' });
  next.addEventListener('click', () => {
    show(onTheseWords[(onTheseWords.indexOf(edited!) + 1) % onTheseWords.length]!);
    note.focus();
  });
  // What is typed would be dropped without a word.
  note.addEventListener('input', () => {
    next.disabled = isChanged();
  });
  note.addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    if (key === 'Enter' && (ctrlKey || metaKey)) accept();
  });
  const popover = element(
    'div',
    { id: 'ann-pop', className: 'ui', role: 'dialog', ariaLabel: '编辑批注' },
    quote,
    note,
    element(
      'div',
      {},
      button('ann-pop-del', '删除', () => void erase()),
      next,
      button('ann-pop-cancel', '取消', close),
      keep,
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
    if (!isChanged()) {
      onTheseWords = annotations;
      cameFrom = document.activeElement;
      popover.classList.add('on');
      show(annotations[0]!);
      placeBeside(popover, () => mark.getBoundingClientRect());
    }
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
    if (edited && !isChanged() && !popover.contains(target as Node)) close();
  });
  // Before every other layer of the page, unless the person works there and means that one; the keys of an input method
  // choose words.
  document.addEventListener(
    'keydown',
    (event) => {
      if (!edited || event.key !== 'Escape' || event.isComposing) return;
      if (isChanged() && !popover.contains(event.target as Node)) return;
      event.preventDefault();
      event.stopPropagation();
      close();
    },
    { capture: true },
  );
  return { isOpen: () => edited !== null, isChanged, open, accept, close };
}
