/** The elements of editing: a sheet over the page, which takes its look from there, and a line under it. */

import { element } from '../dom/element.ts';
import { withKeys } from '../shell/keys/names.ts';

/** What the line under the text says. */
export interface EditStatus {
  readonly cursor: string;
  readonly selection: string;
  readonly meta: string;
  readonly state: string;
  /** Something is unsaved, or the file has changed meanwhile. */
  readonly isDirty: boolean;
  readonly canSave: boolean;
  readonly isSaving: boolean;
}

export interface EditView {
  readonly input: HTMLTextAreaElement;
  readonly ruler: HTMLTextAreaElement;
  readonly save: HTMLButtonElement;
  readonly exit: HTMLButtonElement;
  readonly cancel: HTMLButtonElement;
  readonly isShown: boolean;
  /** Also ends the waiting for the text. */
  show(isShown: boolean): void;
  setName(name: string): void;
  /** Says so when the text takes its time. */
  awaitText(): void;
  /** Says for some seconds, in the place of the state, why something can't be done. */
  refuse(sentence: string): void;
  /** What is being done. An empty text takes back the owner's own. */
  tellWork(owner: object, text: string): void;
  /** Shows a sentence for some seconds beside the state. */
  notify(sentence: string): void;
  /** Null while nothing is edited. */
  setStatus(status: EditStatus | null): void;
}

const NOTICE_MS = 3000;
/** What takes less is not worth a word. */
export const SILENT_MS = 300;

export function createEditView(stage: HTMLElement, bar: HTMLElement): EditView {
  const field = { spellcheck: false, autocomplete: 'off', autocapitalize: 'off', wrap: 'soft' } as const;
  const input = element('textarea', { id: 'edit-input', ariaLabel: '文件内容', ...field });
  const ruler = element('textarea', { className: 'edit-ruler', tabIndex: -1, ariaHidden: 'true', ...field });
  const loading = element('div', { id: 'edit-loading', role: 'status', hidden: true }, '正在准备编辑…');
  const sheet = element('section', { id: 'edit-view', hidden: true }, input, ruler, loading);

  const part = (id: string) => element('span', { id });
  const button = (id: string, label: string, title: string) =>
    element('button', { type: 'button', id, title }, label);
  const name = part('edit-file-name');
  const [saving, state, cursor, selection, meta] = [
    'edit-saving',
    'edit-dirty-state',
    'edit-cursor',
    'edit-selection',
    'edit-meta',
  ].map(part) as [HTMLElement, HTMLElement, HTMLElement, HTMLElement, HTMLElement];
  saving.role = 'status';
  saving.hidden = true;
  const cancel = button('edit-cancel', '取消', '取消本次保存（原文件不会被改动）');
  const save = button('edit-save', '保存', withKeys('保存到原文件（Ctrl+S）'));
  const exit = button('edit-exit', '退出编辑', withKeys('退出编辑（Esc / Ctrl+E）'));
  cancel.hidden = true;
  save.className = 'primary';
  const words = element(
    'div',
    {},
    element('span', { className: 'edit-badge' }, '编辑中'),
    name,
    state,
    saving,
  );
  const facts = element('div', {}, selection, cursor, meta);
  const line = element('footer', { id: 'edit-bar', className: 'ui' }, words, cancel, save, exit, facts);
  stage.append(sheet);
  bar.after(line);

  let stateNow = '';
  let worker: object | null = null;
  let passing: ReturnType<typeof setTimeout> | undefined;
  let waiting: ReturnType<typeof setTimeout> | undefined;
  let refusing: ReturnType<typeof setTimeout> | undefined;

  function tellWork(owner: object, text: string): void {
    if (text === '' && owner !== worker) return;
    clearTimeout(passing);
    worker = owner;
    saving.textContent = text;
    saving.hidden = text === '';
  }

  function showState(): void {
    clearTimeout(refusing);
    state.textContent = stateNow;
  }

  return {
    input,
    ruler,
    save,
    exit,
    cancel,
    get isShown() {
      return !sheet.hidden;
    },
    show(isShown) {
      clearTimeout(waiting);
      if (worker) tellWork(worker, '');
      sheet.hidden = !isShown;
      loading.hidden = true;
    },
    setName(text) {
      name.textContent = text;
    },
    awaitText() {
      waiting = setTimeout(() => {
        sheet.hidden = loading.hidden = false;
      }, SILENT_MS);
    },
    refuse(sentence) {
      clearTimeout(refusing);
      state.textContent = sentence;
      refusing = setTimeout(showState, NOTICE_MS);
    },
    tellWork,
    notify(sentence) {
      const notice = {};
      tellWork(notice, sentence);
      passing = setTimeout(tellWork, NOTICE_MS, notice, '');
    },
    setStatus(status) {
      cursor.textContent = status?.cursor ?? '';
      selection.textContent = status?.selection ?? '';
      meta.textContent = status?.meta ?? '';
      const before = stateNow;
      stateNow = status?.state ?? '';
      // The caret moves also while somebody reads why something can't be done.
      if (stateNow !== before) showState();
      state.classList.toggle('dirty', status?.isDirty ?? false);
      save.disabled = !status?.canSave;
      cancel.hidden = !status?.isSaving;
    },
  };
}
