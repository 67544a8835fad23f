/** Keeps windows on their screens: where one opens and how large it is are only wishes. */
import { mayFail } from '../../core/app/faults.ts';
import type { Session } from '../browser/connection.ts';
import type { Bounds } from '../types.ts';

/** The room that bars and docks leave on each screen, the first one's first. Empty where the browser doesn't know. */
export async function roomOnScreens(browser: Session): Promise<readonly Bounds[]> {
  const known = await browser.call('Emulation.getScreenInfos').catch(mayFail);
  return (known?.screenInfos ?? []).map(({ availLeft, availTop, availWidth, availHeight }) => ({
    left: availLeft,
    top: availTop,
    width: availWidth,
    height: availHeight,
  }));
}

/** The room on the screen on which the window's corner is. */
export const roomOf = ({ left, top }: Bounds, rooms: readonly Bounds[]): Bounds | undefined =>
  rooms.find(
    (room) =>
      left >= room.left && left < room.left + room.width && top >= room.top && top < room.top + room.height,
  );

/** The wish, made smaller and moved as far as needed to lie on the screen on which its corner is. */
export function fitOnScreen(wish: Bounds, rooms: readonly Bounds[]): Bounds {
  const room = roomOf(wish, rooms) ?? rooms[0];
  if (!room) return wish;
  const [width, height] = [Math.min(wish.width, room.width), Math.min(wish.height, room.height)];
  return {
    left: Math.max(room.left, Math.min(wish.left, room.left + room.width - width)),
    top: Math.max(room.top, Math.min(wish.top, room.top + room.height - height)),
    width,
    height,
  };
}
