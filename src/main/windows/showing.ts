/** Finds the window that shows a file or a comparison, or is about to, however the paths are written. */
import type { AppWindow } from '../../platform/types.ts';
import type { Comparisons } from '../diff/comparisons.ts';
import { fileIdentityKey } from '../file-identity.ts';
import type { FileService } from '../files/service.ts';
import type { Intents } from './intents.ts';
import type { Part } from './records.ts';

export interface ShowingContext {
  /** The one used last first. */
  readonly windows: () => readonly AppWindow[];
  readonly intents: Pick<Intents, 'unclaimed'>;
  readonly windowActiveFile: Pick<Part<string>, 'get'>;
  readonly files: Pick<FileService, 'openingFileOf'>;
  readonly comparisons: Pick<Comparisons, 'pairsOf'>;
}

export function windowShowingFile(ctx: ShowingContext, filePath: string): AppWindow | null {
  const key = fileIdentityKey(filePath);
  if (!key) return null;
  const shows = (window: AppWindow) => {
    const active = ctx.files.openingFileOf(window.page) ?? ctx.windowActiveFile.get(window.page);
    if (active !== undefined) return fileIdentityKey(active) === key;
    const intent = ctx.intents.unclaimed(window.id);
    if (intent?.kind === 'file') return fileIdentityKey(intent.path) === key;
    return intent?.kind === 'restore' && fileIdentityKey(intent.filePath) === key;
  };
  return ctx.windows().find((window) => window.pageAlive && shows(window)) ?? null;
}

/** The order counts: A against B and B against A are two comparisons. */
export function windowShowingDiff(ctx: ShowingContext, pathA: string, pathB: string): AppWindow | null {
  const [keyA, keyB] = [fileIdentityKey(pathA), fileIdentityKey(pathB)];
  if (!keyA || !keyB) return null;
  const compares = (window: AppWindow) => {
    const intent = ctx.intents.unclaimed(window.id);
    const pairs = [...ctx.comparisons.pairsOf(window.page), ...(intent?.kind === 'diff' ? [intent] : [])];
    return pairs.some((pair) => fileIdentityKey(pair.pathA) === keyA && fileIdentityKey(pair.pathB) === keyB);
  };
  return ctx.windows().find((window) => window.pageAlive && compares(window)) ?? null;
}
