/**
 * The tabs of the side panel, assembled from what the file's domain declares. A tab that doesn't apply is still
 * returned, unavailable and with its reason; the page doesn't draw it.
 */

import { DOMAIN, specOf } from '../text/domains.ts';

export const PANEL_TAB = { TOC: 'toc', STYLE: 'style', SEARCH: 'search' } as const;

export const PANEL_TAB_LABELS = { toc: '目录', style: '样式', search: '搜索' } as const;

/** What the contents tab shows. */
export const TOC_SECTION = { CHAPTERS: 'chapters', ANNOTATIONS: 'annotations', OUTLINE: 'outline' } as const;

export const SEARCH_TOOL = {
  REGEX: 'regex',
  CASE: 'case',
  REPLACE: 'replace',
  EXTRACT: 'extract',
  MARKS: 'marks',
} as const;

/** What the style tab has beside the display options. */
export const STYLE_EXTRA = { ZOOM: 'zoom', RESET_FOG: 'resetFog' } as const;

export type PanelTabId = ValueOf<typeof PANEL_TAB>;
export type TocSection = ValueOf<typeof TOC_SECTION>;
export type SearchTool = ValueOf<typeof SEARCH_TOOL>;
export type StyleExtra = ValueOf<typeof STYLE_EXTRA>;

type ValueOf<Ids> = Ids[keyof Ids];

interface TabState<Id extends PanelTabId> {
  readonly id: Id;
  readonly label: string;
  readonly available: boolean;
  /** Why the tab is missing, where there is something to say. */
  readonly reason: string;
}

export interface TocTab extends TabState<'toc'> {
  readonly sections: readonly TocSection[];
}

export interface StyleTab extends TabState<'style'> {
  readonly extras: readonly StyleExtra[];
}

export interface SearchTab extends TabState<'search'> {
  readonly tools?: readonly SearchTool[];
  /** Where the domain's search lives: here, in the find box of the title bar, or nowhere. */
  readonly surface: 'panel' | 'topbar' | 'none';
}

export type PanelTab = TocTab | StyleTab | SearchTab;

export interface PanelTabContext {
  readonly domain?: string;
  /** The PDF's outline is loaded and not empty. */
  readonly hasOutline?: boolean;
}

export function panelTabsFor({
  domain = DOMAIN.TEXT,
  hasOutline = false,
}: PanelTabContext = {}): readonly [TocTab, StyleTab, SearchTab] {
  return [tocTab(domain, hasOutline), styleTab(domain), searchTab(domain)];
}

export function panelTabAvailable(context: PanelTabContext, tabId: string): boolean {
  return panelTabsFor(context).some(({ id, available }) => id === tabId && available);
}

function tocTab(domain: string, hasOutline: boolean): TocTab {
  const { toc, annotations } = specOf(domain);
  const tab = { id: PANEL_TAB.TOC, label: PANEL_TAB_LABELS.toc };
  if (toc === 'chapters') {
    const sections = annotations ? [TOC_SECTION.CHAPTERS, TOC_SECTION.ANNOTATIONS] : [TOC_SECTION.CHAPTERS];
    return { ...tab, available: true, reason: '', sections };
  }
  if (toc === 'outline') {
    const available = hasOutline === true;
    const reason = available ? '' : '这份 PDF 没有内嵌书签大纲';
    return { ...tab, available, reason, sections: [TOC_SECTION.OUTLINE] };
  }
  return { ...tab, available: false, reason: '', sections: [] };
}

function styleTab(domain: string): StyleTab {
  const zooms = domain === DOMAIN.PDF || domain === DOMAIN.IMAGE;
  const fogs = specOf(domain).options.includes('fog');
  const extras = [...(zooms ? [STYLE_EXTRA.ZOOM] : []), ...(fogs ? [STYLE_EXTRA.RESET_FOG] : [])];
  return { id: PANEL_TAB.STYLE, label: PANEL_TAB_LABELS.style, available: true, reason: '', extras };
}

function searchTab(domain: string): SearchTab {
  const tab = { id: PANEL_TAB.SEARCH, label: PANEL_TAB_LABELS.search };
  if (!specOf(domain).searchable) {
    return { ...tab, available: false, reason: '该文件类型不支持内容查找', surface: 'none' };
  }
  if (domain === DOMAIN.PDF) {
    return { ...tab, available: false, reason: 'PDF 查找在顶栏搜索框（Ctrl+F）', surface: 'topbar' };
  }
  const tools = domain === DOMAIN.TEXT ? Object.values(SEARCH_TOOL) : [SEARCH_TOOL.CASE];
  return { ...tab, available: true, reason: '', tools, surface: 'panel' };
}
