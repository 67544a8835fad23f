/**
 * Names for the page's global object through which a test drives a window: there in test mode and in no other. Driving
 * enters by the way a person's action takes; reading answers copies, or what the page itself shows.
 */

import type { OpenSuccess } from '../../bridge/families/files.ts';
import { errorAt, notesAt } from '../../core/json/state.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { DOMAIN } from '../../core/text/domains.ts';
import type { PanelTabId } from '../../core/view/side-tabs.ts';
import type { Diff } from '../diff/diff.ts';
import { diffHooks } from '../diff/test-hooks.ts';
import { elementById } from '../dom/element.ts';
import type { Encodings } from '../encoding/encoding-badge.ts';
import type { FileTree } from '../file-tree/file-tree.ts';
import { treeItems } from '../file-tree/tree.ts';
import { notesHooks } from '../notes/test-hooks.ts';
import type { SidePanel } from '../panels/side-panel.ts';
import { PANEL_W_KEY, type PanelWidthControl } from '../panels/widths.ts';
import type { Search } from '../search/search.ts';
import { searchHooks } from '../search/test-hooks.ts';
import type { Tables } from '../table/tables.ts';
import { tableHooks } from '../table/test-hooks.ts';
import { editHooks } from './editing-hooks.ts';
import type { FileActions } from './file-actions.ts';
import type { FileChanges } from './file-changes.ts';
import type { FilePage } from './file-page.ts';
import type { ChangeModes } from './follow-changes.ts';
import { optKey } from './options/stored-options.ts';
import type { Editing } from './start-editing.ts';
import type { TextMode } from './text-mode/text-mode.ts';
import type { Workspace } from './workspace.ts';

/**
 * Follows from what `testHooks` returns, so a hook that is added or changed there needs no second
 * declaration here.
 */
export type TestHooks = ReturnType<typeof testHooks>;

/**
 * The parts of the page that the hooks reach beyond `FilePage`. `tables` is a function that may
 * answer null, so its answer has to be asked for when it is needed.
 */
type HooksPage = FilePage & {
  readonly text: TextMode;
  readonly search: Search;
  readonly encodings: Encodings;
  readonly tables: () => Tables | null;
  readonly editing: Editing;
  readonly changeModes: ChangeModes;
  readonly diff: Diff;
  readonly fileTree: FileTree;
  readonly workspace: Workspace;
  readonly fileChanges: FileChanges;
  readonly fileActions: FileActions;
  readonly sidePanel: SidePanel;
  readonly panelWidths: PanelWidthControl;
};

/** Their parts of the page put them there, each with its first file. */
const LATER = {
  __reader: null,
  __pdfView: null,
  __imageView: null,
  // Answers in the shape of a real reply, with no files and no position, so that a test can call
  // it before any picture has opened.
  __imageNeighbors: () => ({ files: [], index: -1 }),
  __narration: null,
};

/**
 * Has to run before the later parts put their own names there: running it afterwards would set
 * those back to null. `Object.assign` reads each top-level name once, so whatever must stay
 * current sits in a function or in a getter of a nested object.
 */
export function installTestHooks(page: HooksPage): void {
  Object.assign(window, LATER, testHooks(page));
}

/**
 * Builds the hooks around the live page. Values that change, such as the state's fields, are read
 * inside functions and getters at the time of the call; methods that are passed on by reference
 * run as the page's own.
 */
function testHooks(page: HooksPage) {
  const { state, elements, text, options, opening, seams, sidePanel, panelWidths, diff } = page;
  const { textView, minimap, modes, textFog } = text;
  const { exportFog, importFog, resetFog, revealAt, onFogRadiusChange } = textFog;
  // Outside, modes and fog are known as parts of the text view.
  const itsParts = {
    json: modes.json,
    markdown: modes.markdown,
    // The arrow keeps `modes` as the receiver. As a bare reference the method would be called on
    // `textView`, with the wrong `this`. The same holds for the other wrappers here.
    setViewMode: (mode: string) => modes.setViewMode(mode),
    detectJson: (sample?: Parameters<typeof modes.detectJson>[0]) => modes.detectJson(sample),
    runJsonLint: (how?: Parameters<typeof modes.runJsonLint>[0]) => modes.runJsonLint(how),
    jsonErrorAt: (line: number) => errorAt(modes.json, line),
    jsonNotesAt: (line: number) => notesAt(modes.json, line),
    jsonViewLineOf: (line: number) => modes.jsonViewLineOf(line),
    toggleJsonFold: (row: number) => modes.toggleJsonFold(row),
    expandAllJsonFolds: () => modes.expandAllJsonFolds(),
    collapseJsonToTopLevel: () => modes.collapseJsonToTopLevel(),
    ...{ exportFog, importFog, resetFog, revealAt, onFogRadiusChange },
    // A getter, so that each read asks the fog for its present count instead of the one at
    // installation.
    get fogUnlockedChars() {
      return textFog.fogUnlockedChars;
    },
  };
  // Copies the descriptors and not the values: `Object.assign` would call the `fogUnlockedChars`
  // getter once and leave a fixed number behind. The names land on the page's own `textView`
  // object, not on a copy of it.
  Object.defineProperties(textView, Object.getOwnPropertyDescriptors(itsParts));
  // Goes by the element's own `hidden` alone; a hidden parent or a style rule doesn't count.
  const isShown = (element: HTMLElement) => !element.hidden;
  /** The record of the open text, as an opener answers it. */
  const metaOf = (file: typeof state.file) => (file?.kind === 'text' ? file.meta : null);
  /** What an opener answers of any file. */
  const recordOf = (file: typeof state.file) =>
    metaOf(file) ?? (file && { title: file.title, pages: file.facts?.().pages });

  return {
    __textView: textView as typeof textView & typeof itsParts,
    // Hands the opener a ready answer instead of having a file read by its path, so a test can
    // open contents that are on no disk.
    __openBook: (
      kind: string,
      payload: object,
      name: string,
      path: string | null = null,
      positionFallback: ReadingPosition | null = null,
    ) => {
      // `payload` is spread last, so a `kind`, `name` or `path` in it wins over the argument of
      // that name.
      const opened = opening.openAnswer({ kind, name, path, ...payload } as OpenSuccess, {
        place: positionFallback,
      });
      // The opener may answer at once or with a promise, and the hook keeps that difference.
      // Either way the file is reduced to its record: the `meta` of a text, title and pages of
      // another kind, null when there is no file.
      return opened instanceof Promise ? opened.then(recordOf) : recordOf(opened);
    },
    // Waits until the opener is done and answers the same kind of record as `__openBook`, not the
    // open file itself.
    __openByPath: async (path: string) => recordOf(await opening.openByPath(path)),
    __exitTextMode: opening.close,
    __switchPreset: options.switchPreset,
    __setOption: options.changeOption,
    __currentPreset: () => state.preset,
    // With nothing open this is the domain of plain text, so a test never gets undefined.
    __currentDomain: () => state.file?.domain ?? DOMAIN.TEXT,
    __projectStyle: () => state.projectStyle,
    __editMode: editHooks(page.editing, text.textView),
    __importData: { seam: seams.import, run: page.fileActions.importReadingData },
    __viewOpts: {
      seam: seams.view,
      rememberCurrent: options.follow,
      cacheHas: options.isCached,
      // Answers false when no file is open or the open one has no path, as with contents handed to
      // `__openBook` without one; otherwise the key made from the path alone.
      cacheKey: () => state.file?.path != null && optKey({ path: state.file.path }),
      bannerShown: () => isShown(elements['conflict-banner']),
      // Clicks the real button, so that its listeners run as they do for a person.
      dismissBanner: () => elements['conflict-dismiss'].click(),
    },
    __lifecycle: {
      closeFile: page.fileActions.closeFile,
      // Answers a new object with two fields, so a test can't change the page's record through it.
      // Null unless a text is open.
      get textMeta() {
        const meta = metaOf(state.file);
        return meta && { path: meta.path, name: meta.name };
      },
      get workspaceRoot() {
        return state.project?.root ?? null;
      },
      // Null both when nothing is open and when the open file has no path.
      get openPath() {
        return state.file?.path ?? null;
      },
      get domain() {
        return state.file?.domain ?? DOMAIN.TEXT;
      },
      get bodyClasses() {
        // `classList` is live; the array holds the classes of this moment and can be compared
        // later.
        return [...document.body.classList];
      },
      get diffPair() {
        // A shallow copy of the pair that is being compared; without a comparison, the empty
        // `diff.screen` itself comes back.
        return diff.screen && { ...diff.screen.pair };
      },
      get welcomeVisible() {
        return isShown(elements.welcome);
      },
    },
    __minimap: {
      view: minimap,
      state: text.minimapFit.minimapState,
      metrics: () => minimap.metrics,
      describe: () => minimap.describe(),
    },
    __fileTree: {
      // Returns before the folder is open, since the promise isn't waited for: a test has to wait
      // for the rows. The panel is set to the state it already has, so opening a project this way
      // doesn't ask it to open or close.
      openProject(root: string) {
        // Whoever waits for the rows of the new folder must not find those of the old one.
        page.fileTree.tree.loaded.clear();
        // Otherwise `getSelected` could still name an entry of the folder before.
        page.fileTree.tree.selected = null;
        page.fileTree.setFileTree(state.treeOpen);
        void page.workspace.openFolder(root);
      },
      toggle: () => page.fileTree.setFileTree(!state.treeOpen),
      setOpen: (open: boolean) => page.fileTree.setFileTree(open),
      // Reads the tree's own items and not the drawn elements. Items of another kind than `entry`
      // become empty arrays, which `flatMap` drops.
      getRows: () =>
        treeItems(page.fileTree.tree).flatMap((item) =>
          item.kind === 'entry' ? [{ rel: item.entry.rel, type: item.entry.type, depth: item.depth }] : [],
        ),
      getSelected: () => page.fileTree.tree.selected,
      isOpen: () => state.treeOpen,
      isOverlay: () => elements['file-tree'].classList.contains('ft-overlay'),
    },
    ...notesHooks(page),
    ...searchHooks(page),
    __table: tableHooks(page),
    ...diffHooks(page),
    __runJsonLint: text.jsonCheck.runJsonLint,
    __panelResize: {
      KEY: PANEL_W_KEY,
      preferred: panelWidths.preferred,
      effective: panelWidths.effectivePanelWidths,
      // Any word other than `side` means the tree's panel, a misspelt one too.
      varOf: (which: string) => panelWidths.widthOf(which === 'side' ? 'side' : 'tree'),
      // Asks neither for the focus nor for the choice to be remembered, so that a test which needs
      // the panel changes as little else as possible.
      openSide: (tab: PanelTabId = 'style') =>
        sidePanel.setSidePanel(true, { tab, focus: false, remember: false }),
      closeSide: () => sidePanel.setSidePanel(false, { focus: false, remember: false }),
      apply: panelWidths.applyPanelWidths,
      // The text is answered even while the tip isn't visible, so check `visible` before relying
      // on it.
      tip() {
        const tip = elementById('panel-w-tip');
        return { visible: tip.classList.contains('on'), text: tip.textContent };
      },
      remember: panelWidths.remember,
    },
    __fileChange: {
      refresh: page.fileChanges.refreshCurrent,
      // This bar shows by its class `on`, not by `hidden`, so `isShown` wouldn't do.
      barShown: () => elements['file-changed-bar'].classList.contains('on'),
      barText: () => elements['file-changed-text'].textContent,
      dismiss: page.fileChanges.dismiss,
      setMode: page.changeModes.setChangeMode,
      mode: () => page.changeModes.changeMode,
      // Reads which button is marked on the page, while `mode` answers the value that the page
      // holds: a test can compare the two. Null when no button is marked.
      activeSeg: () =>
        elements['change-mode-seg'].querySelector<HTMLElement>('.on')?.dataset.changeMode ?? null,
    },
  };
}
