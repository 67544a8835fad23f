/** The guard before the window leaves what it shows: nothing that isn't saved is dropped without a question. */

import { element } from '../dom/element.ts';
import type { PageBase } from './base.ts';

/** One kind of work that can be lost. */
export interface UnsavedWork {
  /** What would be lost, as a person reads it; empty while there is nothing. */
  reasons(): readonly string[];
  /** False when it could not be saved: the window stays, and the person has been told why. What has come since counts anew. */
  save(): Promise<boolean>;
  discard(): void;
  /** The saves that are under way, null while there is none. False when one has failed; the person has been told why. */
  saving?(): Promise<boolean> | null;
  /** What is still being written after `save` is done without the window, which no longer waits for it. */
  readonly writesOn?: true;
}

export interface Leaving {
  hasUnsavedWork(): boolean;
  /** Whether the window may go on. Asks only when something would be lost. */
  confirmLeave(actionLabel?: string): Promise<boolean>;
  guard(work: UnsavedWork): void;
}

/** Who has just pressed Ctrl+S is asked about what is being saved only where that takes longer. */
const LONGEST_SAVE_MS = 3000;

export type LeaveAnswer = 'save' | 'discard' | 'cancel';

/** `ask` shows the question and answers with the button pressed. */
export function createLeaving(
  ask: (title: string, reasons: readonly string[]) => Promise<LeaveAnswer>,
): Leaving {
  const guarded: UnsavedWork[] = [];
  const unsaved = () => guarded.filter((work) => work.reasons().length > 0);
  let isAsking = false;

  /** Waits until no save is under way, or one takes long. False when one has failed. */
  async function areSaved(): Promise<boolean> {
    let isLate = false;
    const late = new Promise<boolean>((done) => {
      setTimeout(() => done((isLate = true)), LONGEST_SAVE_MS);
    });
    for (;;) {
      const saves = guarded.flatMap((work) => work.saving?.() ?? []);
      if (saves.length === 0 || isLate) return true;
      const saved = Promise.all(saves).then((each) => each.every(Boolean));
      if (!(await Promise.race([saved, late]))) return false;
    }
  }

  return {
    hasUnsavedWork: () => unsaved().length > 0,
    guard: (work) => void guarded.push(work),
    async confirmLeave(actionLabel = '切换文件') {
      if (!(await areSaved())) return false;
      let works = unsaved();
      while (works.length > 0) {
        // The question on the screen is the one to answer.
        if (isAsking) return false;
        isAsking = true;
        const reasons = works.flatMap((work) => work.reasons());
        const answer = await ask(`${actionLabel}：有未保存的更改`, reasons).finally(() => {
          isAsking = false;
        });
        if (answer === 'cancel') return false;
        for (const work of works) {
          if (answer === 'discard') work.discard();
          else if (!(await work.save())) return false;
        }
        if (answer === 'discard') return true;
        // A person may have gone on typing while a large file was saved.
        works = unsaved().filter(({ writesOn }) => !writesOn);
      }
      return true;
    },
  };
}

export function wireLeaving({ elements }: Pick<PageBase, 'elements'>): Leaving {
  const dialog = elements['unsaved-dialog'];
  const buttons: readonly (readonly [HTMLButtonElement, LeaveAnswer])[] = [
    [elements['unsaved-save'], 'save'],
    [elements['unsaved-discard'], 'discard'],
    [elements['unsaved-cancel'], 'cancel'],
  ];
  let answered = (_answer: LeaveAnswer): void => {};
  for (const [button, answer] of buttons) {
    button.addEventListener('click', () => {
      dialog.close();
      answered(answer);
    });
  }
  // Escape closes the dialog without a button: nothing is saved or dropped then.
  dialog.addEventListener('cancel', () => answered('cancel'));
  dialog.addEventListener('close', () => {
    // This comes a moment later, when the next question may be there.
    if (!dialog.open) answered('cancel');
  });
  // The keys of the page mean nothing while it asks.
  dialog.addEventListener('keydown', (event) => event.stopPropagation());

  return createLeaving((title, reasons) => {
    elements['unsaved-title'].textContent = title;
    elements['unsaved-reasons'].replaceChildren(...reasons.map((reason) => element('li', {}, reason)));
    dialog.showModal();
    return new Promise((resolve) => {
      answered = resolve;
    });
  });
}
