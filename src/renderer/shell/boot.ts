/** The window's first screen: what the main process wants it to show, which a reload of the page finds unchanged. */

import type { WindowIntent } from '../../bridge/families/app.ts';
import { messageOf } from '../../core/project/json.ts';
import type { PageContext } from './context.ts';
import { lastPartOf } from './file-name.ts';
import { ACTIONS_NOT_YET } from './not-yet.ts';
import { refusalOf } from './opening.ts';

export async function boot(page: PageContext): Promise<void> {
  const { koviReader, opening, welcome } = page;
  const [intent] = await Promise.all([
    koviReader.window.takeIntent().catch((): WindowIntent | null => null),
    // The first file is drawn in the person's own theme and size, not in others first.
    page.preferences.prefsReady,
  ]);

  if (intent?.kind === 'file') {
    const isLatest = opening.choose();
    const answer = await openAtStart(page, intent.path);
    if (!isLatest()) return;
    if (answer.error === undefined) await opening.openAnswer(answer, isLatest);
    else void page.dialogs.showAlert(`无法打开：${answer.error}`);
  } else if (intent?.kind === 'restore') {
    const { root, filePath, position } = intent;
    page.fileTree.ftSetRoot(root, lastPartOf(root));
    if (filePath === null) void page.fileTree.syncWorkspaceRoot();
    else {
      const isLatest = opening.choose();
      const answer = await openAtStart(page, filePath);
      // A file that is gone is no reason for a message: the welcome page lists what else there is.
      if (answer.error === undefined && isLatest()) await opening.openAnswer(answer, isLatest, position);
    }
  } else if (intent?.kind === 'diff') {
    void page.dialogs.showAlert(ACTIONS_NOT_YET['file.diff']!);
  }
  welcome.updateWelcomeVisibility();
}

async function openAtStart({ koviReader }: PageContext, path: string) {
  const refusal = refusalOf(path);
  if (refusal) return { error: refusal };
  return koviReader.reopen(path).catch((error) => ({ error: messageOf(error) }));
}
