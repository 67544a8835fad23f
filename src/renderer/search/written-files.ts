/** What has become of files that were written, as a person reads it. */

import type { SaveAsReply } from '../../bridge/families/replies.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { Messages } from '../shell/messages.ts';

/** Characters that the file's encoding doesn't have are told, wherever a success is. */
export function lostNote({ lost = 0 }: { readonly lost?: number }): string {
  return lost > 0 ? `，有 ${lost} 个字符无法表示，已写成 ?` : '';
}

interface Words<Figures> {
  readonly working: string;
  readonly canceled: string;
  /** What stands before the reason. */
  readonly failed: string;
  readonly done: (reply: Figures & { readonly path: string }) => string;
}

/**
 * Tells of a new file while it is asked for and written, also when the request itself fails. That may take minutes:
 * whoever comes back then still finds what has become of it, and where it is.
 */
export async function tellOutcome<Figures extends object>(
  { showStatus, keepStatus }: Pick<Messages, 'showStatus' | 'keepStatus'>,
  ask: Promise<SaveAsReply<Figures>>,
  { working, canceled, failed, done }: Words<Figures>,
): Promise<void> {
  keepStatus(working);
  const reply: SaveAsReply<Figures> = await ask.catch((error) => ({ error: messageOf(error) }));
  if (reply.error !== undefined) keepStatus(`${failed}：${reply.error}`);
  else if (reply.canceled) showStatus(canceled);
  else keepStatus(done(reply));
}
