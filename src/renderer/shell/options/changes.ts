/** Changes of the open text file's display options: shown at once, remembered for the file, told in the status line. */

import { specOf } from '../../core/text/domains.ts';
import { valueLabel } from '../../core/view/options.ts';
import { applyPreset, matchPreset, type PresetId, presetLabel } from '../../core/view/presets.ts';
import { type OptionId, optionSpec } from '../../core/view/registry.ts';
import type { OptionChangeResult } from '../text-view/text-view.ts';
import type { PageContext } from './context.ts';
import { createViewOptions, type ViewOptions } from './view-options.ts';

export interface DisplayOptions extends ViewOptions {
  changeOption(id: OptionId, value: string): void;
  /** Sets every option anew: what the preset doesn't name goes back to its default. */
  switchPreset(id: PresetId): OptionChangeResult;
  /** Says whether the options are still those of a preset. */
  syncOptButton(): void;
}

export function wireDisplayOptions(page: PageContext): DisplayOptions {
  const { state, elements } = page;
  const { textView, textFog } = page.views;
  // Its members are spread into what this function returns, so callers reach the kept options and
  // the changes through one object.
  const kept = createViewOptions(page);

  // Asked anew at each use, because the domain changes with the file that is open and each domain
  // has its own set of options.
  const optionIds = () => specOf(state.currentDomain).options;

  // A null match means that some option differs from every preset, and the button then says that
  // the look was adjusted.
  function syncOptButton(): void {
    const isPresets = matchPreset(textView.options, optionIds()) !== null;
    elements['opt-btn'].textContent = isPresets ? '样式 ▾' : '样式 · 已调整 ▾';
  }

  // Runs after the view has taken its options, since it stores what the view holds now. Without a
  // current text there is no file to remember them for, but button and minimap still follow.
  function follow(): void {
    const { currentTextMeta, currentDomain } = state;
    if (currentTextMeta) kept.rememberOptions(currentTextMeta, textView.options, currentDomain);
    syncOptButton();
    page.minimapFit.syncMinimap();
  }

  // The fog reports a new radius by itself, without passing through changeOption, so it has to be
  // kept and told from here.
  textFog.onFogRadiusChange((value) => {
    follow();
    page.textFiles.showStatus(`揭示范围：${valueLabel('fogRadius', value)}`);
  });

  elements['fs-save-default'].addEventListener('click', () => {
    const { textMode, currentDomain } = state;
    if (!textMode) {
      void page.dialogs.showAlert('请先打开一个文件');
      return;
    }
    kept.rememberDefault(textView.options, currentDomain);
    page.settings.closeSettings();
    page.textFiles.showStatus(`已存为${specOf(currentDomain).label}的默认设置`);
  });

  return {
    ...kept,
    syncOptButton,
    changeOption(id, value) {
      const { changed, geometry, ms } = textView.setOptions({ [id]: value });
      // Choosing the value that already holds ends here: nothing is stored and the status line
      // stays as it was.
      if (changed.length === 0) return;
      // Once the options match no preset, the last one stays current as the one they set out from.
      page.change({ currentPreset: matchPreset(textView.options, optionIds()) ?? state.currentPreset });
      follow();
      const { reason } = page.minimapFit.minimapState();
      const label = `${optionSpec(id)?.label ?? id}：${valueLabel(id, value)}`;
      const effort = `${Math.round(ms)}ms${geometry ? '（重排）' : ''}`;
      // The minimap option is on and remembered even when the map can't show; only the message
      // differs, giving the reason instead of the label.
      const isRefused = id === 'minimap' && value === 'on' && reason !== '';
      page.textFiles.showStatus(isRefused ? `概览图未显示：${reason}` : `${label} · ${effort}`);
    },
    switchPreset(id) {
      // The time told covers storing and the minimap too, while changeOption tells only what the
      // view measured.
      const started = performance.now();
      const result = textView.setOptions(applyPreset(id, optionIds()));
      page.change({ currentPreset: id });
      follow();
      page.suggestion.hideSuggestion();
      const ms = Math.round(performance.now() - started);
      page.textFiles.showStatus(`已切到「${presetLabel(id)}」· ${ms}ms`);
      return result;
    },
  };
}
