/**
 * The store of one workspace root: the only door to what is kept about the files of a folder, in the folder itself
 * and on this machine. Its operations report what they find and never throw; a refused write changes nothing.
 */

import { type AnnotationOperations, annotationOperations } from './annotations.ts';
import { type FogOperations, fogOperations } from './fog.ts';
import { type StoreFrame, type StoreOptions, storeFrame } from './frame.ts';
import { type NarrationOperations, narrationOperations } from './narration.ts';
import { type PositionOperations, positionOperations } from './positions.ts';
import { type SettingsOperations, settingsOperations } from './settings.ts';
import { type TableProfileOperations, tableProfileOperations } from './table-profile.ts';
import { type ViewOperations, viewOperations } from './views.ts';

export interface ProjectStore
  extends StoreFrame,
    SettingsOperations,
    AnnotationOperations,
    ViewOperations,
    PositionOperations,
    FogOperations,
    NarrationOperations,
    TableProfileOperations {}

/** Creates nothing on disk. */
export function openProject(root: string | null, options: StoreOptions): ProjectStore {
  const frame = storeFrame(root, options);
  return {
    ...frame,
    ...settingsOperations(frame),
    ...annotationOperations(frame),
    ...viewOperations(frame),
    ...positionOperations(frame),
    ...fogOperations(frame),
    ...narrationOperations(frame),
    ...tableProfileOperations(frame),
  };
}
