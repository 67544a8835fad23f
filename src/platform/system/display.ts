/** Whether windows can be seen on this machine. */

/** Windows and macOS always have a screen; elsewhere the session names its display. */
export function detectDisplay(platform = process.platform, env = process.env): 'screen' | 'headless' {
  if (platform === 'win32' || platform === 'darwin') return 'screen';
  return env.DISPLAY || env.WAYLAND_DISPLAY ? 'screen' : 'headless';
}

export const NO_DISPLAY_NOTICE =
  '没有显示器（DISPLAY 和 WAYLAND_DISPLAY 都未设置）：窗口在后台运行，看不到界面。';
