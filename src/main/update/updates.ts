/**
 * The application's way to a newer version of itself: check, offer, download, install. The installer starts when the
 * last window has gone, since a window may refuse to close for its unsaved work. One install runs at a time.
 */

import { tmpdir } from 'node:os';
import path from 'node:path';
import type { UpdateCheckReply } from '../../bridge/families/app.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { MessageBoxOptions } from '../../platform/system/dialogs.ts';
import type { AppContext } from '../context.ts';
import { checkForUpdate, type UpdateOffer } from './check.ts';
import { downloadUpdate } from './download.ts';
import { applyUpdate, type StartProgram } from './installer.ts';
import type { UpdateManifest } from './manifest.ts';
import { isUpdateSourceSet, type UpdateSource } from './source.ts';

export interface UpdateContext extends Pick<AppContext, 'run' | 'broadcast' | 'messageBox'> {
  readonly source: UpdateSource;
  readonly platform: NodeJS.Platform;
  readonly startInstaller?: StartProgram;
  /** Asks every window to close; answers whether all have, and the application is about to end. */
  quit(): Promise<boolean>;
}

export interface Updates {
  /** The check that a person asks for: each outcome is told in a box, and answered once that is closed. */
  promptUpdateCheck(): Promise<UpdateCheckReply>;
  /** The check after a start, silent unless there is an update. Only an installed release looks by itself. */
  scheduleUpdateCheck(): void;
  /** To be called when the last window has gone: starts the installer that waits for it, if one does. */
  startPreparedInstaller(): Promise<void>;
}

const START_CHECK_DELAY_MS = 8000;
const DOWNLOAD_FOLDER = path.join(tmpdir(), 'kovi-reader-update');

export function createUpdates(ctx: UpdateContext): Updates {
  const { run, broadcast, messageBox } = ctx;
  const check = () => checkForUpdate(run.version, ctx.source);
  let installing: Promise<UpdateCheckReply> | null = null;
  let preparedInstaller: string | null = null;

  /** Completes when the person has closed the box. What can't be shown is still answered to the page. */
  async function tell(kind: MessageBoxOptions['kind'], message: string, detail: string): Promise<void> {
    await messageBox({ kind, message, detail, buttons: ['好'] }).catch((error) =>
      console.warn(`[update] ${messageOf(error)}`),
    );
  }

  async function askUpdate({ version, currentVersion, notes }: UpdateOffer): Promise<boolean> {
    const pressed = await messageBox({
      kind: 'info',
      title: '发现新版本',
      message: `发现新版本 ${version}（当前 ${currentVersion}）`,
      detail: `${notes && `${notes}\n\n`}下载并安装会关闭应用，安装完成后自动重新打开。`,
      buttons: ['下载并安装', '稍后'],
    });
    return pressed === 0;
  }

  async function installUpdate(manifest: UpdateManifest): Promise<UpdateCheckReply> {
    const { version } = manifest;
    if (!run.packaged) {
      await tell(
        'warning',
        '开发版不会安装更新',
        `当前是开发运行，检测到 ${version}。请用安装版验证更新流程，或用 --update-report 只看清单。`,
      );
      return { status: 'dev-skip', version };
    }
    if (!installing) {
      installing = prepare(manifest);
      void installing.then(({ status }) => {
        if (status === 'error') installing = null;
      });
    }
    return installing;
  }

  async function prepare(manifest: UpdateManifest): Promise<UpdateCheckReply> {
    const { version } = manifest;
    try {
      if (ctx.platform !== 'win32') throw new Error('自动更新目前只支持 Windows');
      broadcast('update:progress', { phase: 'download', version, received: 0, total: manifest.size });
      preparedInstaller = await downloadUpdate(manifest, DOWNLOAD_FOLDER, (received, total) => {
        broadcast('update:progress', { phase: 'download', version, received, total });
      });
      broadcast('update:progress', { phase: 'ready', version });
      // The page that asked gets its answer first.
      setImmediate(() => void closeForInstaller(version));
      return { status: 'installing', version };
    } catch (error) {
      await giveUp(version, messageOf(error));
      return { status: 'error', version, error: messageOf(error) };
    }
  }

  async function closeForInstaller(version: string): Promise<void> {
    if (await ctx.quit()) return;
    installing = null;
    await giveUp(version, '有窗口没有关闭，可能还有未保存的内容。处理好以后，请再次检查更新。');
  }

  async function giveUp(version: string, error: string): Promise<void> {
    preparedInstaller = null;
    broadcast('update:progress', { phase: 'error', version, error });
    await tell('error', '更新失败', error);
  }

  return {
    async promptUpdateCheck() {
      const result = await check();
      if (result.status === 'error') {
        await tell('error', '检查更新失败', result.error);
        return result;
      }
      if (result.status === 'latest') {
        await tell('info', '已是最新版本', `当前 ${run.version}`);
        return result;
      }
      return (await askUpdate(result)) ? installUpdate(result.manifest) : { ...result, deferred: true };
    },

    scheduleUpdateCheck() {
      if (!run.packaged || run.channel !== 'stable' || !isUpdateSourceSet(ctx.source)) return;
      const checkQuietly = async () => {
        const result = await check();
        if (result.status === 'available' && (await askUpdate(result))) await installUpdate(result.manifest);
      };
      setTimeout(() => {
        checkQuietly().catch((error) => console.warn(`[update] 启动检查失败：${messageOf(error)}`));
      }, START_CHECK_DELAY_MS).unref();
    },

    async startPreparedInstaller() {
      if (!preparedInstaller) return;
      try {
        await applyUpdate(preparedInstaller, ctx.startInstaller);
      } catch (error) {
        await tell('error', '更新失败', messageOf(error));
      }
    },
  };
}
