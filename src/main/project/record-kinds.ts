/** The kinds of what is kept about a file, each of which is looked for by itself. */

import { hasSettingsOf } from '../../table/profile.ts';
import type { ProjectStore } from './store.ts';

export interface RecordKind {
  /** The records lie in the folder, where others may write too; else with the application's own data. */
  readonly isInFolder: boolean;
  /** Whether there is a record, also one that a person has emptied. */
  isKept(store: ProjectStore, path: string): Promise<boolean>;
}

export type RecordName = 'annotations' | 'views' | 'tables' | 'positions' | 'fog' | 'narration';

export const RECORD_KINDS: Readonly<Record<RecordName, RecordKind>> = {
  annotations: {
    isInFolder: true,
    async isKept(store, path) {
      const { state } = await store.readAnnotations(path);
      // In a collision they are another file's.
      return state !== 'none' && state !== 'collision';
    },
  },
  views: { isInFolder: true, isKept: async (store, path) => (await store.readView(path)) !== null },
  tables: {
    isInFolder: true,
    async isKept(store, path) {
      const key = store.viewKeyFor(path);
      return key !== null && hasSettingsOf((await store.readCsvProfile()).profile, key);
    },
  },
  positions: { isInFolder: false, isKept: async (store, path) => (await store.readPosition(path)) !== null },
  fog: { isInFolder: false, isKept: async (store, path) => (await store.readFog(path)) !== null },
  narration: { isInFolder: false, isKept: async (store, path) => (await store.readNarration(path)) !== null },
};
