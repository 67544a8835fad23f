/** After lines have moved in a file, what is stored about reading it moves with them. */

import { messageOf } from '../../core/app/faults.ts';
import type { EditPlan } from '../../core/edit/operations.ts';
import { shiftFogRows, shiftNarrationEntry, shiftTextPosition } from '../../core/edit/shift.ts';
import type { FileRecords } from '../project/records.ts';
import type { ProjectStore } from '../project/store.ts';

type WriteAnswer = boolean | { readonly ok: boolean; readonly error?: string };

/** Answers what didn't succeed, in the person's words. One failure never stops the others. */
export async function shiftReadingData(records: FileRecords, plan: EditPlan): Promise<string[]> {
  const notes: string[] = [];

  async function shift<Data>(
    label: string,
    kind: 'positions' | 'fog' | 'narration',
    read: (store: ProjectStore, path: string) => Promise<Data | null>,
    moved: (data: Data) => Data,
    write: (store: ProjectStore, path: string, data: Data) => Promise<WriteAnswer>,
  ): Promise<void> {
    try {
      await records(kind, async (store, path) => {
        const before = await read(store, path);
        const after = before && moved(before);
        if (after === before) return;
        const answer = await write(store, path, after!);
        const { ok, error = '没有写入' } = typeof answer === 'boolean' ? { ok: answer } : answer;
        if (!ok) throw new Error(error);
      });
    } catch (error) {
      notes.push(`${label}：${messageOf(error)}`);
    }
  }

  await shift(
    '续读位置',
    'positions',
    (store, path) => store.readPosition(path),
    (place) => shiftTextPosition(place, plan),
    (store, path, place) => store.writePosition(path, place),
  );
  await shift(
    '迷雾进度',
    'fog',
    (store, path) => store.readFog(path),
    (rows) => shiftFogRows(rows, plan),
    (store, path, rows) => store.writeFog(path, rows),
  );
  await shift(
    '听书位置',
    'narration',
    (store, path) => store.readNarration(path),
    (at) => shiftNarrationEntry(at, plan),
    (store, path, at) => store.writeNarration(path, at),
  );
  return notes;
}
