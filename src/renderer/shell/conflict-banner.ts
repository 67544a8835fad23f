/** The banner for what another window or the disk has changed meanwhile. It never goes by itself: the person decides. */

import type { PageBase } from './base.ts';

export interface ConflictActions {
  readonly onReload?: () => void;
  readonly onKeep?: () => void;
}

export interface ConflictBanner {
  showConflictBanner(message: string, actions?: ConflictActions): void;
  /** Shows the last one again. */
  reopenConflictBanner(): void;
}

export function wireConflictBanner(page: Pick<PageBase, 'elements' | 'change' | 'commands'>): ConflictBanner {
  const { elements } = page;
  const banner = elements['conflict-banner'];
  const choices = [
    [elements['conflict-reload'], 'onReload'],
    [elements['conflict-keep'], 'onKeep'],
  ] as const;
  let last: ConflictActions | null = null;

  const hide = () => {
    banner.hidden = true;
  };
  const reopenConflictBanner = () => {
    banner.hidden = last === null;
  };
  for (const [button, action] of choices) {
    button.addEventListener('click', () => {
      hide();
      const act = last?.[action];
      if (!act) return;
      // The question is answered: asked again, it would undo what was done since.
      last = {};
      act();
    });
  }
  elements['conflict-dismiss'].addEventListener('click', hide);
  elements['btn-conflict'].addEventListener('click', reopenConflictBanner);

  page.commands.add({ 'data.conflict': reopenConflictBanner });

  return {
    reopenConflictBanner,
    showConflictBanner(message, actions = {}) {
      last = actions;
      elements['conflict-msg'].textContent = message;
      elements['btn-conflict'].hidden = false;
      elements['ds-conflict'].disabled = false;
      banner.hidden = false;
      page.change({ hasConflict: true });
    },
  };
}
