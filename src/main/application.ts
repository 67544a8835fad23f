/** Puts the application together over a running desktop shell: what serves the pages first, then the first window. */
import { messageOf } from '../core/app/faults.ts';
import { LOCAL_PICTURE_PATH, REMOTE_PICTURE_PATH } from '../parsers/markdown/pictures.ts';
import type { InstanceLock, Launch } from '../platform/system/instance-lock.ts';
import type { Desktop } from '../platform/types.ts';
import { registerAppPathChannels, registerMemoryChannel } from './app/machine-channels.ts';
import { createPrefs, registerPrefsChannels } from './app/prefs.ts';
import { createContext } from './context.ts';
import { registerDiffChannels } from './diff/channels.ts';
import { registerFileChannels } from './files/channels.ts';
import { createDrawings, registerDrawingChannel } from './picture/drawings.ts';
import { answerLocalPicture } from './picture/local-pictures.ts';
import { remotePictures } from './picture/remote-pictures.ts';
import { registerProjectChannels } from './project/channels.ts';
import { recordLastWindow, registerRecentChannels } from './recent/window-activity.ts';
import type { Run } from './run-channel.ts';
import { registerEditChannels } from './save/channels.ts';
import { createShutdown } from './shutdown.ts';
import { projectWritesSettled } from './stored/write-queue.ts';
import { registerTableChannels } from './table/channels.ts';
import type { StartProgram } from './update/installer.ts';
import type { UpdateSource } from './update/source.ts';
import { createUpdates } from './update/updates.ts';
import { registerVoiceChannels } from './voice/channels.ts';
import { registerWindowChannels, registerWindowControls } from './windows/channels.ts';
import { createRevival } from './windows/crashes.ts';
import { openLaunch } from './windows/launches.ts';
import { createWindowFactory } from './windows/windows.ts';

export interface ApplicationOptions {
  readonly desktop: Desktop;
  readonly run: Run;
  readonly lock: InstanceLock;
  readonly updateSource: UpdateSource;
  readonly platform: NodeJS.Platform;
  readonly startInstaller?: StartProgram;
}

export interface Application {
  /** Opens what a launch asks for. Launches are served one after another. */
  open(launch: Launch): void;
}

/**
 * Connects everything and returns without opening a launch: that waits for a call of the returned
 * `open` or for an activation of the desktop. The channels are registered before either can
 * happen, so the first window finds its handlers in place.
 */
export function startApplication(options: ApplicationOptions): Application {
  const { desktop, run, platform } = options;
  const ctx = createContext(desktop, run);
  const prefs = createPrefs(ctx);
  const createWindow = createWindowFactory(ctx);

  // Its callbacks use `updates`, `endSaves` and `endSpeech`, which are declared further down. That
  // works because they run only on quitting; calling one before this function has got that far
  // would throw.
  const shutdown = createShutdown({
    desktop,
    platform,
    lastFocused: ctx.lastFocused,
    async save(lastUsed) {
      // Awaited before the flush, so that what it adds to the recent entries is there to be
      // flushed. Null means that there is no window to record.
      if (lastUsed !== null) await recordLastWindow(ctx, lastUsed);
      // Waits for three independent sources of writes; preferences still being saved are among
      // them.
      await Promise.all([ctx.recentFolders.flush(), prefs.settled(), projectWritesSettled()]);
    },
    async release() {
      // Comes first, so that no other launch is accepted while the parts below are being closed.
      options.lock.refuseLaunches();
      // Pending saves end before the files that they may need are closed.
      await endSaves();
      ctx.comparisons.close();
      ctx.files.closeAll();
      endSpeech();
      // The installer comes last, when saves, files and speech have been dealt with.
      await updates.startPreparedInstaller();
    },
  });
  // Needs `shutdown.quit`, and the shutdown in turn needs `updates` for its last step; hence the
  // order, with the way back through a callback.
  const updates = createUpdates({
    ...ctx,
    platform,
    source: options.updateSource,
    startInstaller: options.startInstaller,
    quit: shutdown.quit,
  });

  const revive = createRevival(ctx);
  desktop.onPageDestroyed((page) => {
    // Runs while the records of the page still exist; the next call ends them.
    revive(page);
    ctx.records.end(page);
  });

  // A failed check becomes an answer with the status 'error', so the page has something to show.
  ctx.handlers.handle('update:check', () =>
    updates.promptUpdateCheck().catch((error) => ({ status: 'error', error: messageOf(error) })),
  );
  registerFileChannels(ctx, ctx.files);
  registerDiffChannels(ctx);
  // Registering answers the function that ends the saves; the shutdown calls it, as it does the
  // one for speech.
  const endSaves = registerEditChannels(ctx, ctx.files.registry);
  registerPrefsChannels(ctx.handlers, prefs);
  registerProjectChannels(ctx);
  registerTableChannels(ctx);
  const endSpeech = registerVoiceChannels(ctx);
  registerAppPathChannels(ctx);
  registerWindowControls(ctx);
  registerMemoryChannel(ctx);
  registerRecentChannels(ctx);
  registerWindowChannels(ctx, createWindow);
  registerDrawingChannel(ctx.handlers, createDrawings(desktop));
  desktop.serve(LOCAL_PICTURE_PATH, ({ url }) => answerLocalPicture(url));
  desktop.serve(REMOTE_PICTURE_PATH, remotePictures());

  // The tail of the queue of launches: each new one is attached to the end of the one before.
  let opening = Promise.resolve();
  const open = (launch: Launch) => {
    opening = opening
      .then(() => openLaunch(ctx, createWindow, launch))
      .catch((error) => console.error(`[window] ${messageOf(error)}`));
  };
  // An activation counts as a launch without arguments and takes its place in the same queue.
  desktop.onActivate(() => open({ argv: [], cwd: run.folder }));
  updates.scheduleUpdateCheck();
  return { open };
}
