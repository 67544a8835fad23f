/** Editing a file in place: the lines that a page edits, the save, and its end before the time. */

import { obstacleAt } from '../../bigfile/new-file.ts';
import type {
  EditLoadCode,
  EditLoadFailure,
  EditWindowReply,
  EditWindowRequest,
} from '../../bridge/families/edit.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { canEncodeTo, labelOf } from '../../core/text/encodings.ts';
import type { FileRegistry } from '../files/open-files.ts';
import { registerCellChannels } from './cells.ts';
import { readEditWindow } from './edit-window.ts';
import { takeUpGrowth } from './growth.ts';
import { createSaves, type SavesContext, whyNotEditable, whyNotNow } from './in-place.ts';
import { OBSTACLES } from './refusal.ts';
import { writerOf } from './writers.ts';

export interface EditContext extends Omit<SavesContext, 'registry'> {
  readonly handlers: Pick<Handlers, 'handle'>;
}

/** Answers what is to be awaited before the application ends. */
export function registerEditChannels(ctx: EditContext, registry: FileRegistry): () => Promise<void> {
  const { handle } = ctx.handlers;
  const saves = createSaves({ ...ctx, registry });

  async function load(path: string, request: EditWindowRequest): Promise<EditWindowReply> {
    if (!path) return failure('bad-request', '缺少文件路径');
    if (!registry.isOpen(path)) return failure('not-open', '文件尚未打开或已关闭');
    const refusal = whyNotEditable(registry.sessionFor(path));
    if (refusal) return failure('not-editable', refusal);
    const obstacle = await obstacleAt(path);
    if (obstacle) return failure('not-editable', `${OBSTACLES[obstacle]}，不能编辑`);
    // Whoever has lines already waits for the others.
    if (!request.encoding && !registry.sessionFor(path).index.complete) {
      return failure('index-not-ready', '索引尚未建完，请稍候再进入编辑');
    }
    if (!(await takeUpGrowth(registry, path))) {
      return failure('stamp-mismatch', '文件已被其他程序修改，请先刷新（Ctrl+R）再编辑');
    }
    const { index, stamp, encoding: own } = registry.sessionFor(path);
    const { encoding = own } = request;
    if (!canEncodeTo(encoding)) {
      return failure('not-editable', `不能以 ${labelOf(encoding)} 编码保存修改。请先把文件转成 UTF-8`);
    }
    // Whoever has lines already learns it from the save.
    const reason = request.encoding ? undefined : whyNotNow(await writerOf(index.fd!));
    if (reason !== undefined) return failure('not-editable', reason);
    const window = index.readAs(encoding, () => readEditWindow(index, request));
    return window.ok ? { ...window, path, encoding, stamp } : window;
  }

  handle('book:edit-load', async (_page, { path, ...request }) => {
    try {
      return await load(path, request);
    } catch (error) {
      return failure('internal', sentenceOf(error));
    }
  });
  registerCellChannels(ctx, registry, saves);
  handle('book:save-in-place', (page, request) => saves.save(page, request));
  handle('book:save-cancel', (_page, { path }) => {
    if (!path) return { ok: false, error: '缺少文件路径' };
    return saves.cancel(path) ? { ok: true } : { ok: false, error: '该文件没有正在进行的保存' };
  });
  return saves.end;
}

function failure(code: EditLoadCode, error: string): EditLoadFailure {
  return { ok: false, code, error };
}
