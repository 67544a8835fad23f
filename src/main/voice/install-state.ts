/** The one install that may run at a time, and how the last ones failed. Every change goes out as a whole picture. */

import type {
  ActiveInstall,
  InstallEvent,
  InstallFailure,
  InstallPhase,
  InstallSnapshot,
} from '../../bridge/families/voices.ts';

export interface InstallTracker {
  /** False while another install runs. */
  begin(id: string, total: number): boolean;
  /** Both in bytes. */
  progress(received: number, total: number): void;
  phase(phase: InstallPhase): void;
  succeed(): void;
  /** Tells of a failure, also of one before the install began: the one that runs goes on. */
  fail(id: string, message: string, code: string | null): void;
  snapshot(): InstallSnapshot;
}

export function createInstallTracker(send: (event: InstallEvent) => void, now: () => number): InstallTracker {
  let active: ActiveInstall | null = null;
  let errors: Readonly<Record<string, InstallFailure>> = {};
  let lastInstalledId: string | null = null;

  const snapshot = (): InstallSnapshot => ({ active, errors, lastInstalledId });
  const tell = (event: InstallEvent['event']) => send({ event, ...snapshot() });
  function forgetError(id: string): void {
    const { [id]: _, ...others } = errors;
    errors = others;
  }
  function change(patch: Partial<ActiveInstall>, event: InstallEvent['event']): void {
    if (!active) return;
    active = { ...active, ...patch };
    tell(event);
  }

  return {
    snapshot,
    begin(id, total) {
      if (active) return false;
      lastInstalledId = null;
      forgetError(id);
      active = { id, phase: 'downloading', ratio: 0, received: 0, total, startedAt: now() };
      tell('begin');
      return true;
    },
    progress(received, total) {
      change({ received, total, ratio: total > 0 ? Math.min(1, received / total) : 0 }, 'progress');
    },
    phase: (phase) => change({ phase }, 'phase'),
    succeed() {
      lastInstalledId = active?.id ?? null;
      active = null;
      tell('installed');
    },
    fail(id, message, code) {
      if (active?.id === id) active = null;
      errors = { ...errors, [id]: { message, code, at: now() } };
      tell('failed');
    },
  };
}
