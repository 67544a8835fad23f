/**
 * The page's own alert, confirm and prompt. Unlike the browser's they show no address and stop nothing: each answers
 * when the person has. One shows at a time, later ones wait their turn. Afterwards the focus and the selected text
 * are what they were. Their look stands in dialogs.css.
 */

import { mayFail } from '../../core/app/faults.ts';
import { placeBeside } from '../dom/beside.ts';
import { element } from '../dom/element.ts';

/** What a person can do first, while the dialog stays open. It has the focus, so whoever was typing answers nothing. */
export interface Offer {
  readonly label: string;
  /** Answers what the button says from then on. */
  act(): Promise<string>;
}

export interface AlertOptions {
  readonly offer?: Offer | undefined;
  /** Takes the message away, or leaves it out where it still waits for its turn: it means nothing any more. */
  readonly outdated?: AbortSignal;
}

export async function showAlert(message: string, { offer, outdated }: AlertOptions = {}): Promise<void> {
  await inTurn(async () => {
    if (!outdated?.aborted) await show({ message, offer, outdated });
  });
}

/** False for the cancel button and for Escape. */
export async function showConfirm(message: string, offer?: Offer): Promise<boolean> {
  return (await inTurn(() => show({ message, canCancel: true, offer }))) !== null;
}

/** For whoever may have to answer a prompt in the person's place. Once it has closed, nothing is changed there. */
export interface OpenPrompt {
  /** The text differs from the initial one. */
  readonly isChanged: boolean;
  accept(): void;
  cancel(): void;
}

export interface PromptOptions {
  /** What is asked about a passage of the page leaves that in sight. */
  readonly passage?: Range | undefined;
  readonly onOpen?: (prompt: OpenPrompt) => void;
}

/** The text as typed, or null for a cancel. */
export function showPrompt(
  message: string,
  initial = '',
  options: PromptOptions = {},
): Promise<string | null> {
  return inTurn(() => show({ message, canCancel: true, initial, ...options }));
}

/** While a dialog is open no key reaches the page behind it, also when a click or a button that went has left it none. */
export function keepKeysFromBehind(): void {
  addEventListener(
    'keydown',
    (press) => {
      const isInDialog = press.target instanceof Element && press.target.closest('dialog') !== null;
      if (!isInDialog && document.querySelector('dialog:modal')) press.stopImmediatePropagation();
    },
    { capture: true },
  );
}

let last: Promise<unknown> = Promise.resolve();

function inTurn<T>(open: () => Promise<T>): Promise<T> {
  const answer = last.then(open);
  last = answer.catch(mayFail);
  return answer;
}

interface Question extends PromptOptions {
  readonly message: string;
  readonly canCancel?: boolean;
  readonly offer?: Offer | undefined;
  readonly outdated?: AbortSignal | undefined;
  /** Makes it a prompt. */
  readonly initial?: string;
}

const ACCEPTED = 'accepted';

/** Answers the text of the prompt ("" without one), or null for a cancel. */
function show({
  message,
  canCancel = false,
  offer,
  outdated,
  initial,
  passage,
  onOpen,
}: Question): Promise<string | null> {
  const text = element('p', { id: 'page-dialog-text' }, message);
  const input = initial === undefined ? null : element('input', { value: initial, autocomplete: 'off' });
  input?.setAttribute('aria-labelledby', text.id);
  const cancel = element('button', { type: 'button', onclick: () => dialog.close() }, '取消');
  const accept = element('button', { value: ACCEPTED, className: 'primary' }, '确定');
  const first = offer ? [buttonFor(offer)] : [];
  const buttons = element('div', {}, ...first, ...(canCancel ? [cancel] : []), accept);
  const form = element('form', { method: 'dialog' }, text, ...(input ? [input] : []), buttons);
  // A click beside its controls leaves the focus in it.
  const dialog: HTMLDialogElement = element('dialog', { className: 'ui page-dialog', tabIndex: -1 }, form);
  dialog.setAttribute('aria-labelledby', text.id);

  keepKeys(dialog);
  const restoreSelection = rememberSelection();
  document.body.append(dialog);
  // The page behind a modal dialog takes no clicks, and gets the focus back when it closes.
  dialog.showModal();
  if (passage) {
    dialog.style.margin = '0';
    placeBeside(dialog, () => passage.getBoundingClientRect());
    // The page has one selection, and that is in the dialog now.
    CSS.highlights.set('passage', new Highlight(passage));
  }
  if (input) {
    input.select();
    onOpen?.({
      get isChanged() {
        return dialog.open && input.value.trim() !== initial!.trim();
      },
      accept: () => dialog.close(ACCEPTED),
      cancel: () => dialog.close(),
    });
  } else (first[0] ?? accept).focus();
  outdated?.addEventListener('abort', () => dialog.close());

  return new Promise((resolve) => {
    dialog.onclose = () => {
      dialog.remove();
      CSS.highlights.delete('passage');
      restoreSelection();
      resolve(dialog.returnValue === ACCEPTED ? (input?.value ?? '') : null);
    };
  });
}

function buttonFor({ label, act }: Offer): HTMLElement {
  const button = element('button', { type: 'button', className: 'offer', ariaLive: 'polite' }, label);
  button.onclick = async () => {
    button.textContent = await act();
  };
  return button;
}

/**
 * No key reaches the page's shortcuts, and Tab stays inside. Enter and Escape count only when pressed anew in the
 * dialog: not the press that opened it, not its repetitions, and not the ones that end a text composition.
 */
function keepKeys(dialog: HTMLDialogElement): void {
  let pressedHere = false;
  dialog.addEventListener('keydown', (event) => {
    event.stopPropagation();
    pressedHere = !event.repeat && !event.isComposing;
    if (!pressedHere && (event.key === 'Enter' || event.key === 'Escape')) event.preventDefault();
    if (event.key === 'Tab') {
      event.preventDefault();
      moveFocus(dialog, event.shiftKey ? -1 : 1);
    }
  });
  dialog.addEventListener('keypress', (event) => {
    if (!pressedHere && event.key === 'Enter') event.preventDefault();
  });
}

function moveFocus(dialog: HTMLDialogElement, step: number): void {
  const controls = [...dialog.querySelectorAll<HTMLElement>('input, button')];
  const now = controls.indexOf(document.activeElement as HTMLElement);
  controls.at((now + step) % controls.length)?.focus();
}

/** The selection of the page, in its direction. A text field keeps its own when it gets the focus back. */
function rememberSelection(): () => void {
  const selection = document.getSelection();
  if (!selection?.anchorNode || !selection.focusNode) return () => {};
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const inField = document.activeElement?.matches('input, textarea') ?? false;
  return () => {
    if (inField || !anchorNode.isConnected || !focusNode.isConnected) return;
    selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  };
}
