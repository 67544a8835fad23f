/**
 * Names and largest sizes of everything kept about a folder of files. Configuration (what a person set on purpose) lives in
 * the folder itself and travels with it; reading state (what reading produces by itself) stays on this machine.
 */

/** The configuration folder, directly inside a workspace root. */
export const PROJECT_DIR = '.kovi-reader';
export const PROJECT_FILENAME = 'project.json';
export const VIEWS_FILENAME = 'views.json';
export const CSV_FILENAME = 'csv.json';
/** One file for each annotated file, inside the configuration folder. */
export const ANNOTATIONS_DIR = 'annotations';

/** Below the user-data folder: one folder of reading state for each workspace. */
export const STATE_DIR = 'state';
/** The state folder of files that belong to no workspace. */
export const STATE_LOOSE = '_loose';
export const POSITIONS_FILENAME = 'positions.json';
export const FOG_FILENAME = 'fog.json';
export const NARRATION_FILENAME = 'narration.json';
/** Tells whose reading state the folder holds. */
export const STATE_ROOT_FILENAME = 'root.json';

const MIB = 1024 * 1024;

/** The largest size in which each stored file is read and written. All are far beyond what a person's own reading makes. */
export const STORED_MAX_BYTES = {
  project: MIB,
  views: 4 * MIB,
  csv: 4 * MIB,
  annotations: 16 * MIB,
  positions: 16 * MIB,
  narration: 4 * MIB,
  fog: 256 * MIB,
  conflicts: 64 * MIB,
  /** The application's own small records. */
  record: MIB,
} as const;
