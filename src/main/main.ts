/**
 * The entry of the main process. The browser that shows the windows takes longest to start, so it comes first; what
 * serves the pages is loaded while it does.
 */

import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { messageOf } from '../core/app/faults.ts';
import { getTheme } from '../core/paper/theme.ts';
import { startDesktop } from '../platform/desktop.ts';
import { findBrowser, whyNoBrowser } from '../platform/find-browser.ts';
import { detectDisplay, NO_DISPLAY_NOTICE } from '../platform/system/display.ts';
import { type Launch, takeInstanceLock } from '../platform/system/instance-lock.ts';
import { leaveUnusableTemporaryFolder } from '../platform/system/temporary-folder.ts';
import { prefsFileIn, readPrefs } from './app/prefs.ts';
import { keepPrivate } from './app/private-folder.ts';
import { applyChannel, detectChannel, readBuild } from './run-channel.ts';
import { reportFileFromArgv, writeUpdateReport } from './update/report.ts';
import { findUpdateSource } from './update/source.ts';

/** Ends a start that can't go on. A person reads the reason, so no stack stands around it. */
function stop(reason: string): never {
  console.error(reason);
  process.exit(1);
}

const { platform } = process;
leaveUnusableTemporaryFolder();

const build = readBuild(path.dirname(fileURLToPath(import.meta.url)));
const run = applyChannel(build, detectChannel(build));
const updateSource = findUpdateSource();

// The path of our own script is left out: it would be taken for a file to open.
const launch: Launch = { argv: [process.execPath, ...process.argv.slice(2)], cwd: process.cwd() };
const waiting = [launch];
let open = (next: Launch): void => {
  waiting.push(next);
};

keepPrivate(run.userDataDir, run.userDataNamed);
const lock = await takeInstanceLock(run.userDataDir, launch, (next) => open(next)).catch((error) =>
  stop(`不能使用数据文件夹 ${run.userDataDir}：${messageOf(error)}`),
);
if (!lock) process.exit(0);

const reportFile = reportFileFromArgv(launch.argv);
if (reportFile !== null) process.exit(await writeUpdateReport(reportFile, run.version, updateSource));

const browser = findBrowser();
if (!browser) stop(`${whyNoBrowser()}。`);

const display = detectDisplay();
if (display === 'headless') console.log(NO_DISPLAY_NOTICE);
const { bg: paper, dark } = getTheme(readPrefs(prefsFileIn(run.userDataDir)).theme);
const testMode = process.env.KOVI_SMOKE === '1' && !run.packaged;

const desktop = await startDesktop({
  browser,
  profileDir: path.join(run.userDataDir, 'browser'),
  pageDir: path.join(run.folder, 'page'),
  facts: { platform, channel: run.channel, appVersion: run.version, testMode },
  display,
  testDoor: testMode,
  title: '澄页阅读器',
  paper,
  dark,
  windowSize: { width: 1280, height: 860 },
}).catch((error) => stop(`不能启动浏览器 ${browser}：${messageOf(error)}`));
const { startApplication } = await import('./application.ts');
({ open } = startApplication({ desktop, run, lock, updateSource, platform }));
waiting.forEach(open);

// From now on there may be unsaved work in a window: no task that fails elsewhere takes it down.
process.on('unhandledRejection', (reason) => console.error(reason));
