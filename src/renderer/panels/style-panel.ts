/**
 * The style tab: every display option that the open file's domain declares, with the presets above them, and the button in
 * the status line that leads here. Which options there are, their words and when they can be used is the registry's affair.
 */

import { type DomainSpec, specOf } from '../../core/text/domains.ts';
import { matchPreset, type PresetId } from '../../core/view/presets.ts';
import { presetsForView } from '../../core/view/view-switch.ts';
import { type Choice, createChoice } from '../dom/choice.ts';
import { element, elementById } from '../dom/element.ts';
import type { FilePage } from '../shell/file-page.ts';
import { withKeys } from '../shell/keys/names.ts';
import { drawStyleGroups, type StyleGroup } from './style-groups.ts';

const OPT_BUTTON_TITLE = withKeys('样式选项（Ctrl+, 打开）\nCtrl+Alt+E 在原文 / 阅读之间切换');

export function wireStylePanel(page: FilePage): void {
  const { state, elements, options } = page;
  const optButton = elements['opt-btn'];
  const deviation = elementById('opt-deviated');
  const saveButton = elementById('opt-save');
  let drawnFor: string | null = null;
  let presets: Choice;
  let groups: readonly StyleGroup[] = [];

  /** Once for each way to look at a kind of file: a change leaves the controls, and the keyboard on them, where they are. */
  function draw(): void {
    const { file, viewMode } = state;
    const offered = file?.kind === 'text' ? presetsForView(viewMode) : [];
    presets = createChoice(
      '预设',
      offered.map(({ id, label }) => [id, label]),
      (id) => void options.switchPreset(id as PresetId),
    );
    elementById('opt-presets').replaceChildren(presets.element);
    saveButton.hidden = offered.length === 0;
    groups = file ? drawStyleGroups(file.domain, page) : [];
    const nothing = element('p', { className: 'side-empty', textContent: NOTHING_TO_SET });
    elementById('opt-body').replaceChildren(...(file ? groups.map((group) => group.element) : [nothing]));
  }

  function sync(): void {
    const { file, side, viewMode, preset } = state;
    const isAdjusted =
      file?.kind === 'text' && matchPreset(file.options, chosenIds(specOf(file.domain))) === null;
    optButton.textContent = isAdjusted ? '样式 · 已调整 ▾' : '样式 ▾';
    deviation.textContent = isAdjusted ? '已偏离预设，点预设可复位' : '';
    // The first screen of a file doesn't wait for what nobody sees.
    if (!side.open || side.tab !== 'style') return;
    const wanted = `${file?.domain} ${viewMode}`;
    if (wanted !== drawnFor) draw();
    drawnFor = wanted;
    presets.show(preset);
    if (file) for (const group of groups) group.show(file);
  }

  optButton.title = OPT_BUTTON_TITLE;
  optButton.addEventListener('click', () => page.commands.run('view.file-style'));
  saveButton.addEventListener('click', options.saveAsDefault);
  page.onChange(['file', 'options', 'preset', 'viewMode', 'side'], sync);
  page.positions.onMoved(() => {
    if (state.file?.zoom) sync();
  });
}

const NOTHING_TO_SET =
  '当前文件类型暂不支持排版选项\n打开纯文本文件（txt / md / log 等）后可调整行号、回绕、行宽、疏密等';

/** What such files start with is nobody's adjustment. */
function chosenIds({ options, defaults = {} }: DomainSpec): readonly string[] {
  return options.filter((id) => !Object.hasOwn(defaults, id));
}
