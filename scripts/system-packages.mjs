// The programs that come from the system and not from npm: which packages hold them, and installing them where
// that works without asking anyone (Debian and Ubuntu, as root or with a sudo that needs no password).
import { spawnSync } from 'node:child_process';
import { accessSync, constants, readFileSync } from 'node:fs';
import path from 'node:path';

/** The browser's engine without its windows, in which most tests run: it starts in half the time. */
export const ENGINE = 'chromium-headless-shell';

/** Per need: the packages by package manager, or the whole command on systems without one. */
const PACKAGES = {
  browser: {
    'apt-get': ['chromium', 'fonts-noto-cjk', 'zenity', 'bzip2'],
    dnf: ['chromium', 'google-noto-sans-cjk-fonts', 'zenity', 'bzip2'],
    pacman: ['chromium', 'noto-fonts-cjk', 'zenity', 'bzip2'],
    darwin: 'brew install --cask google-chrome',
    win32: 'winget install --id Google.Chrome',
  },
  tests: {
    'apt-get': ['xvfb', 'bzip2', ENGINE],
    dnf: ['xorg-x11-server-Xvfb', 'bzip2'],
    pacman: ['xorg-server-xvfb', 'bzip2'],
  },
};

const ON_UBUNTU = { chromium: 'chromium-browser', [ENGINE]: [] };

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
  const packages = PACKAGES[need][manager];
  const names = isUbuntu() ? packages.flatMap((name) => ON_UBUNTU[name] ?? name) : packages;
  return [...(isRoot ? [] : ['sudo']), ...INSTALL[manager], ...names];
}

function isUbuntu() {
  try {
    return /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'));
  } catch {
    return false;
  }
}

/** What the tests start, beside the browser. */
export function testPrograms() {
  return ['Xvfb', 'bzip2', ...(manager && installLine('tests').includes(ENGINE) ? [ENGINE] : [])];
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
