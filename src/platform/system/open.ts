/** Shows a folder in the system's file manager, and an address in the browser or mail program of the person. */

import { spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { mayFail } from '../../core/app/faults.ts';

/** How long a program that keeps running is waited for; by then it has opened what it was given. */
const SETTLED_MS = 3000;

const SCHEMES = ['http:', 'https:', 'mailto:'];

/** Fails when there is no such folder, or when the system has nothing to show it with. */
export async function openFolderInSystem(folder: string, platform = process.platform): Promise<void> {
  const absolute = path.resolve(folder);
  const found = await stat(absolute).catch(mayFail);
  if (!found?.isDirectory()) throw new Error(`文件夹不存在：${absolute}`);
  const program = platform === 'win32' ? 'explorer.exe' : opener(platform);
  await start(program, [absolute]);
}

/** Takes web and mail addresses only; any other scheme might start a program. */
export async function openAddressInSystem(address: string, platform = process.platform): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url || !SCHEMES.includes(url.protocol)) throw new Error(`只能打开网页和邮件地址：${address}`);
  // The file manager reads commas in an address as its own switches.
  if (platform === 'win32') await start('rundll32.exe', ['url.dll,FileProtocolHandler', url.href]);
  else await start(opener(platform), [url.href]);
}

const opener = (platform: NodeJS.Platform) => (platform === 'darwin' ? 'open' : 'xdg-open');

/** The program outlives us: the person goes on using what it opened. */
function start(program: string, args: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, SETTLED_MS);
    const settle = (failure?: string) => {
      clearTimeout(timer);
      if (failure) reject(new Error(failure));
      else resolve();
    };
    child.once('error', () => settle(`系统里没有 ${program}，无法打开`));
    // The file manager of Windows ends with code 1 also when all went well.
    child.once('exit', (code) =>
      settle(code && program !== 'explorer.exe' ? `系统没有能打开它的程序（${program}）` : undefined),
    );
    child.unref();
  });
}
