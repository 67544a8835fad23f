/** What each menu item stands for. A key that does the same takes the same way. */

import type { LensIntent } from '../../../core/view/segments.ts';
import type { PageContext } from '../context.ts';
import { ACTIONS_NOT_YET } from '../not-yet.ts';

export type DispatchAction = (action: string, intent?: LensIntent | null) => void;

export function createActions(page: PageContext): DispatchAction {
  const { state, elements, koviReader } = page;
  const { textView } = page.views;
  const press = (id: keyof typeof elements) => () => elements[id].click();
  const openSettings = (target: string) => () => page.settings.openSettings(target);

  const actions: Readonly<Record<string, () => void>> = {
    'file.open': press('btn-open'),
    'file.open-folder': press('btn-open-folder'),
    'file.refresh': () => void page.fileChanges.refreshCurrent(),
    'file.close-file': press('btn-close-file'),
    'file.close-folder': press('btn-close-folder'),
    'file.new-window': press('btn-new-window'),
    'read.toggle-tree'() {
      if (state.currentProject) page.fileTree.setFileTree(!state.treeOpen);
    },
    'read.toggle-fog': () => page.options.changeOption('fog', textView.options.fog === 'on' ? 'off' : 'on'),
    'view.fullscreen': () => void koviReader.toggleFullscreen(),
    'view.settings': openSettings('general-appearance'),
    'data.import': press('btn-import-data'),
    'data.conflict': page.conflictBanner.reopenConflictBanner,
    'help.check-update'() {
      page.settings.openSettings('about-app');
      void page.about.checkForUpdatesFromUi();
    },
    'help.about': openSettings('about-app'),
  };

  return (action, intent = null) => {
    const reason = ACTIONS_NOT_YET[action];
    if (reason !== undefined) page.textFiles.showStatus(reason);
    else if (intent) void page.viewModes.applyLensIntent(intent);
    else actions[action]?.();
  };
}
