/** What a person reads is nobody else's business: the folder that tells is closed to the other users of the machine. */
import { chmodSync, mkdirSync, readdirSync } from 'node:fs';
import { LOCK_DIR } from '../stored/folder-lock.ts';

/** All that the application puts into it. */
const OWN_NAMES: ReadonlySet<string> = new Set([
  LOCK_DIR,
  '.kovi-reader',
  'browser',
  'conflicts',
  'instance.sock',
  'instance.sock.guard',
  'prefs.json',
  'session.json',
  'start.json',
  'state',
  'voices',
]);

/** `isNamed`: a person chose the folder. One that holds other things stays open to whom it was. */
export function keepPrivate(folder: string, isNamed: boolean): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (isNamed && readdirSync(folder).some((name) => !OWN_NAMES.has(name))) return;
    chmodSync(folder, 0o700);
  } catch {
    // Whoever needs the folder next says what is wrong with it.
  }
}
