/**
 * What a person can ask for by name, from a menu, a key or a button. Each feature adds its own commands; whoever runs one
 * need not know who carries it out.
 */

import { ACTIONS_NOT_YET } from './not-yet.ts';

export interface Commands {
  add(actions: Readonly<Record<string, () => void>>): void;
  run(action: string): void;
  /** Why a command can't be run in this version; undefined for one that can. */
  missing(action: string): string | undefined;
}

/** `allows`: what lies over the file may keep a command from running. */
export function createCommands(
  showStatus: (text: string) => void,
  allows: (action: string) => boolean = () => true,
): Commands {
  const table = new Map<string, () => void>();
  const missing = (action: string) => (table.has(action) ? undefined : ACTIONS_NOT_YET[action]);
  return {
    missing,
    add(actions) {
      for (const [action, act] of Object.entries(actions)) table.set(action, act);
    },
    run(action) {
      const reason = missing(action);
      if (reason !== undefined) showStatus(reason);
      else if (allows(action)) table.get(action)?.();
    },
  };
}
