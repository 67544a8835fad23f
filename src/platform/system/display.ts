/** How windows can be shown on this machine. */
import { existsSync } from 'node:fs';

/** Windows and macOS always have a screen; elsewhere the session names its display. */
export function detectDisplay(platform = process.platform, env = process.env): 'screen' | 'headless' {
  if (platform === 'win32' || platform === 'darwin') return 'screen';
  return env.DISPLAY || env.WAYLAND_DISPLAY ? 'screen' : 'headless';
}

/** Where the graphics devices of Linux are found, those of its virtual machines included. */
const GRAPHICS_DEVICES = ['/dev/dri', '/dev/nvidiactl', '/dev/mali0', '/dev/dxg'];

/** Whether something draws faster than the processor does. Windows and macOS decide that by themselves. */
export function hasGraphicsDevice(platform = process.platform, exists = existsSync): boolean {
  return platform !== 'linux' || GRAPHICS_DEVICES.some(exists);
}

/** There a browser that draws in its main process never comes to its end. */
export const isOnWayland = (env = process.env) => Boolean(env.WAYLAND_DISPLAY);

export const NO_DISPLAY_NOTICE =
  '没有显示器（DISPLAY 和 WAYLAND_DISPLAY 都未设置）：窗口在后台运行，看不到界面。';
