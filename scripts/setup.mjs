// Brings a fresh clone to where it can run: packages, build, browser. Every step first looks whether there is
// anything to do, so on a machine that is set up this costs a few milliseconds. Needs nothing but Node.js.
import { spawnSync } from 'node:child_process';
import { readdirSync, statSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const inRoot = (name) => path.join(root, name);

/** A reason to stop that the person can do something about: shown as it stands, without a stack. */
export class SetupError extends Error {}

/** Runs `main`; a SetupError ends the process with its message alone. */
export async function run(main) {
  try {
    await main();
  } catch (error) {
    if (!(error instanceof SetupError)) throw error;
    console.error(error.message);
    process.exitCode = 1;
  }
}

/** Modification time in milliseconds; 0 for what does not exist. */
const modified = (file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Installs the packages when they are missing or older than the lock file. */
export function ensurePackages() {
  const installed = inRoot('node_modules/.package-lock.json');
  if (modified(installed) >= modified(inRoot('package-lock.json'))) return;
  console.log('正在安装依赖包（npm ci）…');
  // Under npm, the very npm that runs us; the build and the tests need the development packages in any case.
  const npm = process.env.npm_execpath;
  const args = ['ci', '--include=dev', '--ignore-scripts', '--no-fund', '--no-audit'];
  const options = { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] };
  const done = npm?.endsWith('.js')
    ? spawnSync(process.execPath, [npm, ...args], options)
    : spawnSync('npm', args, { ...options, shell: process.platform === 'win32' });
  if (done.status !== 0) throw new SetupError('依赖包没有装好，请检查网络后在项目文件夹里运行：npm ci');
  const now = new Date();
  utimesSync(installed, now, now);
}

/** Builds the application when a source is newer than the last build. */
export function ensureBuild() {
  if (newestSource() < modified(inRoot('dist/.built'))) return;
  const done = spawnSync(process.execPath, [inRoot('scripts/build.mjs')], {
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  if (done.status !== 0) throw new SetupError('构建失败，原因见上。');
}

function newestSource() {
  const single = [
    'package.json',
    'package-lock.json',
    'scripts/build.mjs',
    'scripts/pdf-worker.mjs',
    'scripts/wat.mjs',
  ];
  return Math.max(...single.map((name) => modified(inRoot(name))), newestBelow(inRoot('src')));
}

/** Folders count too: a source that was removed or renamed shows only there. */
function newestBelow(folder) {
  let newest = modified(folder);
  // With the types of the entries, with resolved paths or recursive, the listing takes twice as long.
  for (const name of readdirSync(folder)) {
    if (name.endsWith('.test.ts')) continue;
    const entry = `${folder}/${name}`;
    // No folder of ours has a dot in its name.
    newest = Math.max(newest, name.includes('.') ? modified(entry) : newestBelow(entry));
  }
  return newest;
}

/** Makes sure that a browser can show the windows; needs the build, which holds the list of browsers. */
export async function ensureBrowser() {
  const { findBrowser, whyNoBrowser } = await import('../dist/find-browser.js');
  if (findBrowser()) return;
  if (process.env.KOVI_BROWSER) {
    throw new SetupError(`KOVI_BROWSER 指定的浏览器不存在或不能运行：${process.env.KOVI_BROWSER}`);
  }
  await ensureSystemPackages(whyNoBrowser(), 'browser', () => findBrowser() !== null);
}

/** For the tests: a virtual display, for what a headless browser cannot show, a fast engine, and what packs voices. */
export async function ensureTestPrograms() {
  if (process.platform !== 'linux') return;
  const { missingTestPrograms } = await import('./system-packages.mjs');
  const missing = missingTestPrograms();
  const isReady = () => missingTestPrograms().length === 0;
  if (missing.length > 0) await ensureSystemPackages(`测试需要 ${missing.join('、')}`, 'tests', isReady);
}

async function ensureSystemPackages(reason, need, isReady) {
  // Looks around on the machine, which no start has time for that needs nothing.
  const { canInstall, install, installCommand } = await import('./system-packages.mjs');
  const command = installCommand(need);
  if (canInstall()) {
    console.log(`${reason}，正在安装：${command}`);
    if (install(need) && isReady()) return;
    throw new SetupError(`安装没有成功，请手动运行：${command}`);
  }
  throw new SetupError(`${reason}，请先运行：${command}`);
}
