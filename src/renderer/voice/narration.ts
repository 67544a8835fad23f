/** Where reading aloud joins the window. Its code comes when a person first asks for it. */

import { isSameFilePath } from '../../core/project/identity.ts';
import type { OpenFile } from '../shell/open-file.ts';
import { canNarrate } from './can-narrate.ts';
import type { NarrationPage, NarrationUi } from './narration-ui.script.ts';

export interface Narration {
  /** Fills the pages of the settings that are about reading aloud. */
  refreshSettings(): void;
}

export function wireNarration(page: NarrationPage): Narration {
  const { state } = page;
  const button = page.elements['btn-narrate'];
  // Null until the script has loaded. A change of file or page uses it only if it is there, so
  // opening files never starts the load; withUi does.
  let ui: NarrationUi | null = null;
  let loading: Promise<NarrationUi> | undefined;
  let shown: OpenFile | null = null;

  async function load(): Promise<NarrationUi> {
    const script = new URL('./narration-ui.script.js', import.meta.url).href;
    const { createNarrationUi }: typeof import('./narration-ui.script.ts') = await import(script);
    ui = createNarrationUi(page);
    return ui;
  }
  const withUi = (act: (ui: NarrationUi) => void) => {
    // All callers share one load. Calls made while it runs wait on the same promise and then act
    // in the order they came.
    loading ??= load();
    void loading.then(act);
  };

  page.onChange(['file', 'over'], () => {
    const file = state.over ? null : state.file;
    // Must run before shown is replaced, since it tells the voice whether the same path has merely
    // been opened again.
    ui?.follow(file, !!file && isSameFilePath(file.path, shown?.path));
    shown = file;
    button.hidden = !canNarrate(file);
  });
  page.commands.add({
    'read.narrate'() {
      // Taken at the press, not after the load, so a slow first import doesn't make the request
      // count as a later one.
      const asked = Date.now();
      withUi(({ toggle }) => toggle(asked));
    },
  });
  button.addEventListener('click', () => page.commands.run('read.narrate'));
  return { refreshSettings: () => withUi((loaded) => void loaded.refreshNarrationSettings()) };
}
