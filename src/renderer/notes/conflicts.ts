/** What a person is asked when the annotations of a book were changed elsewhere, or can't be read. */

import type { MergeConflict } from '../../bridge/families/project.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { AnnotationConflict } from '../../core/project/annotation-writes.ts';
import type { Annotation as StoredAnnotation } from '../../core/project/annotations.ts';
import type { ReadState } from '../../core/project/stored-json.ts';
import type { ConflictActions } from '../shell/conflict-banner.ts';
import type { SavedAnnotations } from './saving.ts';
import type { AnnotationBridge } from './store.ts';

export interface ConflictContext {
  readonly path: string;
  readonly project: Pick<AnnotationBridge, 'saveConflictBackup'>;
  /** Asks in a banner, where a question takes the place of the one before. */
  ask(message: string, actions?: ConflictActions): void;
  readonly saved: SavedAnnotations;
  /** The banner can be answered after the book has gone: then nothing happens. */
  readonly closed: AbortSignal;
}

const UNREADABLE: Readonly<Partial<Record<ReadState, string>>> = {
  corrupted: '这本书的批注文件已损坏，读不出来；新的批注留在窗口里，文件修好后重载即可存入',
  collision: '这本书的批注文件里是另一个文件的批注，没有显示；移走它后重载，新的批注才能存入',
  unsupported: '这本书的批注来自更新的版本，可能显示不全；继续批注会先把原文件另存一份',
};

export function tellUnreadable({ ask, saved, closed }: ConflictContext, state: ReadState): void {
  const onReload = () => {
    if (!closed.aborted) void saved.load();
  };
  ask(UNREADABLE[state] ?? '', { onReload });
}

/** What the store calls them, and what a person can do about them. */
const REFUSALS: Readonly<Record<string, string>> = {
  'write-failed': '所在的文件夹写不进去，或者已不在原来的位置',
  'out-of-project': '这本书不在项目里',
  conflict: '其他窗口正在修改',
};

export function tellUnsaved({ ask, closed }: ConflictContext, error: string): void {
  if (closed.aborted) return;
  ask(`批注未落盘（${REFUSALS[error] ?? error}），本地已保留，下次修改时重试`);
}

export function askAboutConflict(context: ConflictContext, conflict: AnnotationConflict): void {
  const { saved, closed } = context;
  const { currentRev, currentList } = conflict;

  async function keepBoth(): Promise<void> {
    const failure = await backUp(context, differences(saved.unsaved, currentList));
    if (failure === null) await saved.keep();
    else ask(`冲突备份写入失败（${failure}），未合并项目数据，请重试或导出本地批注`);
  }

  const ask = (message: string) =>
    context.ask(message, {
      onReload() {
        if (!closed.aborted) void saved.reload();
      },
      onKeep() {
        if (!closed.aborted) void keepBoth();
      },
    });

  ask(
    `批注在其他窗口被修改（版本 ${currentRev}），本地 ${saved.list.length} 条 vs 远端 ${currentList.length} 条`,
  );
}

/** What a person wrote on marks that read differently by now. */
function differences(
  unsaved: readonly StoredAnnotation[],
  remote: readonly StoredAnnotation[],
): MergeConflict[] {
  return unsaved.flatMap((local) => {
    const originalId = String(local._conflictOf ?? local.id);
    const twin = remote.find((record) => record?.id === originalId);
    const differs = twin && JSON.stringify(twin) !== JSON.stringify(local);
    return differs ? [{ originalId, local, remote: twin }] : [];
  });
}

/** Why it failed; null when all is safe. */
async function backUp(
  { project, path }: ConflictContext,
  conflicts: MergeConflict[],
): Promise<string | null> {
  if (conflicts.length === 0) return null;
  try {
    const reply = await project.saveConflictBackup(path, conflicts);
    return reply.ok ? null : reply.error || '未知';
  } catch (error) {
    return messageOf(error);
  }
}
