/**
 * Puts the page together, in layers: what holds for any page, what works with the open file, the kinds of files, and what
 * stands around them. Each layer is made from the ones before it and knows nothing of those after: what it has to tell
 * them, they hear from the state. At the end the window opens what the main process wants it to show.
 */

import { MINIMAP_WIDTH_PX } from '../core/minimap/minimap-numbers.ts';
import { wireBookMode } from './book/book-mode.ts';
import { keepKeysFromBehind, showAlert, showConfirm, showPrompt } from './dialogs/dialogs.ts';
import { wireFieldMenu } from './dialogs/field-menu.ts';
import { wireDiff } from './diff/diff.ts';
import { wireEncodings } from './encoding/encoding-badge.ts';
import { FileTree } from './file-tree/file-tree.ts';
import { wireMenuBar } from './menu-bar/menu-bar.ts';
import { wireContents } from './panels/contents.ts';
import { wireReadingBar } from './panels/reading-bar.ts';
import { wireSidePanel } from './panels/side-panel.ts';
import { wireStylePanel } from './panels/style-panel.ts';
import { wirePanelWidths } from './panels/widths.ts';
import { wirePdfMode } from './pdf/pdf-mode.ts';
import { wirePictureMode } from './picture/picture-mode.ts';
import { wireSearch } from './search/search.ts';
import { wireAbout } from './settings/about.ts';
import { wireSettings } from './settings/settings.ts';
import { wireAwaitedFile } from './shell/awaited-file.ts';
import type { PageBase } from './shell/base.ts';
import { boot } from './shell/boot.ts';
import { createCommands } from './shell/commands.ts';
import { wireConflictBanner } from './shell/conflict-banner.ts';
import { findElements } from './shell/elements.ts';
import { wireFileActions } from './shell/file-actions.ts';
import { wireFileChanges } from './shell/file-changes.ts';
import type { FilePage } from './shell/file-page.ts';
import { wireChangeModes } from './shell/follow-changes.ts';
import { nameKeysIn } from './shell/keys/names.ts';
import { wireLeaving } from './shell/leaving.ts';
import { PageMessages } from './shell/messages.ts';
import { wireOpening } from './shell/opening.ts';
import { wireDisplayOptions } from './shell/options/change-option.ts';
import { wirePreferences } from './shell/preferences.ts';
import { wirePositions } from './shell/reading-position.ts';
import { wireHeardPlace } from './shell/say-page.ts';
import { wireEditing } from './shell/start-editing.ts';
import { createStateStore } from './shell/state.ts';
import { wireTextMode } from './shell/text-mode/text-mode.ts';
import { wireUnreadable } from './shell/unreadable.ts';
import { wireWindowChrome } from './shell/window-chrome.ts';
import { wireKeys } from './shell/window-keys.ts';
import { wireWorkspace } from './shell/workspace.ts';
import { wireTables } from './table/table-mode.ts';
import { wireNarration } from './voice/narration.ts';
import { wireWelcome } from './welcome/welcome.ts';

const { koviReader } = window;
const elements = findElements(document);
// This comes after the element lookup: if `findElements` throws, the module stops there and the
// class stays on.
document.body.classList.remove('starting');
document.body.dataset.platform = koviReader.platform;
nameKeysIn(document);
// Hands the constant that scripts import to the styles as `--mm-w`, so that one number serves
// both. It is set before any module below is wired.
document.documentElement.style.setProperty('--mm-w', `${MINIMAP_WIDTH_PX}px`);

const store = createStateStore();
/**
 * Spreading an instance copies its own enumerable properties and leaves out prototype methods, so
 * whatever the page is to have from `PageMessages` must be an instance field that works without
 * its `this`. `state` has to remain one object that is changed in place: modules such as the side
 * panel take it out of the page once and read it much later. The function given to
 * `createCommands` looks at `over` anew at each call; with nothing over the page, or with
 * something that has no `allows`, the answer is true.
 */
const base: PageBase = {
  ...store,
  ...new PageMessages(store, { line: elements['text-status'], band: elements.info, heard: elements.heard }),
  koviReader,
  elements,
  dialogs: { showAlert, showConfirm, showPrompt },
  storage: localStorage,
  seams: { view: { save: null }, import: { pick: null, import: null } },
  commands: createCommands((action) => store.state.over?.allows?.(action) ?? true),
};
wireAwaitedFile(base);
wireFieldMenu();
keepKeysFromBehind();

// The open file, whatever its kind.
const positions = wirePositions(base);
// The order matters: the position is reported first and flushed second, so that a write which the
// report leaves pending still goes out before the window is gone.
addEventListener('beforeunload', () => {
  positions.notifyPositionChanged();
  positions.flushPositionWrite();
});
/**
 * Made before the window chrome and the opening of files, since both are handed it.
 */
const leaving = wireLeaving(base);
wireWindowChrome({ ...base, leaving });
const conflictBanner = wireConflictBanner(base);
const options = wireDisplayOptions({ ...base, conflictBanner });
const workspace = wireWorkspace(base);
const opening = wireOpening({ ...base, leaving, options, positions });
/**
 * What every kind of file is given. The spread is a shallow copy: `base` and `page` share the same
 * state, storage and commands, but a property assigned to `base` from here on would not appear in
 * `page`. A new service that the modules below need must therefore be made above and listed here.
 */
const page: FilePage = { ...base, leaving, conflictBanner, options, positions, opening };

// The kinds of files.
const text = wireTextMode(page);
// Books, PDFs and pictures are wired for their effect alone and hand nothing on. Text mode is the
// exception: its result goes to search, encodings, tables and narration, so it has to be wired
// before them.
wireBookMode(page);
wirePdfMode(page);
wirePictureMode(page);
const search = wireSearch({ ...page, text });
const encodings = wireEncodings({ ...page, text });
const tables = wireTables({ ...page, text });
const narration = wireNarration({ ...page, text });

// What stands around the file.
const sidePanel = wireSidePanel(page);
wireContents(page);
wireStylePanel(page);
const panelWidths = wirePanelWidths(page);
wireUnreadable(base);
/**
 * Here, as for `wireEditing`, the members of `text` are spread flat beside those of the page and
 * not nested under `text`. A member with the same name in both would come from `text`, because it
 * is spread last.
 */
const changeModes = wireChangeModes({ ...page, ...text });
/**
 * Needs the finished change modes and tables, so it can't move above either of them.
 */
const fileChanges = wireFileChanges({ ...page, text, changeModes, tables });
const editing = wireEditing({ ...page, ...text });
const fileTree = new FileTree({ ...page, workspace });
const welcome = wireWelcome({ ...page, workspace });
const diff = wireDiff({ ...page, encodings });
const fileActions = wireFileActions({ ...page, workspace, welcome });
/**
 * One instance serves the reading bar, the settings, the keys and the start, so a size chosen in a
 * chip's sheet goes through the same object as one chosen in the settings.
 */
const preferences = wirePreferences(base);
wireReadingBar({ ...page, preferences });
wireHeardPlace(page);
const settings = wireSettings({ ...page, fileActions, about: wireAbout(base), preferences, narration });
wireMenuBar({ ...base, viewModes: text.viewModes });
// After the keys of every part of the page: a press does one thing.
wireKeys({ ...page, fileTree, fileChanges, settings, preferences });

if (koviReader.testMode) {
  // Before anything opens.
  const script = new URL('./test-hooks.script.js', import.meta.url).href;
  // The import of a computed address has no type of its own; the annotation supplies it and leaves
  // nothing behind at run time. The `await` stands at the top level, so the module waits here and
  // `boot` runs after the hooks are installed. If the script fails to load, `boot` isn't reached.
  const { installTestHooks }: typeof import('./shell/test-hooks.script.ts') = await import(script);
  installTestHooks({
    ...page,
    ...{ text, search, encodings, tables, editing, changeModes, diff },
    ...{ workspace, fileTree, fileChanges, fileActions, sidePanel, panelWidths },
  });
}
// Stays last: by now every part above has registered its listeners and commands, so none misses
// the first change of state. Nothing waits for the promise.
void boot({ ...page, preferences, workspace, welcome, search, diff });
