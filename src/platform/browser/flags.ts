/** The browser's command line. Each launch on one profile repeats the first one's, or it would not be taken over. */
import { hasGraphicsDevice, isOnWayland } from '../system/display.ts';
import type { DesktopOptions } from '../types.ts';

const ALWAYS = [
  // The control connection runs over two pipes that only we hold: no port is open.
  '--remote-debugging-pipe',
  // The browser would end with its last window, and a launch at that moment would become one without an owner.
  '--keep-alive-for-test',
  // The system's key ring would ask for its password before the first page loads.
  '--password-store=basic',
  '--use-mock-keychain',
  '--class=kovi-reader',
  // Keeps away the browser's bars about its switches, missing keys and unsupported systems.
  '--test-type',
  '--no-first-run',
  '--no-default-browser-check',
  // After a crash it would offer to restore its windows.
  '--hide-crash-restore-bubble',
  // It reaches nobody. Accounts, updates and models that its maker has it ask for would tell when somebody reads. Behind a
  // proxy that one would look up the names.
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--no-proxy-server',
  // Those that a system installs for everybody would read what our pages show. The plain switch against all of them also ends
  // the browser with its last window.
  '--disable-extensions-except=',
  // The first page would wait for a process for the network, over which next to nothing comes.
  '--enable-features=NetworkServiceInProcess2',
  // No foreign document ever loads, so our first page may take over the process of the blank one.
  '--disable-site-isolation-trials',
  '--autoplay-policy=no-user-gesture-required',
  // A minimised or covered window goes on reading aloud, and saves in time.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
];

/** By it some browsers pass over the switch against extensions. */
const IGNORES_SWITCH = 'DisableDisableExtensionsExceptCommandLineSwitch';

const HEADLESS = ['--headless=new', '--screen-info={1600x1000}'];
/** The address bar of a window that nobody sees would load pages of its own, at more cost than the application's start. */
const ADDRESS_BAR = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'];

export function browserFlags(options: DesktopOptions): readonly string[] {
  const { width, height } = options.windowSize;
  const isHeadless = options.display === 'headless';
  return [
    ...ALWAYS,
    `--user-data-dir=${options.profileDir}`,
    `--window-size=${width},${height}`,
    // Of several such switches only the last one counts.
    `--disable-features=${[IGNORES_SWITCH, ...(isHeadless ? ADDRESS_BAR : [])].join(',')}`,
    ...(isHeadless ? HEADLESS : []),
    ...(options.testDoor ? ['--remote-debugging-port=0'] : []),
    ...(options.dark ? ['--force-dark-mode'] : []),
    // From a terminal "as administrator" it would start itself anew with fewer rights, and our pipes would lead nowhere.
    ...(process.platform === 'win32' ? ['--do-not-de-elevate'] : []),
    // Without a graphics device: saves the search for one, and a process that draws without it.
    ...(hasGraphicsDevice() ? [] : ['--disable-gpu', ...(isOnWayland() ? [] : ['--in-process-gpu'])]),
    // The browser's own sandbox can't run as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}

/** A window without address bar and tabs. */
export const showing = (address: string) => `--app=${address}`;
