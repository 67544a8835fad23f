/**
 * What every module of the page can count on from its first line: the bridge, the markup, the state, the dialogs. Nothing
 * here knows of files or features; those come in layers above, each made from the ones before it (`page.ts`).
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { ImportReply, PickSourceReply, ViewSaveReply } from '../../bridge/families/project.ts';
import type { ViewEntry } from '../../core/view/presets.ts';
import type { showAlert, showConfirm, showPrompt } from '../dialogs/dialogs.ts';
import type { Commands } from './commands.ts';
import type { PageElements } from './elements.ts';
import type { Messages } from './messages.ts';
import type { PageStorage } from './page-storage.ts';
import type { StateStore } from './state.ts';

/** The page's own dialogs: never the browser's. */
export interface PageDialogs {
  readonly showAlert: typeof showAlert;
  readonly showConfirm: typeof showConfirm;
  readonly showPrompt: typeof showPrompt;
}

/** `error`: only where something stands in for the bridge. */
export type ViewSaveAnswer =
  ViewSaveReply | { readonly ok: false; readonly conflict?: undefined; readonly error?: string };

/** In their place the bridge is used; a test puts functions there. */
export interface Seams {
  readonly view: { save: ((path: string, entry: ViewEntry) => Promise<ViewSaveAnswer>) | null };
  readonly import: {
    pick: (() => Promise<PickSourceReply>) | null;
    import: ((token: string) => Promise<ImportReply>) | null;
  };
}

export interface PageBase extends StateStore, Messages {
  readonly koviReader: KoviReader;
  readonly elements: PageElements;
  readonly dialogs: PageDialogs;
  readonly storage: PageStorage;
  readonly seams: Seams;
  readonly commands: Commands;
}
