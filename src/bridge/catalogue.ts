/**
 * The whole contract, joined from its families: every method a page can call and every push it can be sent. The page's
 * `koviReader` object and the type of every handler are derived from it. A feature adds its lines to its own family.
 */

import * as app from './families/app.ts';
import * as diff from './families/diff.ts';
import * as edit from './families/edit.ts';
import * as encoding from './families/encoding.ts';
import * as files from './families/files.ts';
import * as lines from './families/lines.ts';
import * as project from './families/project.ts';
import * as table from './families/table.ts';
import * as voices from './families/voices.ts';

export const TOP_LEVEL = {
  ...app.appMethods,
  ...files.fileMethods,
  ...edit.editMethods,
  ...project.projectMethods,
} as const;

export const FAMILIES = {
  update: app.update,
  prefs: app.prefs,
  appPaths: app.appPaths,
  window: app.window,
  project: project.project,
  bigfile: lines.bigfile,
  encoding: encoding.encoding,
  table: table.table,
  diff: diff.diff,
  voices: voices.voices,
} as const;

/** What page code may subscribe to. */
export const PUSHES = {
  ...app.appPushes,
  ...files.filePushes,
  ...encoding.encodingPushes,
  ...lines.linePushes,
  ...edit.editPushes,
  ...diff.diffPushes,
  ...voices.voicePushes,
} as const;

type PayloadsOf<Table> = { readonly [Name in keyof Table]: Table[Name] extends () => infer P ? P : never };

export type Pushes = PayloadsOf<typeof PUSHES>;
export type PushChannel = keyof Pushes;

/** Sent by the updater to every window, outside what page code may subscribe to. */
export const UPDATE_PROGRESS = 'update:progress';

export interface AllPushes extends Pushes {
  readonly [UPDATE_PROGRESS]: app.UpdateProgressEvent;
}
