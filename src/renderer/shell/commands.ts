/**
 * What a person can ask for by name, from a menu, a key or a button. Each feature adds its own commands; whoever runs one
 * need not know who carries it out.
 */

export interface Commands {
  add(actions: Readonly<Record<string, () => void>>): void;
  run(action: string): void;
}

/** `allows`: what lies over the file may keep a command from running. */
export function createCommands(allows: (action: string) => boolean): Commands {
  const table = new Map<string, () => void>();
  return {
    add(actions) {
      for (const [action, act] of Object.entries(actions)) table.set(action, act);
    },
    run(action) {
      if (allows(action)) table.get(action)?.();
    },
  };
}
