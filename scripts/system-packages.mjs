// The programs that come from the system and not from npm: which packages hold them, and installing them where
// that works without asking anyone (Debian and Ubuntu, as root or with a sudo that needs no password).
import { spawnSync } from 'node:child_process';
import { accessSync, constants, readFileSync } from 'node:fs';
import path from 'node:path';

/** The browser's engine without its windows, in which most tests run: it starts in half the time. */
export const ENGINE = 'chromium-headless-shell';

/**
 * Per need: the packages by package manager, or the whole command on systems without one. A list stands for the first of
 * its packages that the system offers: relatives of Debian and Ubuntu differ there.
 */
const PACKAGES = {
  browser: {
    'apt-get': [['chromium', 'chromium-browser'], 'fonts-noto-cjk', 'zenity'],
    dnf: ['chromium', 'google-noto-sans-cjk-fonts', 'zenity'],
    pacman: ['chromium', 'noto-fonts-cjk', 'zenity'],
    darwin: 'brew install --cask google-chrome',
    win32: 'winget install --id Google.Chrome',
  },
  tests: {
    'apt-get': ['xvfb', 'bzip2', [ENGINE]],
    dnf: ['xorg-x11-server-Xvfb', 'bzip2'],
    pacman: ['xorg-server-xvfb', 'bzip2'],
  },
};

const INSTALL = {
  'apt-get': ['apt-get', 'install', '-y', '--no-install-recommends'],
  dnf: ['dnf', 'install', '-y'],
  pacman: ['pacman', '-S', '--noconfirm'],
};

const isRoot = process.getuid?.() === 0;
const manager = Object.keys(INSTALL).find(onPath);

export function onPath(program) {
  return (process.env.PATH ?? '').split(path.delimiter).some((folder) => {
    try {
      accessSync(path.join(folder, program), constants.X_OK);
      return folder !== '';
    } catch {
      return false;
    }
  });
}

/** The one line that installs what is needed, as a person would type it. */
export function installCommand(need) {
  const line = manager ? installLine(need).join(' ') : PACKAGES[need][process.platform];
  return line ?? '用系统的软件包管理器安装 Chromium（或用环境变量 KOVI_BROWSER 指定浏览器）';
}

function installLine(need) {
  const names = PACKAGES[need][manager].flatMap((name) => (Array.isArray(name) ? oneOf(name) : name));
  return [...(isRoot ? [] : ['sudo']), ...INSTALL[manager], ...names];
}

/** Before its first update the system knows of no package at all: then the family decides. */
function oneOf(names) {
  const offered = names.find(isOffered);
  if (offered || names.length === 1) return offered ?? [];
  return isLikeUbuntu() ? names.at(-1) : names[0];
}

function isOffered(name) {
  const env = { ...process.env, LC_ALL: 'C' };
  const { stdout } = spawnSync('apt-cache', ['policy', name], { env, encoding: 'utf8' });
  return /^ +Candidate: [^(]/m.test(stdout ?? '');
}

function isLikeUbuntu() {
  try {
    return /^ID(_LIKE)?=.*\bubuntu\b/m.test(readFileSync('/etc/os-release', 'utf8'));
  } catch {
    return false;
  }
}

/** What the tests start, beside the browser. They run without the engine where the system doesn't offer it. */
export function missingTestPrograms() {
  const missing = ['Xvfb', 'bzip2'].filter((program) => !onPath(program));
  return manager === 'apt-get' && !onPath(ENGINE) && isOffered(ENGINE) ? [...missing, ENGINE] : missing;
}

/** Whether we may install without a question to the person. */
export function canInstall() {
  return (
    manager === 'apt-get' && (isRoot || spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0)
  );
}

/** Installs through apt, showing its output; false when that failed. */
export function install(need) {
  const apt = (...args) => {
    // Another installation may be running on the machine: wait for its lock instead of failing.
    const line = [
      'env',
      'DEBIAN_FRONTEND=noninteractive',
      'apt-get',
      '-o',
      'DPkg::Lock::Timeout=300',
      ...args,
    ];
    const [program, ...rest] = isRoot ? line : ['sudo', '-n', ...line];
    return spawnSync(program, rest, { stdio: ['ignore', 'inherit', 'inherit'] }).status === 0;
  };
  // A failed update may still leave lists that are good enough.
  apt('update');
  const line = installLine(need);
  return apt(...line.slice(line.indexOf('install')));
}
