/**
 * Opens what the window was made for: a file, an extract, a comparison or what was read last; else the welcome page shows.
 */

import type { WindowIntent } from '../../bridge/families/app.ts';
import type { Diff } from '../diff/diff.ts';
import { elementById } from '../dom/element.ts';
import { nextFrame } from '../dom/next-frame.ts';
import type { Search } from '../search/search.ts';
import type { Welcome } from '../welcome/welcome.ts';
import { lastPartOf } from './file-name.ts';
import type { FilePage } from './file-page.ts';
import type { OpenHow } from './opening.ts';
import type { Preferences } from './preferences.ts';
import type { Workspace } from './workspace.ts';

type BootPage = FilePage & {
  readonly preferences: Preferences;
  readonly workspace: Workspace;
  readonly welcome: Welcome;
  readonly search: Search;
  readonly diff: Diff;
};

/** A file may hang the page only after its first screen. */
const SURELY_READABLE_MS = 3000;

export async function boot(page: BootPage): Promise<void> {
  const { koviReader, opening } = page;
  const reportReadable = () => void koviReader.window.reportReadable();
  let reporting: ReturnType<typeof setTimeout> | undefined;
  const reportLater = () => {
    clearTimeout(reporting);
    reporting = setTimeout(reportReadable, SURELY_READABLE_MS);
  };
  addEventListener('beforeunload', reportReadable);
  page.onChange(['file'], reportLater);
  const [intent] = await Promise.all([
    koviReader.window.takeIntent().catch((): WindowIntent | null => null),
    // The first file is drawn in the person's own theme and size, not in others first.
    page.preferences.prefsReady,
  ]);
  const open = (path: string, how: OpenHow) => opening.open(() => koviReader.reopen(path), { path, ...how });

  if (intent?.kind === 'file') {
    await open(intent.path, { failure: `无法打开《${lastPartOf(intent.path)}》` });
  } else if (intent?.kind === 'restore') {
    const { root, filePath, position } = intent;
    page.workspace.setFolder(root);
    if (filePath === null) void page.workspace.follow();
    // A file that is gone is no reason for a message: the welcome page lists what else there is.
    else await open(filePath, { failure: null, place: position });
  } else if (intent?.kind === 'extract') {
    await page.search.showExtract(intent);
  } else if (intent?.kind === 'diff') {
    await page.diff.enter(intent.pathA, intent.pathB);
  }
  // Until here something was on its way.
  elementById('drop-hint').hidden = false;
  page.welcome.updateWelcomeVisibility();
  if (intent?.kind === 'restore' && intent.unshown !== undefined) {
    void page.dialogs.showAlert(`没能显示「${lastPartOf(intent.unshown)}」：打开它时页面两次意外停止`);
  }
  if (intent?.kind === 'offer') await offer(page, intent.path);
  await nextFrame();
  reportLater();
}

async function offer({ dialogs, opening }: BootPage, path: string): Promise<void> {
  const question = `上次打开「${lastPartOf(path)}」后程序没有正常结束。要再打开它吗？`;
  if (await dialogs.showConfirm(question)) await opening.openByPath(path);
}
