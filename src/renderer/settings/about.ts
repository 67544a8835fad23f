/**
 * The About page of the settings: which version runs, and a check for updates at once instead of at the next start. The
 * main process does all the work, with its own dialogs; here one line says how far it is, in every window.
 */

import type { UpdateCheckReply, UpdateProgressEvent } from '../../bridge/families/app.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { PageBase } from '../shell/base.ts';

export interface About {
  checkForUpdatesFromUi(): Promise<void>;
}

export function wireAbout({ koviReader, elements }: Pick<PageBase, 'koviReader' | 'elements'>): About {
  const { appVersion, update } = koviReader;
  if (appVersion) elements['about-version'].textContent = `版本 ${appVersion}`;

  const say = (text: string | null) => {
    if (text !== null) elements['about-update-state'].textContent = text;
  };

  async function checkForUpdatesFromUi(): Promise<void> {
    say('正在检查…');
    say(await update.check().then(outcomeOf, (error) => `检查失败：${messageOf(error)}`));
  }

  elements['about-check-update'].addEventListener('click', () => void checkForUpdatesFromUi());
  update.onProgress((event) => say(progressOf(event)));

  return { checkForUpdatesFromUi };
}

/** Null leaves the line as it is. */
export function outcomeOf({ status, version, error, deferred }: UpdateCheckReply): string | null {
  if (deferred) return `新版本 ${version} 已就绪，稍后可在「帮助」里重试`;
  switch (status) {
    case 'latest':
      return `已是最新版本（${version ?? ''}）`;
    case 'available':
      return `发现新版本 ${version}，按提示下载即可`;
    case 'installing':
      return `正在安装 ${version}…`;
    case 'dev-skip':
      return '开发版不安装更新（看清单可以，装请用安装版）';
    case 'error':
      return `检查失败：${error}`;
    default:
      return null;
  }
}

export function progressOf(event: UpdateProgressEvent): string | null {
  switch (event.phase) {
    case 'download': {
      const { version, received, total } = event;
      return `正在下载 ${version}… ${total > 0 ? Math.round((received / total) * 100) : 0}%`;
    }
    case 'ready':
      return `正在安装 ${event.version}…`;
    case 'error':
      return `更新失败：${event.error}`;
    default:
      return null;
  }
}
