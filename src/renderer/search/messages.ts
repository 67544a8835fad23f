/** What has become of files that were written, as a person reads it. */

import type { SaveAsReply } from '../../bridge/families/replies.ts';
import { messageOf } from '../../core/project/json.ts';

/** Characters that the file's encoding doesn't have are told, wherever a success is. */
export function lostNote({ lost = 0 }: { readonly lost?: number }): string {
  return lost > 0 ? `，有 ${lost} 个字符无法表示，已写成 ?` : '';
}

interface Outcome<Figures> {
  readonly canceled: string;
  /** What stands before the reason. */
  readonly failed: string;
  readonly done: (reply: Figures & { readonly path: string }) => string;
}

/** Asks for a new file and answers with the sentence that tells the outcome, also when the request itself fails. */
export async function outcomeOf<Figures extends object>(
  ask: Promise<SaveAsReply<Figures>>,
  { canceled, failed, done }: Outcome<Figures>,
): Promise<string> {
  const reply: SaveAsReply<Figures> = await ask.catch((error) => ({ error: messageOf(error) }));
  if (reply.error !== undefined) return `${failed}：${reply.error}`;
  return reply.canceled ? canceled : done(reply);
}
