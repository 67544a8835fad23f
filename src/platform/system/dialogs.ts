/** The system's own dialogs, by whichever way this system has. None of them ever blocks the event loop. */
import type { SystemDialogs } from './dialog-types.ts';
import { HelperMissing } from './helper.ts';
import { kdialogDialogs } from './kdialog.ts';
import { macDialogs } from './macos-dialogs.ts';
import { windowsDialogs } from './windows-dialogs.ts';
import { zenityDialogs } from './zenity.ts';

export type * from './dialog-types.ts';

export function systemDialogs(
  platform = process.platform,
  desktop = process.env.XDG_CURRENT_DESKTOP,
): SystemDialogs {
  const ways = waysOf(platform, desktop);
  const ask = async <T>(show: (dialogs: SystemDialogs) => Promise<T>): Promise<T> => {
    for (const dialogs of ways) {
      try {
        return await show(dialogs);
      } catch (error) {
        if (!(error instanceof HelperMissing)) throw error;
      }
    }
    throw new Error(MISSING[platform] ?? MISSING_ON_LINUX);
  };
  return {
    openFile: (options) => ask((dialogs) => dialogs.openFile(options)),
    openFolder: (options) => ask((dialogs) => dialogs.openFolder(options)),
    saveFile: (options) => ask((dialogs) => dialogs.saveFile(options)),
    messageBox: (options) => ask((dialogs) => dialogs.messageBox(options)),
  };
}

const MISSING_ON_LINUX = '这台电脑上没有显示系统对话框的程序，请安装 zenity 或 kdialog 后再试';
const MISSING: Partial<Record<NodeJS.Platform, string>> = {
  win32: '找不到 PowerShell，无法显示系统对话框',
  darwin: '找不到 osascript，无法显示系统对话框',
};

function waysOf(platform: NodeJS.Platform, desktop: string | undefined): readonly SystemDialogs[] {
  if (platform === 'win32') return [windowsDialogs];
  if (platform === 'darwin') return [macDialogs];
  return /\bKDE\b/.test(desktop ?? '') ? [kdialogDialogs, zenityDialogs] : [zenityDialogs, kdialogDialogs];
}
