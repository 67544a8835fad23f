/**
 * The encoding in the status line: by what the open text is read, how sure that is, and a warning when the page is full of
 * characters that could not be read. A file has one encoding for all windows; each follows the main process's word.
 */

import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import { type EncodingId, encodingBadgeText } from '../../core/text/encodings.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import type { EncodingActions } from './encoding-popover.ts';

/**
 * The share of characters on the screen above which a text counts as read wrongly. Some bad bytes may be in the file
 * itself; a wrong encoding shows many times as many.
 */
const GARBLED_THRESHOLD = 0.02;

export interface PopoverRequest {
  /** The open text when absent, as the others are what belongs to it. */
  readonly path?: string;
  readonly info?: EncodingInfo | null;
  readonly anchor?: HTMLElement;
  readonly title?: string;
}

export interface Encodings {
  openEncPopover(request?: PopoverRequest): Promise<void>;
  /** Reads a file otherwise, in every window; its bytes stay as they are. */
  changeEncoding(id: EncodingId, path?: string): Promise<void>;
  /** Writes a copy in another encoding. */
  transcodeTo(id: EncodingId, path?: string): Promise<void>;
}

export function wireEncodings(page: FilePage & { readonly text: TextMode }): Encodings {
  const { state } = page;
  const { textView } = page.text;
  const badge = page.elements['text-encoding'];

  function renderEncodingBadge(): void {
    const info = state.encoding;
    badge.hidden = info === null;
    if (!info) return;
    const isGarbled = textView.garbledRatio() > GARBLED_THRESHOLD;
    badge.textContent = encodingBadgeText(info, isGarbled);
    badge.classList.toggle('garbled', isGarbled);
    badge.classList.toggle('guessed', info.confidence === 'guess' && !isGarbled);
    const warning = '当前编码可能不对：页面上出现大量乱码字符，点击换一个编码试试';
    badge.title = [
      isGarbled ? warning : '',
      info.reason,
      info.searchSlow ? info.searchHint : '',
      isGarbled ? '' : '点击可切换编码或转换另存',
    ]
      .filter(Boolean)
      .join('　·　');
  }

  page.onChange(['encoding'], () => {
    renderEncodingBadge();
    // The first screen of a file is only there a moment later.
    const drawn = state.encoding;
    requestAnimationFrame(() => {
      if (drawn && drawn === state.encoding) renderEncodingBadge();
    });
  });

  let loading: Promise<EncodingActions> | null = null;
  const load = () => {
    loading ??= import('./encoding-popover.ts').then(({ createEncodingActions }) =>
      createEncodingActions(page),
    );
    return loading;
  };
  const pathOf = () => (state.file?.kind === 'text' ? state.file.path : undefined);

  const openEncPopover: Encodings['openEncPopover'] = async (request = {}) => {
    const { path = pathOf(), info = request.path ? null : state.encoding, anchor = badge, title } = request;
    if (path !== undefined) await (await load()).toggle({ path, info, anchor, title });
  };

  // A command, since the settings lead here as well: while the text is edited, the file lacks what is unsaved.
  page.commands.add({ 'file.encoding': () => void openEncPopover() });
  badge.addEventListener('click', () => page.commands.run('file.encoding'));
  page.onChange(['file'], () => {
    if (!pathOf()) void loading?.then(({ close }) => close());
  });

  return {
    openEncPopover,
    async changeEncoding(id, path = pathOf()) {
      if (path !== undefined) await (await load()).changeEncoding(id, path);
    },
    async transcodeTo(id, path = pathOf()) {
      if (path !== undefined) await (await load()).transcodeTo(id, path);
    },
  };
}
