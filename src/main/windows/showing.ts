/** Finds the window that shows a file or a comparison, or is about to, however the paths are written. */

import { pathIdentityKey } from '../../core/project/identity.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { Comparisons } from '../diff/comparisons.ts';
import { fileIdentityKey } from '../file-identity.ts';
import type { FileService } from '../files/service.ts';
import type { Workspaces } from '../project/workspaces.ts';
import type { Intents } from './intents.ts';
import type { Part } from './records.ts';

export interface ShowingContext {
  /** The one used last first. */
  readonly windows: () => readonly AppWindow[];
  readonly intents: Pick<Intents, 'unclaimed'>;
  readonly windowActiveFile: Pick<Part<string>, 'get'>;
  readonly files: Pick<FileService, 'openingFileOf'>;
  readonly comparisons: Pick<Comparisons, 'pairsOf'>;
  readonly workspaces: Pick<Workspaces, 'identityOf'>;
}

export function windowShowingFile(ctx: ShowingContext, filePath: string): AppWindow | null {
  const isSame = sameFileAs(ctx, filePath);
  const shows = (window: AppWindow) => {
    const active = ctx.files.openingFileOf(window.page) ?? ctx.windowActiveFile.get(window.page);
    if (active !== undefined) return isSame(active);
    const intent = ctx.intents.unclaimed(window.id);
    if (intent?.kind === 'file') return isSame(intent.path);
    return intent?.kind === 'restore' && isSame(intent.filePath);
  };
  return ctx.windows().find((window) => window.pageAlive && shows(window)) ?? null;
}

/** The order counts: A against B and B against A are two comparisons. */
export function windowShowingDiff(ctx: ShowingContext, pathA: string, pathB: string): AppWindow | null {
  const [isA, isB] = [sameFileAs(ctx, pathA), sameFileAs(ctx, pathB)];
  const compares = (window: AppWindow) => {
    const intent = ctx.intents.unclaimed(window.id);
    const pairs = [...ctx.comparisons.pairsOf(window.page), ...(intent?.kind === 'diff' ? [intent] : [])];
    return pairs.some((pair) => isA(pair.pathA) && isB(pair.pathB));
  };
  return ctx.windows().find((window) => window.pageAlive && compares(window)) ?? null;
}

/** Asks no disk about what windows show: one that hangs would hold up everybody. A path that is new to them may be a link. */
function sameFileAs({ workspaces }: ShowingContext, wanted: string): (shown: string | null) => boolean {
  const [written, real] = [pathIdentityKey(wanted), fileIdentityKey(wanted)];
  return (shown) => {
    const key = pathIdentityKey(shown);
    return key !== '' && (key === written || (workspaces.identityOf(shown!) ?? key) === real);
  };
}
