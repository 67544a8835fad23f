/** After lines have moved in a file, what is stored about reading it moves with them. */

import type { EditPlan } from '../../core/edit/operations.ts';
import { shiftFogRows, shiftNarrationEntry, shiftTextPosition } from '../../core/edit/shift.ts';
import { messageOf } from '../../core/project/json.ts';
import type { ProjectStore } from '../project/store.ts';

export type ReadingData = Pick<
  ProjectStore,
  'readPosition' | 'writePosition' | 'readFog' | 'writeFog' | 'readNarration' | 'writeNarration'
>;

type WriteAnswer = boolean | { readonly ok: boolean; readonly error?: string };

/** Answers what didn't succeed, in the person's words. One failure never stops the others. */
export async function shiftReadingData(store: ReadingData, path: string, plan: EditPlan): Promise<string[]> {
  const notes: string[] = [];

  async function shift<Data>(
    label: string,
    read: (path: string) => Promise<Data | null>,
    moved: (data: Data) => Data,
    write: (path: string, data: Data) => Promise<WriteAnswer>,
  ): Promise<void> {
    try {
      const before = await read(path);
      const after = before && moved(before);
      if (after === before) return;
      const answer = await write(path, after!);
      const { ok, error = '没有写入' } = typeof answer === 'boolean' ? { ok: answer } : answer;
      if (!ok) throw new Error(error);
    } catch (error) {
      notes.push(`${label}：${messageOf(error)}`);
    }
  }

  await shift('续读位置', store.readPosition, (place) => shiftTextPosition(place, plan), store.writePosition);
  await shift('迷雾进度', store.readFog, (rows) => shiftFogRows(rows, plan), store.writeFog);
  await shift('听书位置', store.readNarration, (at) => shiftNarrationEntry(at, plan), store.writeNarration);
  return notes;
}
