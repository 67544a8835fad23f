/**
 * What a window shows that has nothing to read: the two ways to open something, and the workspaces read last, each of
 * which comes back with one press.
 */

import type { RecentWorkspace } from '../../bridge/families/app.ts';
import { mayFail } from '../../core/app/faults.ts';
import { element } from '../dom/element.ts';
import { lastPartOf, shortenableName } from '../shell/file-name.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { Workspace } from '../shell/workspace.ts';
import { wireDrops } from './dropped-files.ts';

export interface Welcome {
  showWelcome(): Promise<void>;
  updateWelcomeVisibility(): void;
}

const MOST_SHOWN = 8;

export function wireWelcome(page: FilePage & { readonly workspace: Workspace }): Welcome {
  const { state, koviReader, elements } = page;
  const list = elements['welcome-projects'];

  async function showWelcome(): Promise<void> {
    elements.welcome.hidden = false;
    const recent = await koviReader.window.getRecent().catch(mayFail);
    if (recent)
      list.replaceChildren(...(recent.length > 0 ? recent.slice(0, MOST_SHOWN).map(draw) : [nothing()]));
  }

  async function openRecent({ root, filePath }: RecentWorkspace): Promise<void> {
    if (!(await page.workspace.openFolder(root)) || filePath === null) return;
    if ((await page.opening.openByPath(filePath)) === null) updateWelcomeVisibility();
  }

  /** A line like one in a table of contents: the folder, and the file that comes with it. */
  function draw(recent: RecentWorkspace): HTMLElement {
    const name = shortenableName(lastPartOf(recent.root));
    const button = element('button', { type: 'button', title: recent.root }, name);
    if (recent.filePath !== null) {
      const file = shortenableName(lastPartOf(recent.filePath));
      file.classList.add('recent-file');
      button.append(file);
    }
    button.addEventListener('click', () => void openRecent(recent));
    return element('li', {}, button);
  }

  function updateWelcomeVisibility(): void {
    if (state.file || state.over) elements.welcome.hidden = true;
    else void showWelcome();
  }

  page.onChange(['file', 'over'], updateWelcomeVisibility);
  // The folder just opened is a recent one, too.
  page.onChange(['project'], () => {
    if (!elements.welcome.hidden) void showWelcome();
  });

  elements['welcome-open-file'].addEventListener('click', () => elements['btn-open'].click());
  elements['welcome-open-folder'].addEventListener('click', () => elements['btn-open-folder'].click());
  wireDrops(page);

  return { showWelcome, updateWelcomeVisibility };
}

function nothing(): HTMLElement {
  return element('li', { className: 'empty' }, '暂无最近工作区');
}
