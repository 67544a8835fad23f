/**
 * How the open text file is looked at: as it stands, in the reading preset, as formatted JSON, as a rendered document. The
 * segments in the status bar and the items of the menu are one list. The mode is remembered for each file.
 */

import type { FileOpenMeta } from '../../../bridge/families/files.ts';
import { messageOf } from '../../../core/app/faults.ts';
import { fmtNum } from '../../../core/text/format-numbers.ts';
import {
  modeLabel,
  normalizeMode,
  presetAllowedIn,
  type SwitchableMode,
  suggestsMode,
} from '../../../core/view/modes.ts';
import { type LensIntent, type ViewSegment, viewLensSegments } from '../../../core/view/view-switch.ts';
import { isMarkdownFile } from '../../../parsers/markdown/source.ts';
import { element } from '../../dom/element.ts';
import type { Cancelled, JsonFolded, ViewModeResult } from '../../text-view/modes.ts';
import { withKeys } from '../keys/names.ts';
import { optKey } from '../options/stored-options.ts';
import { readRecord, writeEntry } from '../page-storage.ts';
import type { TextPage } from './text-page.ts';

const MODE_MEMORY_KEY = 'kovi-reader:viewmode';

export interface ViewModes {
  viewSegments(): readonly ViewSegment[];
  switchViewMode(mode: SwitchableMode): Promise<void>;
  applyLensIntent(intent: LensIntent): Promise<void>;
  syncModeSeg(): void;
  /** Looks anew whether the file is JSON. */
  detect(meta: FileOpenMeta): void;
  /** The mode in which the file was left, and the way back into it. */
  rememberedMode(meta: FileOpenMeta): SwitchableMode;
  restoreViewMode(meta: FileOpenMeta): Promise<void>;
  /**
   * The file was read again: the mode that the window has shown it in is made anew, without a word. `folds`: those that
   * still fit.
   */
  renewViewMode(mode: SwitchableMode, folds?: JsonFolded): Promise<void>;
}

export function wireViewModes(page: TextPage): ViewModes {
  const { state, storage, elements, textView, modes } = page;
  let viewSwitchToken = 0;

  function viewSegments(): readonly ViewSegment[] {
    const { file, jsonShape, preset } = state;
    if (file?.kind !== 'text') return [];
    // What is edited shows as it stands in the file.
    const isEdited = state.over?.kind === 'edit';
    return viewLensSegments({
      domain: file.domain,
      detect: isEdited ? null : jsonShape,
      viewMode: isEdited ? 'plain' : textView.viewMode,
      preset,
      isMarkdown: !isEdited && isMarkdownFile(file.name),
    });
  }

  function drawSegment(segment: ViewSegment): HTMLButtonElement {
    const { id, label, kind, active, intent } = segment;
    const button = element('button', { type: 'button', className: 'seg-btn' }, label);
    button.dataset.mode = id;
    button.classList.toggle('on', active);
    if (kind === 'static') {
      button.disabled = true;
      button.classList.add('static');
      button.title = `当前文件按「${label}」查看（由文件类型决定）`;
      return button;
    }
    const evidence = id === 'markdown' ? { shape: 'markdown', confident: true } : state.jsonShape;
    button.classList.toggle('suggest', !active && suggestsMode(evidence, id));
    button.ariaPressed = String(active);
    button.title = intent.preset
      ? withKeys('查看方式（Ctrl+Alt+E 在原文 / 阅读间切换）')
      : `切到${label}视图`;
    button.addEventListener('click', () => void applyLensIntent(intent));
    return button;
  }

  function syncModeSeg(): void {
    elements['view-mode-seg'].replaceChildren(...viewSegments().map(drawSegment));
  }

  async function applyLensIntent({ viewMode, preset }: LensIntent): Promise<void> {
    const target = normalizeMode(viewMode);
    if (textView.viewMode !== target) await switchViewMode(target);
    if (textView.viewMode !== target) return;
    if (preset && preset !== state.preset && presetAllowedIn(target, preset)) {
      page.options.switchPreset(preset);
    }
    syncModeSeg();
  }

  /** Says in the status line what has come of it; null when something else was chosen meanwhile. */
  async function enter(mode: SwitchableMode): Promise<ViewModeResult | null> {
    const token = ++viewSwitchToken;
    const { file } = state;
    if (mode !== 'plain') page.keepStatus(`正在解析 ${modeLabel(mode)}…`);
    const result = await modes.setViewMode(mode).catch(failed);
    if (token !== viewSwitchToken || file !== state.file || result.cancelled) return null;
    if (result.error === undefined) {
      if (!presetAllowedIn(mode, state.preset) && mode === 'json') page.options.switchPreset('plain');
      if (mode === 'markdown') page.change({ side: { ...state.side, open: false } });
      if (file?.kind === 'text') writeEntry(storage, MODE_MEMORY_KEY, optKey(file), mode);
    }
    syncModeSeg();
    const show = result.error === undefined ? page.showStatus : page.keepStatus;
    show(outcomeOf(mode, result));
    return result;
  }

  /** The main process has not answered. */
  const failed = (error: unknown): ViewModeResult | Cancelled => ({
    changed: false,
    mode: textView.viewMode,
    viewLines: textView.list.totalLines,
    ms: 0,
    error: messageOf(error),
  });

  const rememberedMode = (meta: FileOpenMeta) =>
    normalizeMode(readRecord(storage, MODE_MEMORY_KEY)[optKey(meta)]);

  async function switchViewMode(mode: SwitchableMode): Promise<void> {
    await enter(mode);
  }

  page.onChange(['preset', 'jsonShape', 'over'], syncModeSeg);

  return {
    viewSegments,
    switchViewMode,
    applyLensIntent,
    syncModeSeg,
    detect({ firstLines: sampleLines, path: name }) {
      page.change({ jsonShape: modes.detectJson({ sampleLines, name }) });
    },
    rememberedMode,
    async renewViewMode(mode, folds) {
      if (mode === 'plain') return;
      const result = await modes.setViewMode(mode, { anew: true, folds }).catch(failed);
      if (!result.cancelled && result.error !== undefined) page.keepStatus(outcomeOf(mode, result));
      syncModeSeg();
    },
    async restoreViewMode(meta) {
      const mode = rememberedMode(meta);
      if (mode === 'plain') return;
      const result = await enter(mode);
      // The file is no longer what it was: it must not be tried at every open.
      if (result?.error !== undefined) writeEntry(storage, MODE_MEMORY_KEY, optKey(meta), undefined);
    },
  };
}

function outcomeOf(mode: SwitchableMode, result: ViewModeResult): string {
  const ms = `${Math.round(result.ms)}ms`;
  if (result.error !== undefined) return `未能切到${modeLabel(mode)}模式：${result.error}`;
  if (mode === 'markdown') return withKeys('Markdown 阅读 · Ctrl+M 切回原文 · Ctrl+F 在原文中搜索');
  if (mode === 'plain') return `已回到原文 · ${ms}`;
  const folded = result.truncated ? ' · 超深层级已折叠' : '';
  return `JSON 模式 · ${fmtNum(result.viewLines)} 行${folded} · ${ms}`;
}
