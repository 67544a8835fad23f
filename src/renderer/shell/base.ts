/**
 * What every module of the window's shell works with. `page.ts` makes it once and hands it to each `wireXxx(page)`, which
 * adds its own listeners and answers with what others may ask of it. A module that others test alone names in a `Pick`
 * the parts it takes from here.
 *
 * The groups know each other only through this record, and call each other only after the page is put together.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { ImportReply, PickSourceReply } from '../../bridge/families/project.ts';
import type { ViewEntry } from '../../core/view/presets.ts';
import type { showAlert, showConfirm, showPrompt } from '../dialogs/dialogs.ts';
import type { MinimapView } from '../minimap/minimap-view.ts';
import type { TextFog } from '../text-view/fog/text-fog.ts';
import type { TextModes } from '../text-view/modes.ts';
import type { TextView } from '../text-view/text-view.ts';
import type { About } from './about.ts';
import type { ConflictBanner } from './conflict-banner.ts';
import type { DisplayOptions } from './display-options.ts';
import type { PageElements } from './elements.ts';
import type { FileActions } from './file-actions.ts';
import type { FileChanges } from './file-changes.ts';
import type { FileTree } from './file-tree.ts';
import type { Leaving } from './leaving.ts';
import type { MenuBar } from './menu-bar.ts';
import type { MinimapFit } from './minimap-fit.ts';
import type { Opening } from './opening.ts';
import type { PageStorage } from './page-storage.ts';
import type { Positions } from './positions.ts';
import type { Preferences } from './preferences.ts';
import type { Settings } from './settings.ts';
import type { StateStore } from './state.ts';
import type { Suggestion } from './suggestion.ts';
import type { TextFiles } from './text-files.ts';
import type { ViewModes } from './view-modes.ts';
import type { ViewSaveAnswer } from './view-options.ts';
import type { Welcome } from './welcome.ts';

/** The page's own dialogs: never the browser's. */
export interface PageDialogs {
  readonly showAlert: typeof showAlert;
  readonly showConfirm: typeof showConfirm;
  readonly showPrompt: typeof showPrompt;
}

/** The place of the book reader, whose theme the whole window follows. */
export interface ReaderSeat {
  themeId: string;
  readonly options: Readonly<Record<string, string>>;
  readonly doc: null;
}

export interface Views {
  readonly reader: ReaderSeat;
  readonly textView: TextView;
  readonly minimap: MinimapView;
  readonly textFog: TextFog;
  readonly modes: TextModes;
}

/** In their place the bridge is used; a test puts functions there. */
export interface Seams {
  readonly view: { save: ((path: string, entry: ViewEntry) => Promise<ViewSaveAnswer>) | null };
  readonly import: {
    pick: (() => Promise<PickSourceReply>) | null;
    import: ((token: string) => Promise<ImportReply>) | null;
  };
}

/** What is there before any module is wired. */
export interface PageBase extends StateStore {
  readonly koviReader: KoviReader;
  readonly elements: PageElements;
  readonly views: Views;
  readonly dialogs: PageDialogs;
  readonly storage: PageStorage;
  readonly seams: Seams;
}

export interface PageContext extends PageBase {
  /** Opening whatever a person chose: by path, and the one router behind every open. */
  readonly opening: Opening;
  readonly textFiles: TextFiles;
  readonly positions: Positions;
  /** Dialogs and buttons that choose what the window shows. */
  readonly fileActions: FileActions;
  readonly fileChanges: FileChanges;
  readonly leaving: Leaving;
  readonly conflictBanner: ConflictBanner;

  /** The display options of the open file, which are kept for each file. */
  readonly options: DisplayOptions;
  readonly viewModes: ViewModes;
  readonly suggestion: Suggestion;
  readonly minimapFit: MinimapFit;
  readonly preferences: Preferences;

  readonly menuBar: MenuBar;
  readonly settings: Settings;
  readonly about: About;
  readonly fileTree: FileTree;
  readonly welcome: Welcome;
}
