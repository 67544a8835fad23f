/** The categories of the settings dialog and their pages, in the order in which they show. */

export interface SettingsPage {
  readonly id: string;
  readonly label: string;
}

export interface SettingsCategory {
  readonly id: string;
  readonly label: string;
  readonly pages: readonly SettingsPage[];
}

/**
 * The order carries meaning: a category opens at its first page, so none may be without pages. A
 * page's id must occur once in the whole table, since a lookup takes the first match, and it has
 * to equal the `data-page` of its panel, as a category's id equals the `data-cat` of its sidebar
 * item.
 */
export const SETTINGS_NAV: readonly SettingsCategory[] = [
  {
    id: 'general',
    label: '通用',
    pages: [
      { id: 'general-appearance', label: '外观' },
      { id: 'general-window', label: '窗口与启动' },
      { id: 'general-changemode', label: '文件变更反应' },
    ],
  },
  {
    id: 'file',
    label: '此文件',
    pages: [
      { id: 'file-style', label: '排版样式' },
      { id: 'file-assist', label: '阅读辅助' },
      { id: 'file-encoding', label: '编码与结构' },
    ],
  },
  {
    id: 'narration',
    label: '朗读',
    pages: [
      { id: 'narration-pref', label: '语速与音色' },
      { id: 'narration-play', label: '逐句与控制条' },
      { id: 'voices', label: '离线语音库' },
    ],
  },
  {
    id: 'data',
    label: '数据与批注',
    pages: [
      { id: 'data-io', label: '导入 / 导出' },
      { id: 'data-conflict', label: '冲突与保存' },
      { id: 'data-paths', label: '数据位置' },
    ],
  },
  {
    id: 'about',
    label: '关于',
    pages: [
      { id: 'about-app', label: '版本信息' },
      { id: 'about-license', label: '开源许可' },
    ],
  },
];

const FIRST_PAGE = 'general-appearance';

/** The page to open at: a page's own id, or a category's for its first page. */
export function settingsPageFor(target: string): string {
  // Page ids go before category ids: 'voices' stays 'voices', 'file' becomes 'file-style', and a
  // target that is neither ends at 'general-appearance'.
  if (SETTINGS_NAV.some(({ pages }) => pages.some(({ id }) => id === target))) return target;
  return SETTINGS_NAV.find(({ id }) => id === target)?.pages[0]?.id ?? FIRST_PAGE;
}

/**
 * An unknown page counts as one of the first category, so callers needn't handle a miss.
 */
export function settingsCategoryOf(page: string): SettingsCategory {
  return SETTINGS_NAV.find(({ pages }) => pages.some(({ id }) => id === page)) ?? SETTINGS_NAV[0]!;
}
