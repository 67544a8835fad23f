/**
 * The size and the number of lines of the open text, for the status line; of a large one also how far it has been counted.
 * The exact count comes by two ways, as an answer and as a push; the first one counts. Another comes when some window has
 * read what was appended.
 */

import type { KoviReader } from '../../../bridge/api.ts';
import { mayFail } from '../../../core/app/faults.ts';
import { fileSize, fmtNum } from '../../../core/text/format-numbers.ts';
import type { Messages } from '../messages.ts';
import type { TextFile } from '../open-file.ts';
import type { HearsNews } from './news.ts';

const INDEX_BAR_DELAY_MS = 150;

export interface IndexStatus {
  /** Begins anew with the file that was just opened. */
  follow(file: TextFile): void;
  /** So many lines has the file; its size only where it may be another one. */
  counted(file: TextFile, lines: number, bytes?: number): void;
  readonly hears: HearsNews;
}

interface Timings {
  readonly ms: number;
  readonly memoryBytes: number;
}

export interface IndexStatusContext extends Pick<Messages, 'describeFile' | 'showStatus' | 'keepStatus'> {
  readonly koviReader: { readonly bigfile: Pick<KoviReader['bigfile'], 'lineCount'> };
  readonly elements: { readonly 'text-index': { readonly style: { width: string; opacity: string } } };
  /** For what would bring lines under a pointer that marks text. */
  readonly whenLetGo: (act: () => void) => void;
  /** Gives the count to everything that shows lines. */
  readonly onExactCount: (count: number, file: TextFile) => void;
  /** The formatted rows on the screen; null while the file's own lines are shown. */
  readonly jsonRows: () => number | null;
}

export function createIndexStatus(page: IndexStatusContext): IndexStatus {
  const { koviReader, describeFile } = page;
  const bar = page.elements['text-index'].style;
  /** How many lines so many bytes have; null until they are counted. */
  let counted: { readonly lines: number; readonly bytes: number } | null = null;
  let isBarShown = false;
  let currentIndexBarTimer: ReturnType<typeof setTimeout> | undefined;
  /** The file's size, which may have changed since it was opened. */
  let bytes = 0;

  function showBar(isShown: boolean): void {
    isBarShown = isShown;
    bar.opacity = isShown ? '1' : '0';
  }

  function finishIndexStatus(lines: number, timings?: Timings): void {
    const effort = timings
      ? ` · 索引 ${Math.round(timings.ms)}ms / ${Math.round(timings.memoryBytes / 1024)}KB`
      : '';
    describeFile(`${fileSize(bytes)} · ${fmtNum(lines)} 行${effort}`);
    const jsonRows = page.jsonRows();
    if (jsonRows !== null) page.showStatus(`JSON 模式 · ${fmtNum(jsonRows)} 行`);
  }

  function finish(file: TextFile, lines: number, size = bytes, timings?: Timings): void {
    if (lines === counted?.lines && size === counted.bytes) return;
    const count = { lines, bytes: size };
    counted = count;
    bytes = size;
    clearTimeout(currentIndexBarTimer);
    const wasSilent = !isBarShown;
    bar.width = '100%';
    showBar(false);
    page.whenLetGo(() => {
      if (count === counted && !file.closed.aborted) page.onExactCount(lines, file);
    });
    finishIndexStatus(lines, wasSilent ? undefined : timings);
  }

  /** The push follows in any case. */
  async function ask(file: TextFile): Promise<void> {
    const { count, exact, filtered, total, rows } = await koviReader.bigfile.lineCount(
      file.path,
      file.rowsName,
    );
    if (file.closed.aborted || counted !== null) return;
    const lines = filtered ? total : count;
    if (exact) {
      if (lines !== undefined) finish(file, lines);
      return;
    }
    // Others were in force by then. Who hears of them only now follows the file anew.
    if (rows && file.rowsName?.rows === rows.id) await ask(file);
    else if (rows) file.rowsAre(rows);
  }

  return {
    counted: finish,
    hears: {
      'bigfile:index-progress'(_file, { indexedBytes, totalBytes }) {
        bytes = totalBytes;
        if (!isBarShown) return;
        const percent = totalBytes > 0 ? (indexedBytes / totalBytes) * 100 : 0;
        bar.width = `${percent.toFixed(1)}%`;
        describeFile(`${fileSize(totalBytes)} · 索引 ${Math.round(percent)}%`);
      },
      'bigfile:index-done': (file, { lines, bytes, ...timings }) => finish(file, lines, bytes, timings),
      'bigfile:index-error'(_file, { message }) {
        clearTimeout(currentIndexBarTimer);
        showBar(false);
        page.keepStatus(`索引失败：${message}`);
      },
    },
    follow(file) {
      const { closed } = file;
      bytes = file.meta.bytes;
      counted = null;
      clearTimeout(currentIndexBarTimer);
      showBar(false);
      bar.width = '0';
      describeFile(fileSize(bytes));
      currentIndexBarTimer = setTimeout(() => {
        if (closed.aborted) return;
        showBar(true);
        describeFile(`${fileSize(bytes)} · 索引中…`);
      }, INDEX_BAR_DELAY_MS);
      void ask(file).catch(mayFail);
    },
  };
}
