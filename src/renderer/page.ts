/**
 * Puts the page together: makes each view once, then wires the modules of the shell in the order in which their
 * listeners must hear an event, then opens what the main process wants this window to show.
 */

import { MINIMAP_WIDTH_PX } from '../core/minimap/budget.ts';
import { setPlatformCaseInsensitive } from '../core/project/paths.ts';
import { showAlert, showConfirm, showPrompt } from './dialogs/dialogs.ts';
import { wireFieldMenu } from './dialogs/field-menu.ts';
import { showLinePreview } from './minimap/line-preview.ts';
import { MinimapView } from './minimap/minimap-view.ts';
import { wireAbout } from './shell/about.ts';
import { boot } from './shell/boot.ts';
import { wireConflictBanner } from './shell/conflict-banner.ts';
import type { PageBase, PageContext, Views } from './shell/context.ts';
import { wireDisplayOptions } from './shell/display-options.ts';
import { findElements, type PageElements } from './shell/elements.ts';
import { wireFileActions } from './shell/file-actions.ts';
import { wireFileChanges } from './shell/file-changes.ts';
import { wireFileTree } from './shell/file-tree.ts';
import { wireKeys } from './shell/keys.ts';
import { wireLeaving } from './shell/leaving.ts';
import { wireMenuBar } from './shell/menu-bar.ts';
import { wireMinimapFit } from './shell/minimap-fit.ts';
import { greyOutNotYet } from './shell/not-yet.ts';
import { wireOpening } from './shell/opening.ts';
import { wirePositions } from './shell/positions.ts';
import { wirePreferences } from './shell/preferences.ts';
import { wireSettings } from './shell/settings.ts';
import { createStateStore } from './shell/state.ts';
import { wireSuggestion } from './shell/suggestion.ts';
import { testHooks } from './shell/test-hooks.ts';
import { wireTextFiles } from './shell/text-files.ts';
import { wireViewModes } from './shell/view-modes.ts';
import { wireWelcome } from './shell/welcome.ts';
import { wireWindowChrome } from './shell/window-chrome.ts';
import { createTextFog } from './text-view/fog/text-fog.ts';
import { createTextModes } from './text-view/modes.ts';
import { TextView } from './text-view/text-view.ts';

type Unfinished = { -readonly [Name in keyof PageContext]: PageContext[Name] };

const { koviReader } = window;
const elements = findElements(document);
document.body.classList.remove('starting');
document.body.dataset.platform = koviReader.platform;
document.documentElement.style.setProperty('--mm-w', `${MINIMAP_WIDTH_PX}px`);
setPlatformCaseInsensitive(koviReader.platform);

const base: PageBase = {
  ...createStateStore(),
  koviReader,
  elements,
  views: createViews(elements),
  dialogs: { showAlert, showConfirm, showPrompt },
  storage: localStorage,
  seams: { view: { save: null }, import: { pick: null, import: null } },
};
const page = base as Unfinished;

greyOutNotYet(elements);
wireFieldMenu();
page.positions = wirePositions(page);
// Before the guard, which may refuse the close: what is saved last is sent from here.
addEventListener('beforeunload', () => {
  page.positions.notifyPositionChanged();
  page.positions.flushPositionWrite();
  page.views.textFog.flushFog();
});
page.leaving = wireLeaving(page);
wireWindowChrome(page);

page.conflictBanner = wireConflictBanner(page);
page.options = wireDisplayOptions(page);
page.minimapFit = wireMinimapFit(page);
page.viewModes = wireViewModes(page);
page.suggestion = wireSuggestion(page);
page.textFiles = wireTextFiles(page);
page.opening = wireOpening(page);
page.fileActions = wireFileActions(page);
page.fileChanges = wireFileChanges(page);

page.fileTree = wireFileTree(page);
page.welcome = wireWelcome(page);
page.about = wireAbout(page);
page.settings = wireSettings(page);
page.menuBar = wireMenuBar(page);
// After the keys of every part of the page: a press does one thing.
wireKeys(page);

page.preferences = wirePreferences(page);
if (koviReader.testMode) Object.assign(window, testHooks(page));
void boot(page);

function createViews(elements: PageElements): Views {
  const textView = new TextView(elements['text-view'], koviReader.bigfile);
  const minimap = new MinimapView(elements.minimap, {
    fetchLines: (start, count) => textView.fetchLinesFor(start, count),
    textVersion: () => textView.textVersion,
    viewLineOf: (line) => textView.viewLineOf(line),
    onSeek: (line) => textView.gotoLine(line),
    onPreview: (line) => showLinePreview(elements['mm-bubble'], minimap, line),
  });
  const textFog = createTextFog(textView, koviReader.project);
  textView.parts.fog = textFog;
  return {
    reader: { themeId: 'sepia', options: {}, doc: null },
    textView,
    minimap,
    textFog,
    modes: createTextModes(textView),
  };
}
