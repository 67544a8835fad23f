/**
 * What the window shows, in one record. It is read anywhere and changed only through `change`, which tells everybody who
 * asked to know: titles, menus and the layout follow the state instead of being told by each opener.
 */

import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import type { JsonShapeDetection } from '../../core/json/detect.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import type { SwitchableMode } from '../../core/view/modes.ts';
import type { PresetId, StoredEntry } from '../../core/view/presets.ts';
import type { PanelTabId } from '../../core/view/side-tabs.ts';
import type { ContentsRow, OpenFile, Over } from './open-file.ts';

export interface Project {
  /** In the platform's own form. */
  readonly root: string;
  readonly name: string;
  /** A person has chosen the folder, to see what is in it; else it has come with a file. */
  readonly isChosen: boolean;
}

export interface PageState {
  /** Nothing is open when this and `over` are null. */
  readonly file: OpenFile | null;
  readonly over: Over | null;
  /** The name of the file that was chosen last, while it takes its time to come. */
  readonly awaited: string | null;

  /** The options of the open file. */
  readonly options: OptionSet;
  /** The preset that they match, or the one they set out from. */
  readonly preset: PresetId;
  /** The style that the open file's project gives its files. */
  readonly projectStyle: StoredEntry | null;

  /** `file` is the one that the window has shown before, read again. */
  readonly isReadAgain: boolean;

  /** The encoding, JSON shape and mode of the open text, which come or change after it has opened. */
  readonly encoding: EncodingInfo | null;
  readonly jsonShape: JsonShapeDetection | null;
  readonly viewMode: SwitchableMode;

  /** How many values of the open table the file on the disk doesn't have yet. */
  readonly unsavedEdits: number;

  /** What the open file lists in the contents tab, in order; empty until it is known. */
  readonly contents: readonly ContentsRow[];
  /** The panel beside the text, and its tab. */
  readonly side: { readonly open: boolean; readonly tab: PanelTabId };

  /** The window's workspace folder. */
  readonly project: Project | null;
  /** The file tree's panel is open. */
  readonly treeOpen: boolean;
  /** A conflict waits for the person's decision, or did. */
  readonly hasConflict: boolean;

  /** Shared by all windows; empty until they are known. */
  readonly themeId: string;
  readonly textSize: string;
}

/** How the open file is viewed: only a text has more than one way. */
export const viewModeOf = ({ file, viewMode }: PageState): SwitchableMode =>
  file?.kind === 'text' ? viewMode : 'plain';

export type StateKey = keyof PageState;

export interface StateStore {
  /** The state of now: read it again after every wait. */
  readonly state: PageState;
  /** Takes effect at once; the listeners run before it returns, and where one fails, it throws after all others have run. */
  change(patch: Partial<PageState>): void;
  /** Calls back after each change of one of the keys. */
  onChange(keys: readonly StateKey[], listener: () => void): void;
}

export function createStateStore(): StateStore {
  const state: PageState = {
    file: null,
    over: null,
    awaited: null,
    options: {},
    preset: 'plain',
    projectStyle: null,
    isReadAgain: false,
    encoding: null,
    jsonShape: null,
    viewMode: 'plain',
    unsavedEdits: 0,
    contents: [],
    side: { open: false, tab: 'search' },
    project: null,
    treeOpen: false,
    hasConflict: false,
    themeId: '',
    textSize: '',
  };
  const listeners: { readonly keys: readonly StateKey[]; readonly call: () => void }[] = [];
  return {
    state,
    change(patch) {
      const changed = (Object.keys(patch) as StateKey[]).filter((key) => patch[key] !== state[key]);
      Object.assign(state, patch);
      const failures: unknown[] = [];
      for (const { keys, call } of listeners) {
        if (!keys.some((key) => changed.includes(key))) continue;
        try {
          call();
        } catch (error) {
          failures.push(error);
        }
      }
      if (failures.length > 0) throw failures[0];
    },
    onChange(keys, call) {
      listeners.push({ keys, call });
    },
  };
}
