/**
 * Names for the page's global object through which a test drives a window: there in test mode and in no other. Driving
 * enters by the way a person's action takes; reading answers copies, or what the page itself shows.
 */

import type { OpenSuccess } from '../../bridge/families/files.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { PageContext } from './context.ts';
import { optKey } from './view-options.ts';
import { openWorkspace } from './welcome/workspace.ts';

/**
 * Taken from the return value, so the type can't drift from the hooks themselves.
 */
export type TestHooks = ReturnType<typeof testHooks>;

/**
 * Puts nothing on the global object itself, but returns the names for the caller to place. Fields
 * of `state` are read inside functions and getters, so a test sees their present values and not
 * those from when the hooks were built.
 */
export function testHooks(page: PageContext) {
  const { state, elements, views, options, opening, seams } = page;
  const { textView, minimap } = views;
  const isShown = (element: HTMLElement) => !element.hidden;

  return {
    __reader: views.reader,
    __textView: textView,
    // Passes a ready answer to the opener without reading a file. `payload` is spread last and
    // wins over the arguments before it.
    __openBook: (
      kind: string,
      payload: object,
      name: string,
      path: string | null = null,
      positionFallback: ReadingPosition | null = null,
    ) => opening.openBook({ kind, name, path, ...payload } as OpenSuccess, positionFallback),
    __openByPath: opening.openByPath,
    __exitTextMode: page.textFiles.exitTextMode,
    __switchPreset: options.switchPreset,
    __setOption: options.changeOption,
    __currentPreset: () => state.currentPreset,
    __currentDomain: () => state.currentDomain,
    __projectStyle: () => state.currentProjectStyle,
    __importData: { seam: seams.import, run: page.fileActions.importReadingData },
    __viewOpts: {
      seam: seams.view,
      // Gathers the open text's record, the view's options and the domain at the moment of the
      // call; does nothing when no text is open.
      rememberCurrent() {
        const { currentTextMeta, currentDomain } = state;
        if (currentTextMeta) options.rememberOptions(currentTextMeta, textView.options, currentDomain);
      },
      cacheHas: options.isCached,
      // Without an open text the empty record itself comes back, not a key.
      cacheKey: () => state.currentTextMeta && optKey(state.currentTextMeta),
      bannerShown: () => isShown(elements['conflict-banner']),
      dismissBanner: () => elements['conflict-dismiss'].click(),
    },
    __lifecycle: {
      closeFile: page.fileActions.closeFile,
      get textMeta() {
        // Two fields in a new object, so that changing the answer leaves the page's record as it
        // is.
        const { currentTextMeta } = state;
        return currentTextMeta && { path: currentTextMeta.path, name: currentTextMeta.name };
      },
      get workspaceRoot() {
        return state.currentProject?.root ?? null;
      },
      get openPath() {
        return opening.currentOpenPath();
      },
      get domain() {
        return state.currentDomain;
      },
      get bodyClasses() {
        // A snapshot: the live `classList` would go on changing under the test.
        return [...document.body.classList];
      },
      get welcomeVisible() {
        return isShown(elements.welcome);
      },
    },
    __minimap: {
      view: minimap,
      state: page.minimapFit.minimapState,
      metrics: () => minimap.metrics,
      describe: () => minimap.describe(),
    },
    __fileTree: {
      // The rows are removed before the folder is asked for. The call returns without waiting for
      // it, so the test has to watch for new rows.
      openProject(root: string) {
        // Whoever waits for the rows of the new folder must not find those of the old one.
        elements['file-tree-list'].replaceChildren();
        void openWorkspace(page, root);
      },
      toggle: () => page.fileTree.setFileTree(!state.treeOpen),
      setOpen: page.fileTree.setFileTree,
      // Reads the rows as they are drawn, from their attributes. `ariaLevel` is a string that
      // counts from 1, so a row at the top, "1", gets depth 0 and one inside it, "2", gets depth
      // 1.
      getRows: () =>
        [...elements['file-tree-list'].querySelectorAll<HTMLElement>('.ft-row')].map(
          ({ dataset, ariaLevel }) => ({
            rel: dataset.rel,
            type: dataset.type,
            depth: Number(ariaLevel) - 1,
          }),
        ),
      // Goes by the marked row in the list: null when none is marked or the marked one isn't
      // drawn.
      getSelected: () =>
        elements['file-tree-list'].querySelector<HTMLElement>('.ft-row.sel')?.dataset.rel ?? null,
      isOpen: () => state.treeOpen,
      isOverlay: () => elements['file-tree'].classList.contains('ft-overlay'),
    },
    __encoding: {
      // A getter, since the encoding can change while the same hooks stay in use.
      get info() {
        return state.currentEncoding;
      },
    },
    __fileChange: {
      refresh: page.fileChanges.refreshCurrent,
      // The class `on` shows this bar, unlike the conflict banner, which goes by `hidden`.
      barShown: () => elements['file-changed-bar'].classList.contains('on'),
      barText: () => elements['file-changed-text'].textContent,
      dismiss: page.fileChanges.hideFileChangedBar,
    },
  };
}
