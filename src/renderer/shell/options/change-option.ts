/** Changes of the open file's display options: shown at once, remembered for the file, told in the status line. */

import { isSameFilePath } from '../../../core/project/identity.ts';
import { type Domain, specOf } from '../../../core/text/domains.ts';
import { type OptionId, type OptionSet, optionSpec } from '../../../core/view/display-options.ts';
import { availability, valueLabel } from '../../../core/view/option-rules.ts';
import { matchPreset, type PresetId, presetLabel, resolve } from '../../../core/view/presets.ts';
import type { PageBase } from '../base.ts';
import type { ConflictBanner } from '../conflict-banner.ts';
import type { OptionChange } from '../open-file.ts';
import { viewModeOf } from '../state.ts';
import { createOptionMemory, type FileMeta, type OptionMemory } from './stored-options.ts';

export interface DisplayOptions extends Pick<OptionMemory, 'isCached'> {
  /** Brings what the project keeps for a file, unless something else was chosen meanwhile. Never fails. */
  prefetch(path: string, isWanted: () => boolean): Promise<void>;
  /** What a file starts with, and the preset that this is or sets out from. */
  resolveOptions(meta: FileMeta, domain: Domain): { readonly opts: OptionSet; readonly preset: PresetId };
  /** Answers with the reason where the file refuses the value. */
  changeOption(id: OptionId, value: string): string | undefined;
  /** Sets every option anew: what the preset doesn't name goes back to what such files start with. */
  switchPreset(id: PresetId): OptionChange | null;
  /** The open file's options have changed by other ways than these: keeps them, and tells everybody. */
  follow(): void;
  /** What files of the open one's kind start with from now on. */
  saveAsDefault(): void;
}

export function wireDisplayOptions(
  page: PageBase & { readonly conflictBanner: ConflictBanner },
): DisplayOptions {
  const { state } = page;
  const memory = createOptionMemory(page, (path) => {
    const { file } = state;
    if (!file || !isSameFilePath(path, file.path)) return;
    const { opts, preset } = options.resolveOptions({ path, name: file.name }, file.domain);
    file.setOptions(opts);
    page.change({ options: file.options, preset });
  });
  // They are kept with the project.
  page.onChange(['project'], () => memory.invalidateViewCache());

  function follow(preset: PresetId | null = null): void {
    const { file } = state;
    if (!file) return;
    const { options, domain } = file;
    page.change({
      options,
      preset: preset ?? matchPreset(options, specOf(domain).options) ?? state.preset,
    });
    if (file.path !== null) memory.rememberOptions({ path: file.path, name: file.name }, options, domain);
  }

  const options: DisplayOptions = {
    isCached: memory.isCached,
    follow: () => follow(),
    async prefetch(path, isWanted) {
      const [, projectStyle] = await Promise.all([
        memory.prefetchProjectView(path),
        memory.prefetchProjectStyle(path),
      ]);
      if (isWanted()) page.change({ projectStyle });
    },
    resolveOptions(meta, domain) {
      const { opts, base } = memory.resolveOptions(meta, domain);
      return { opts, preset: matchPreset(opts, specOf(domain).options) ?? base };
    },
    changeOption(id, value) {
      const { file } = state;
      const result = file?.setOptions({ [id]: value });
      if (result?.refused !== undefined) page.showStatus(result.refused);
      if (!result || result.changed.length === 0) return result?.refused;
      follow();
      // Words over a book are for what its page doesn't show.
      if (file?.kind !== 'text' && !result.withoutEffect) return undefined;
      const label = `${optionSpec(id)?.label ?? id}：${valueLabel(id, value)}`;
      const effort = `${Math.round(result.ms)}ms${result.geometry ? '（重排）' : ''}`;
      page.showStatus(result.withoutEffect ?? `${label} · ${effort}`);
      return undefined;
    },
    switchPreset(id) {
      const { file } = state;
      if (!file) return null;
      const started = performance.now();
      const { options: ids, defaults } = specOf(file.domain);
      const result = file.setOptions(resolve({ preset: id }, ids, defaults));
      follow(id);
      const ms = Math.round(performance.now() - started);
      page.showStatus(`已切到「${presetLabel(id)}」· ${ms}ms`);
      return result;
    },
    saveAsDefault() {
      const { file } = state;
      if (!file) return;
      memory.rememberDefault(file.options, file.domain);
      page.showStatus(`已存为${specOf(file.domain).label}的默认设置`);
    },
  };

  page.commands.add({
    'read.toggle-fog': () => {
      const { available, reason } = availability('fog', state.options, viewModeOf(state));
      if (available) options.changeOption('fog', state.options.fog === 'on' ? 'off' : 'on');
      else page.showStatus(reason);
    },
  });
  return options;
}
