/**
 * What pages can ask about voices and narration. Voices belong to the whole application, and every window sees the same
 * picture of them; where narration resumes belongs to the workspace of the file.
 */

import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { VoiceChangeReply } from '../../bridge/families/voices.ts';
import type { PageId } from '../../bridge/transport.ts';
import { messageOf } from '../../core/app/faults.ts';
import { BUILTIN_CATALOG } from '../../core/voice/catalog.ts';
import type { AppContext } from '../context.ts';
import { TtsEngineHost } from './engine-host.ts';
import { installVoice } from './install.ts';
import { createInstallTracker } from './install-state.ts';
import { canUnpack } from './unpack.ts';
import { partPath } from './voice-downloader.ts';
import { installedSnapshot, removeVoice, setDefault, voicesRoot } from './voice-store.ts';

type VoiceContext = Pick<
  AppContext,
  'handlers' | 'desktop' | 'run' | 'userDataDir' | 'now' | 'broadcast' | 'workspaces' | 'logError'
>;

/** Answers what ends the speech engine. */
export function registerVoiceChannels(ctx: VoiceContext): () => void {
  const { handle } = ctx.handlers;
  const voicesDir = voicesRoot(ctx.userDataDir);
  // Creating the host starts no process; the first port that a page acquires does.
  const host = new TtsEngineHost({ folder: ctx.run.folder, voicesDir });
  // Broadcasts carry only changes, so a page that opens during an install asks for
  // voice:install-status to get the current picture.
  const tracker = createInstallTracker((event) => ctx.broadcast('voice:install-state', event), ctx.now);
  const catalog = BUILTIN_CATALOG;
  const unpacker = path.join(ctx.run.folder, 'unpack.worker.js');

  handle('voice:catalog', () => ({ catalog }));
  handle('voice:installed', () => installedSnapshot(voicesDir));
  handle('voice:tar-available', canUnpack);
  handle('voice:install-status', tracker.snapshot);
  handle('voice:install', (_page, id) => installVoice({ voicesDir, catalog, tracker, fetch, unpacker }, id));

  // Takes a change already under way and turns its outcome into a reply. The snapshot is read only
  // after the change has finished, so the page sees its effect; a rejection becomes a reason
  // instead of a failed call.
  const changed = async (change: Promise<void>): Promise<VoiceChangeReply> => {
    try {
      await change;
      return { ok: true, snapshot: await installedSnapshot(voicesDir) };
    } catch (error) {
      return { ok: false, reason: messageOf(error) };
    }
  };
  // The part file goes only once the voice itself has been removed. With force, a file that isn't
  // there counts as success.
  handle('voice:remove', (_page, id) =>
    changed(removeVoice(voicesDir, id).then(() => rm(partPath(voicesDir, id), { force: true }))),
  );
  handle('voice:set-default', (_page, id) => changed(setDefault(voicesDir, id)));

  // The port travels by sendPort, apart from the reply, which says only that it was sent.
  handle('voice:tts-port', (page) => {
    const port = host.acquire(page);
    try {
      ctx.desktop.sendPort(page, 'voice:tts-port', {}, port);
    } catch (error) {
      // Closing this end closes the host's end too, whose close handler drops the entry and kills
      // the engine if no other port is left. Without it, an undelivered port would keep the engine
      // running.
      port.close();
      throw error;
    }
    return { ok: true };
  });
  handle('voice:engine-release', (page) => {
    // Gives back one port, the oldest, so a page that holds two keeps the newer. A page without a
    // port changes nothing.
    host.release(page);
    return { ok: true };
  });

  registerNarrationChannels(ctx);
  // The host forgets the process before killing it, so its exit handler returns early and pages
  // get no "ended" message.
  return () => host.kill();
}

/** Reading aloud goes on whether its place can be kept or not, so none of these fails. */
function registerNarrationChannels({ handlers: { handle }, workspaces, logError }: VoiceContext): void {
  const { recordsOf } = workspaces;

  // Serves both record and clear, where a null position stands for clearing. An empty path is
  // refused before any workspace is looked up.
  async function write(page: PageId, path: string, position: unknown) {
    if (!path) return { ok: false };
    try {
      // The inner path hides the outer one: the store must be given the path that recordsOf hands
      // over.
      const ok = await recordsOf(page, path)('narration', (store, path) =>
        store.writeNarration(path, position),
      );
      return { ok };
    } catch (error) {
      logError(`[narration] 保存失败：${messageOf(error)}`);
      return { ok: false };
    }
  }
  handle('narration:get', async (page, path) => {
    try {
      if (!path) return null;
      return await recordsOf(page, path)('narration', (store, path) => store.readNarration(path));
    } catch {
      // A failed read looks to the page like having no saved place, and unlike a failed write it
      // isn't logged.
      return null;
    }
  });
  handle('narration:record', (page, { filePath, position }) => write(page, filePath, position ?? null));
  handle('narration:clear', (page, path) => write(page, path, null));
}
