/**
 * Replacing: the drawer with the new text, and the copy of the file that a replacement writes. The file itself is never
 * touched, since a replacement changes the length of its lines and nobody could take it back.
 */

import { fmtNum } from '../../core/text/format-numbers.ts';
import type { Tools } from './filter-and-extract.ts';
import type { FindBox } from './find-box.ts';
import type { Memory } from './free-memory.ts';
import type { TabElements } from './markup.ts';
import { createPreview } from './replace-preview.ts';
import type { TextPage, TextSearch } from './text-search.ts';
import { lostNote, tellOutcome } from './written-files.ts';

interface ReplaceParts {
  readonly findBox: FindBox;
  readonly search: TextSearch;
  readonly memory: Memory;
  readonly tools: Tools;
}

export function wireReplace(
  page: TextPage,
  { replace }: TabElements,
  { findBox, search, memory, tools }: ReplaceParts,
): void {
  const { state, koviReader, showStatus } = page;

  /** Null while there is nothing to replace. */
  function request() {
    const { file } = state;
    const query = findBox.query();
    if (file?.kind !== 'text' || findBox.refreshQueryValidity() !== 'ok') return null;
    return { path: file.path, query, replacement: replace.input.value, shown: file.rowsName };
  }

  /** `onlyLines`: lines of the file; all of them when absent. */
  async function runReplaceAll(onlyLines?: readonly number[]): Promise<void> {
    const asked = request();
    if (!asked) return;
    const { path, query, replacement, shown } = asked;
    const saving = koviReader.bigfile.saveReplace(
      path,
      query,
      replacement,
      onlyLines && { onlyLines },
      shown,
    );
    const told = tellOutcome(page, saving, {
      working: '替换中…（写入新文件，原文件不变）',
      canceled: '已取消替换',
      failed: '替换失败',
      done: (reply) =>
        `已替换 ${fmtNum(reply.lines)} 行 / ${fmtNum(reply.occurrences)} 处 → ${reply.path}${lostNote(reply)}`,
    });
    await findBox.during(replace.all, told);
  }

  let preview: ReturnType<typeof createPreview> | null = null;
  replace.preview.addEventListener('click', () => {
    const asked = request();
    if (!asked) return;
    preview ??= createPreview(koviReader, memory, {
      replaceAll: () => void runReplaceAll(),
      extract: () => void tools.saveAllMatchesToFile(),
    });
    preview.show(asked);
  });
  replace.current.addEventListener('click', () => {
    const line = search.currentLine();
    if (line === null) showStatus('先用 Enter 定位到一条命中，再替换本条');
    else void runReplaceAll([line]);
  });
  replace.all.addEventListener('click', () => void runReplaceAll());
}
