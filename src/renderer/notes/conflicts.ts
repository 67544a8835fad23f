/** What a person is asked when the annotations of a book were changed elsewhere, or can't be read. */

import type { MergeConflict } from '../../bridge/families/project.ts';
import type { AnnotationConflict } from '../../core/project/annotation-writes.ts';
import type { Annotation as StoredAnnotation } from '../../core/project/annotations.ts';
import { messageOf, type ReadState } from '../../core/project/json.ts';
import type { ConflictBanner } from '../shell/conflict-banner.ts';
import type { SavedAnnotations } from './saving.ts';
import type { AnnotationBridge } from './store.ts';

export interface ConflictContext {
  readonly path: string;
  readonly project: Pick<AnnotationBridge, 'mergeAnnotations' | 'saveConflictBackup'>;
  readonly banner: Pick<ConflictBanner, 'showConflictBanner'>;
  readonly saved: SavedAnnotations;
  /** The banner can be answered after the book has gone: then nothing happens. */
  readonly closed: AbortSignal;
}

const UNREADABLE: Readonly<Partial<Record<ReadState, string>>> = {
  corrupted: '这本书的批注文件已损坏，读不出来；新的批注留在窗口里，文件修好后重载即可存入',
  collision: '这本书的批注文件里是另一个文件的批注，没有显示；移走它后重载，新的批注才能存入',
  unsupported: '这本书的批注来自更新的版本，可能显示不全；继续批注会先把原文件另存一份',
};

export function tellUnreadable({ banner, saved, closed }: ConflictContext, state: ReadState): void {
  const onReload = () => {
    if (!closed.aborted) void saved.load();
  };
  banner.showConflictBanner(UNREADABLE[state] ?? '', { onReload });
}

export function askAboutConflict(context: ConflictContext, conflict: AnnotationConflict): void {
  const { path, project, banner, saved, closed } = context;
  const { currentRev, currentList } = conflict;
  const onReload = () => {
    if (!closed.aborted) void saved.reload();
  };

  async function keepBoth(): Promise<void> {
    const failure = await backUp(context, differences(saved.list, currentList));
    if (failure !== null) {
      banner.showConflictBanner(`冲突备份写入失败（${failure}），未合并项目数据，请重试或导出本地批注`);
      return;
    }
    const reply = await saved.merge((local) =>
      project.mergeAnnotations(path, currentList, currentRev, local),
    );
    if (reply.ok) return;
    if (reply.conflict) {
      banner.showConflictBanner(`远端再次变更（版本 ${reply.currentRev}），请重新加载后再处理`, { onReload });
    } else {
      banner.showConflictBanner(`合并写入失败：${reply.error || '未知'}`);
    }
  }

  banner.showConflictBanner(
    `批注在其他窗口被修改（版本 ${currentRev}），本地 ${saved.list.length} 条 vs 远端 ${currentList.length} 条`,
    {
      onReload,
      onKeep: () => {
        if (!closed.aborted) void keepBoth();
      },
    },
  );
}

/** Records that both sides have and that read differently. */
function differences(
  local: readonly StoredAnnotation[],
  remote: readonly StoredAnnotation[],
): MergeConflict[] {
  const twins = new Map(remote.map((record) => [record?.id, record]));
  return local.flatMap((record) => {
    const twin = twins.get(record?.id);
    const differs = twin && JSON.stringify(twin) !== JSON.stringify(record);
    return differs ? [{ originalId: record.id, local: record, remote: twin }] : [];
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
