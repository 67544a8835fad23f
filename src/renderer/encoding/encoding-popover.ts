/**
 * What can be done about an encoding: read the file in another one, which changes nothing on the disk, or write a copy in
 * another one. The two have different consequences, so they stand apart and say so.
 */

import type { EncodingInfo, EncodingList } from '../../bridge/families/encoding.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import { fmtNum } from '../../core/text/format-numbers.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { FilePage } from '../shell/file-page.ts';
import { leftOutOf } from '../shell/left-out.ts';

export interface PopoverOf {
  readonly path: string;
  /** Null asks the main process. */
  readonly info: EncodingInfo | null;
  readonly anchor: HTMLElement;
  readonly title?: string | undefined;
}

export interface EncodingActions {
  /** Opens beside its anchor; closes when it is open there. */
  toggle(request: PopoverOf): Promise<void>;
  close(): void;
  changeEncoding(id: EncodingId, path: string): Promise<void>;
  transcodeTo(id: EncodingId, path: string): Promise<void>;
}

/**
 * One sheet and one popover serve every file and anchor, so what a request needs travels in its
 * arguments.
 */
export function createEncodingActions({
  koviReader,
  dialogs,
  state,
  leaving,
  keepStatus,
}: Pick<FilePage, 'koviReader' | 'dialogs' | 'state' | 'leaving' | 'keepStatus'>): EncodingActions {
  const { encoding } = koviReader;
  const sheet = element('div', {
    id: 'enc-popover',
    className: 'ui',
    role: 'dialog',
    ariaLabel: '文件编码',
    popover: 'manual',
    tabIndex: -1,
  });
  sheet.dataset.wheelOwner = '';
  document.body.append(sheet);
  const popover = createPopover(sheet);

  // The promise is kept, not its answer, so calls that overlap share one request. A failure
  // becomes two empty lists, and callers need no handling of their own.
  let lists: Promise<EncodingList> | null = null;
  const ensureEncodingLists = () => {
    lists ??= encoding.list().catch(() => ({ selectable: [], targets: [] }));
    return lists;
  };

  async function toggle({ path, info, anchor, title }: PopoverOf): Promise<void> {
    if (popover.anchor === anchor) {
      popover.close();
      return;
    }
    // Info handed in spares the question. An answer without `id` names no encoding, so nothing
    // opens.
    const answer = info ?? (await encoding.info(path).catch(mayFail));
    if (!answer || !('id' in answer)) return;
    const { selectable, targets } = await ensureEncodingLists();

    // Makes the click handler of an item. The popover closes first, because the action may go on
    // to ask or tell something in a dialog.
    const choose = (act: () => Promise<void>) => () => {
      popover.close();
      void act();
    };
    const item = (text: string, act: () => Promise<void>, isCurrent = false) => {
      const button = element('button', { type: 'button', className: 'enc-item' }, text);
      if (isCurrent) {
        button.ariaCurrent = 'true';
        button.prepend(element('span', {}, '✓ '));
      }
      button.addEventListener('click', choose(act));
      return button;
    };
    const { id, label, reason, confidence, searchSlow, searchReason, searchHint } = answer;
    // The first list keeps the current encoding and marks it, the second leaves it out: for a file
    // read as `utf8-bom`, that entry has a tick above and is missing below.
    popover.open(
      anchor,
      element('strong', {}, `${title ?? '当前'}：${label}`),
      element('p', {}, confidence === 'guess' ? `${reason}（推断，可能不准）` : reason),
      ...(searchSlow ? [element('p', {}, `搜索较慢：${searchReason}。${searchHint}。`)] : []),
      element('h2', {}, '以此编码重新打开（不改文件）'),
      ...selectable.map((choice) => {
        const isCurrent = choice.id === id;
        return item(choice.label, () => changeEncoding(choice.id, path), isCurrent);
      }),
      element('hr'),
      element('h2', {}, '转换并另存为新文件'),
      ...targets
        .filter((target) => target.id !== id)
        .map((target) => item(`转为 ${target.label}…`, () => transcodeTo(target.id, path))),
    );
    // With `tabIndex` -1 the sheet takes focus from script, though the Tab key doesn't stop at it.
    sheet.focus();
  }

  // Only the open file can have unsaved edits here, so for another path nobody is asked.
  async function changeEncoding(id: EncodingId, path: string): Promise<void> {
    // What is unsaved was made of the text as it reads now.
    if (isSameFilePath(path, state.file?.path) && !(await leaving.confirmLeave('切换编码'))) return;
    // A call that throws gets the shape of a refused one, so the check below covers both.
    const reply = await encoding.set(path, id).catch((error) => ({ error: messageOf(error) }));
    // A change comes to every window of the file, this one among them, by the same push.
    if (reply.error !== undefined) await dialogs.showAlert(`无法切换编码：${reply.error}`);
  }

  async function transcodeTo(id: EncodingId, path: string): Promise<void> {
    const { targets } = await ensureEncodingLists();
    // Where the lists could not be read, the bare id stands in for the label.
    const label = targets.find((target) => target.id === id)?.label ?? id;
    keepStatus(`正在转换为 ${label}…`);
    // Taken before the wait, as another file may be open by the time the copy is written.
    const leftOut = leftOutOf(state, path);
    const reply = await encoding.transcode(path, id).catch((error) => ({ error: messageOf(error) }));
    // Cleared whatever the outcome, and before a dialog that waits for the person.
    keepStatus('');
    // Three endings: an error is shown, a canceled conversion passes in silence, and a written
    // copy is reported with its path.
    if (reply.error !== undefined) {
      await dialogs.showAlert(`转换失败：${reply.error}`);
    } else if (!reply.canceled) {
      const { lines, lost, samples } = reply;
      // Samples "é" and "ñ" give "（如 é ñ）"; without samples the brackets go too.
      const such = samples.length > 0 ? `（如 ${samples.join(' ')}）` : '';
      const outcome =
        lost > 0
          ? `已转换为 ${label}，但有 ${lost} 个字符无法表示${such}，已写成 ?。\n原文件未改动，可改选其他编码重试。`
          : `已转换为 ${label}，共 ${fmtNum(lines)} 行。`;
      const sentences = [outcome, ...leftOut.map((each) => `${each}。`)].join('\n');
      await dialogs.showAlert(`${sentences}\n\n保存到：${reply.path}`);
    }
  }

  // `close` is handed out without its popover, so it must work when called on its own.
  return { toggle, close: popover.close, changeEncoding, transcodeTo };
}
