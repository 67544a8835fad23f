/**
 * The banner for what another window or the disk has changed meanwhile. It stays until the person has decided or who asked
 * takes the question back, and goes with the file that it is about.
 */

import type { PageBase } from './base.ts';

/** Only for these there are buttons, beside the one that puts the question off. */
export interface ConflictActions {
  readonly onReload?: () => void;
  readonly onKeep?: () => void;
}

export interface ConflictBanner {
  /** Answers what takes it back, should nothing else have been asked since. */
  showConflictBanner(message: string, actions?: ConflictActions): () => void;
  /** Shows the last one again. */
  reopenConflictBanner(): void;
}

export function wireConflictBanner(
  page: Pick<PageBase, 'elements' | 'change' | 'onChange' | 'commands'>,
): ConflictBanner {
  const { elements } = page;
  const banner = elements['conflict-banner'];
  const choices = [
    [elements['conflict-reload'], 'onReload'],
    [elements['conflict-keep'], 'onKeep'],
  ] as const;
  /** Null when there is nothing to decide. */
  let last: ConflictActions | null = null;

  const hide = () => {
    banner.hidden = true;
  };
  const reopenConflictBanner = () => {
    banner.hidden = last === null;
  };
  for (const [button, action] of choices) {
    button.addEventListener('click', () => {
      const act = last?.[action];
      // The question is answered: asked again, it would undo what was done since.
      takeBack();
      act?.();
    });
  }
  elements['conflict-dismiss'].addEventListener('click', hide);
  elements['btn-conflict'].addEventListener('click', reopenConflictBanner);

  page.commands.add({ 'data.conflict': reopenConflictBanner });

  function offer(isThere: boolean): void {
    banner.hidden = !isThere;
    elements['btn-conflict'].hidden = !isThere;
    elements['ds-conflict'].disabled = !isThere;
    page.change({ hasConflict: isThere });
  }

  function takeBack(): void {
    last = null;
    offer(false);
  }

  page.onChange(['file'], takeBack);

  let asked = 0;
  return {
    reopenConflictBanner,
    showConflictBanner(message, actions = {}) {
      const question = ++asked;
      last = actions;
      for (const [button, action] of choices) button.hidden = !actions[action];
      elements['conflict-msg'].textContent = message;
      offer(true);
      return () => {
        if (question === asked) takeBack();
      };
    },
  };
}
