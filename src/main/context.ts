/**
 * The one record of the main process, made at start-up and handed to everything that serves the pages. A module names
 * in an interface of its own just what it takes from here, so a test hands it only that.
 */
import path from 'node:path';
import { startScanThreads } from '../bigfile/scan/threads.ts';
import type { AllPushes } from '../bridge/catalogue.ts';
import { createHandlers, type Handlers, type Pusher } from '../bridge/handlers.ts';
import type { PageId } from '../bridge/transport.ts';
import { systemDialogs } from '../platform/system/dialogs.ts';
import type { Desktop } from '../platform/types.ts';
import { createWindowDialogs, type WindowDialogs } from './app/dialogs.ts';
import { createFileWatch, type FileWatch } from './app/file-watch.ts';
import { type Comparisons, createComparisons } from './diff/comparisons.ts';
import { diffThreads } from './diff/thread.ts';
import type { RunFileWork } from './files/file-work.ts';
import { createFileService, type FileService } from './files/service.ts';
import { createWorkspaces, type Workspaces } from './project/workspaces.ts';
import { RecentFolders } from './recent/recent-folders.ts';
import { createStartMark, type StartMark } from './recent/start-mark.ts';
import { createWindowActivity, type WindowActivity } from './recent/window-activity.ts';
import type { Run } from './run-channel.ts';
import type { RunTableWork } from './table/work.ts';
import { createIntents, type Intents } from './windows/intents.ts';
import { PageRecords } from './windows/records.ts';
import { startWorkThreads } from './work-threads.ts';

export interface AppContext extends WindowDialogs, FileWatch, WindowActivity {
  readonly handlers: Handlers & Pusher;
  readonly run: Run;
  readonly userDataDir: string;
  /** Milliseconds since the epoch. */
  readonly now: () => number;
  readonly logError: (message: string) => void;
  readonly desktop: Desktop;
  /** False once the page's window has closed or the page has crashed: nobody waits for an answer there. */
  isPageAlive(page: PageId): boolean;
  /** Sends a push to every window. */
  broadcast<P extends keyof AllPushes>(channel: P, payload: AllPushes[P]): void;
  readonly records: PageRecords;
  readonly workspaces: Workspaces;
  readonly recentFolders: RecentFolders;
  readonly startMark: StartMark;
  readonly intents: Intents;
  /** The file whose lines the window shows as an extract; null for any other window. */
  extractSourceOf(page: PageId): string | null;
  readonly files: FileService;
  /** Unpacks books and lists large folders in threads of their own. */
  readonly fileWork: RunFileWork;
  readonly comparisons: Comparisons;
  /** Reads and describes tables in threads of their own. */
  readonly tableWork: RunTableWork;
}

export function createContext(desktop: Desktop, run: Run): AppContext {
  const { userDataDir } = run;
  const handlers = createHandlers(desktop.transport);
  const records = new PageRecords();
  const workspaces = createWorkspaces({ userDataDir }, records);
  const recentFolders = new RecentFolders(userDataDir);
  const isPageAlive = (page: PageId) => desktop.windowOf(page)?.pageAlive ?? false;
  const intents = createIntents();
  const watch = createFileWatch(handlers.push, records);
  const scanRunner = startScanThreads({ script: path.join(run.folder, 'scan.worker.js') });
  const fileWork: RunFileWork = startWorkThreads(path.join(run.folder, 'files.worker.js'));
  const files = createFileService({
    ...watch,
    records,
    handlers,
    logError: console.error,
    isPageAlive,
    scanRunner,
    fileWork,
  });
  files.registry.onChanged(workspaces.readAgain);
  const comparisons = createComparisons({
    records,
    handlers,
    logError: console.error,
    isPageAlive,
    registry: files.registry,
    startDiff: diffThreads(path.join(run.folder, 'diff.worker.js')),
    workspaces,
  });
  const activity = createWindowActivity({ recentFolders, workspaces }, records);
  const folderOf = (page: PageId) => {
    const file = activity.windowActiveFile.get(page);
    return file === undefined ? workspaces.effectiveRootFor(page) : path.dirname(file);
  };
  return {
    ...createWindowDialogs(systemDialogs(), { isPageAlive, folderOf }),
    ...watch,
    ...activity,
    handlers,
    run,
    userDataDir,
    now: Date.now,
    logError: console.error,
    desktop,
    isPageAlive,
    broadcast(channel, payload) {
      for (const { page } of desktop.windows()) handlers.push(page, channel, payload);
    },
    records,
    workspaces,
    recentFolders,
    startMark: createStartMark(userDataDir),
    intents,
    extractSourceOf(page) {
      const window = desktop.windowOf(page);
      const intent = window && intents.of(window.id);
      return intent?.kind === 'extract' ? intent.source : null;
    },
    files,
    fileWork,
    comparisons,
    tableWork: startWorkThreads(path.join(run.folder, 'table.worker.js')),
  };
}
