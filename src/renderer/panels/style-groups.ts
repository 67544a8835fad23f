/** The options of one kind of file, by group: drawn once, and brought up to date with the file after each change. */

import type { Domain } from '../../core/text/domains.ts';
import { panelTabsFor } from '../../core/view/side-tabs.ts';
import { panelGroupsFor } from '../../core/view/style-panel.ts';
import { element } from '../dom/element.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { Shown } from '../shell/open-file.ts';
import { viewModeOf } from '../shell/state.ts';
import { drawOptionRow, joinReasons } from './option-row.ts';
import { createZoomButtons } from './zoom-buttons.ts';

export interface StyleGroup {
  readonly element: HTMLElement;
  show(file: Shown): void;
}

const RESET_FOG_TITLES: Readonly<Partial<Record<Domain, string>>> = {
  epub: '清掉本页已解锁的痕迹，恢复整页迷雾',
  word: '清掉本页已解锁的痕迹，恢复整页迷雾',
  image: '清掉这张图已解锁的痕迹，恢复整图迷雾',
};
const RESET_FOG_TITLE = '清掉本文件已解锁的痕迹，恢复整页迷雾';

export function drawStyleGroups(domain: Domain, page: FilePage): readonly StyleGroup[] {
  // The style tab is taken by its place, the second in the list, so this depends on the order in
  // which `panelTabsFor` returns the tabs.
  const [, { extras }] = panelTabsFor({ domain });
  const groups = panelGroupsFor(domain).map(({ id, label, options }): StyleGroup => {
    // The reason for a refusal is dropped here, unlike in the chip's sheet: a row shows its own
    // reason from `availability` at each `show`.
    const rows = options.map((spec) =>
      drawOptionRow(spec, (value) => void page.options.changeOption(spec.id, value)),
    );
    return {
      element: drawGroup(id, label, ...rows.map((row) => row.element)),
      show(file) {
        for (const row of rows) row.show(file.options, viewModeOf(page.state));
        // Only after all rows are shown: it compares the titles of neighbours, and `show` is what
        // sets them.
        joinReasons(rows);
      },
    };
  });
  if (extras.includes('resetFog')) {
    // Without a fog group the button goes to the last group; without any group it isn't drawn.
    const host = groups.find(({ element }) => element.dataset.group === 'fog') ?? groups.at(-1);
    host?.element.append(drawFogReset(domain, page));
  }
  // Zoom is put in front only now, so the search for a fallback above can't land on it.
  return extras.includes('zoom') ? [drawZoom(page), ...groups] : groups;
}

function drawGroup(id: string, label: string, ...content: readonly HTMLElement[]): HTMLElement {
  const title = element('h2', { textContent: label });
  const group = element('section', { className: 'opt-group' }, title, ...content);
  group.dataset.group = id;
  return group;
}

function drawZoom({ state }: FilePage): StyleGroup {
  // `steps` is assigned below, so `show` must not run before `createZoomButtons` has returned. A
  // file without zoom is shown at a factor of 1.
  const show = (file: Shown | null) => steps.show(file?.zoom?.factor ?? 1);
  const steps = createZoomButtons(
    () => state.file?.zoom,
    () => show(state.file),
  );
  const name = element('span', { className: 'opt-label', textContent: '页面大小' });
  const row = element('div', { className: 'opt-row' }, name, steps.element);
  return { element: drawGroup('zoom', '缩放', row), show };
}

function drawFogReset(domain: Domain, { state }: FilePage): HTMLElement {
  const button = element('button', {
    type: 'button',
    className: 'opt-extra',
    textContent: '重置迷雾（重新糊上）',
    title: RESET_FOG_TITLES[domain] ?? RESET_FOG_TITLE,
  });
  // Reads the file at the moment of the click: the style tab keeps these controls when another
  // file of the same domain and view mode opens, so a file remembered from drawing could be the
  // wrong one.
  button.addEventListener('click', () => state.file?.resetFog?.());
  return button;
}
