/**
 * What a launch of the application opens: the files it names, counted from the folder it was started in, else where
 * reading stopped last time.
 */
import { statSync } from 'node:fs';
import path from 'node:path';
import type { WindowIntent } from '../../bridge/records/app.ts';
import { type InitialIntent, initialIntentFromArgv } from '../../core/app/open-args.ts';
import type { Launch } from '../../platform/system/instance-lock.ts';
import type { AppContext } from '../context.ts';
import type { SessionStore } from '../session/session-store.ts';
import { bringWindowToFront } from './front.ts';
import { type CreateWindow, INTENT_EMPTY } from './windows.ts';

export type LaunchContext = Pick<AppContext, 'desktop' | 'sessionStore'>;

/** With absolute paths. Of several files only the first opens: a person may have selected hundreds. */
export function intentOfLaunch({ argv, cwd }: Launch): InitialIntent {
  const absolute = (file: string) => path.resolve(cwd, file);
  const intent = initialIntentFromArgv(argv, {
    allowAny: true,
    isFile: (file) => isRealFile(absolute(file)),
  });
  if (intent.kind === 'file') return { kind: 'file', path: absolute(intent.path) };
  if (intent.kind === 'diff') {
    return { kind: 'diff', pathA: absolute(intent.pathA), pathB: absolute(intent.pathB) };
  }
  return intent;
}

function isRealFile(file: string): boolean {
  try {
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

/** Opens what the launch names. One that names nothing brings the application forward, or goes on with the last session. */
export async function openLaunch(
  { desktop, sessionStore }: LaunchContext,
  createWindow: CreateWindow,
  launch: Launch,
): Promise<void> {
  const named = intentOfLaunch(launch);
  const [first] = desktop.windows();
  if (!first) {
    createWindow(named.kind === 'restore' ? await lastSession(sessionStore) : named);
    return;
  }
  const window = named.kind === 'restore' ? first : createWindow(named, first);
  void bringWindowToFront(window, desktop.windows);
}

async function lastSession(sessionStore: SessionStore): Promise<WindowIntent> {
  const last = await sessionStore.getMostRecent();
  if (!last) return INTENT_EMPTY;
  return { kind: 'restore', root: last.root, filePath: last.filePath, position: last.position };
}
