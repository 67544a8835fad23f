/**
 * What the window shows, in one record. It is read anywhere and changed only through `change`, which tells everybody who
 * asked to know: titles, menus and the layout follow the state instead of being told by each opener.
 */

import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type { JsonShapeDetection } from '../../core/json/detect.ts';
import { DOMAIN, type Domain } from '../../core/text/domains.ts';
import type { PresetId, StoredEntry } from '../../core/view/presets.ts';

export interface Project {
  /** In the platform's own form. */
  readonly root: string;
  readonly name: string;
}

export interface PageState {
  /** The text view shows the open file: keys, size and theme go there. */
  readonly textMode: boolean;
  /** The file in the text view; null outside text mode. */
  readonly currentTextPath: string | null;
  /** Stays when the text mode is left, until the file is closed. */
  readonly currentTextMeta: FileOpenMeta | null;
  readonly currentDomain: Domain;
  /** The preset that the options of the open file match, or the one they set out from. */
  readonly currentPreset: PresetId;
  readonly currentJsonDetect: JsonShapeDetection | null;
  readonly currentEncoding: EncodingInfo | null;
  /** The style that the open file's project gives its files. */
  readonly currentProjectStyle: StoredEntry | null;
  /** The window's workspace folder. */
  readonly currentProject: Project | null;
  /** The file tree's panel is open. */
  readonly treeOpen: boolean;
  /** Raised whenever the window shows something else. What waits for a file compares it before it goes on. */
  readonly shown: number;
}

export type StateKey = keyof PageState;

export interface StateStore {
  /** The state of now: read it again after every wait. */
  readonly state: PageState;
  /** Takes effect at once; the listeners run before it returns. */
  change(patch: Partial<PageState>): void;
  /** Calls back after each change of one of the keys. */
  onChange(keys: readonly StateKey[], listener: () => void): void;
}

export function createStateStore(): StateStore {
  const state: PageState = {
    textMode: false,
    currentTextPath: null,
    currentTextMeta: null,
    currentDomain: DOMAIN.TEXT,
    currentPreset: 'plain',
    currentJsonDetect: null,
    currentEncoding: null,
    currentProjectStyle: null,
    currentProject: null,
    treeOpen: false,
    shown: 0,
  };
  const listeners: { readonly keys: readonly StateKey[]; readonly call: () => void }[] = [];
  return {
    state,
    change(patch) {
      const changed = (Object.keys(patch) as StateKey[]).filter((key) => patch[key] !== state[key]);
      Object.assign(state, patch);
      for (const { keys, call } of listeners) if (keys.some((key) => changed.includes(key))) call();
    },
    onChange(keys, call) {
      listeners.push({ keys, call });
    },
  };
}
