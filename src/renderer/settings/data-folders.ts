/** The settings page that lists the folders to which the application writes, with their sizes. */

import type { AppPathRow, OpenPathReply } from '../../bridge/families/app.ts';
import { messageOf } from '../../core/app/faults.ts';
import { folderSize } from '../../core/text/format-numbers.ts';
import { element } from '../dom/element.ts';
import type { PageBase } from '../shell/base.ts';

/**
 * Resolves also when the listing fails, since the failure ends up in the status line; a caller may
 * drop the promise.
 */
export type RefreshDataPaths = () => Promise<void>;

export function createDataPaths({
  koviReader,
  elements,
}: Pick<PageBase, 'koviReader' | 'elements'>): RefreshDataPaths {
  const { appPaths } = koviReader;
  const say = (text: string) => {
    elements['dp-status'].textContent = text;
  };
  /** Sizes take a while to count: only the answer to the latest question shows. */
  let latest = 0;

  // A request that fails is turned into the shape of a refusal, so both end in one sentence after
  // the row's label. Success empties the line.
  async function open({ id, label }: AppPathRow): Promise<void> {
    const reply = await appPaths.open(id).catch((error) => ({ ok: false as const, error: messageOf(error) }));
    say(reply.ok ? '' : `${label}：${refusalOf(reply)}`);
  }

  return async () => {
    // With two calls under way the first holds 1 while `latest` is 2, so both its rows and its
    // error are dropped, whichever answer comes first.
    const asked = ++latest;
    elements['dp-rows'].replaceChildren();
    say('正在统计…');
    try {
      const { rows, notes } = await appPaths.list();
      if (asked !== latest) return;
      say('');
      elements['dp-rows'].replaceChildren(...rows.map((row) => dataPathRow(row, () => void open(row))));
      elements['dp-notes'].textContent = notes.join('\n');
    } catch (error) {
      if (asked === latest) say(`读取失败：${messageOf(error)}`);
    }
  };
}

/**
 * An unknown code shows as it stands. `||` rather than `??`, so that an empty reason or code also
 * gives way to the general words.
 */
function refusalOf({ error, reason }: Extract<OpenPathReply, { ok: false }>): string {
  if (error === 'not-exist') return '目录还不存在';
  if (error === 'no-path') return reason || '这个目录当前不适用';
  if (error === 'unknown-id') return '未知条目';
  return error || '打开失败';
}

function dataPathRow(row: AppPathRow, onOpen: () => void): HTMLElement {
  const line = (className: string, ...content: readonly (Node | string)[]) =>
    element('p', { className }, ...content);
  // An empty size text adds no span at all. A count that was cut short is a lower bound, hence the
  // ≥.
  const size = folderSize(row.sizeBytes);
  const sizeText = element('span', {}, `  ${row.sizeTruncated ? '≥ ' : ''}${size}`);
  const label = row.exists ? '打开' : '尚未创建';
  // The label follows `exists`, the lock follows `openable`: two flags that needn't agree.
  const button = element('button', { type: 'button', disabled: !row.openable, onclick: onOpen }, label);
  const box = element(
    'div',
    { className: 'settings-jump' },
    line('sj-title', row.label, ...(size ? [sizeText] : [])),
    line('sj-note sj-path', row.path ?? row.reason ?? '不适用'),
    line('sj-note', row.note),
    line('sj-note', `· ${row.deletable}`),
    line('sj-actions', button),
  );
  box.dataset.pathId = row.id;
  return box;
}
