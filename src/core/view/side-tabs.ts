/**
 * The tabs of the side panel, assembled from what the file's domain declares. A tab that doesn't apply is still
 * returned, as unavailable and with its reason; the page doesn't draw it.
 */

import { DOMAIN, specOf } from '../text/domains.ts';

/** What the contents tab shows. */
export const TOC_SECTION = { CHAPTERS: 'chapters', ANNOTATIONS: 'annotations', OUTLINE: 'outline' } as const;

export const SEARCH_TOOL = {
  REGEX: 'regex',
  CASE: 'case',
  REPLACE: 'replace',
  EXTRACT: 'extract',
  MARKS: 'marks',
} as const;

export type PanelTabId = 'toc' | 'style' | 'search';
export type TocSection = ValueOf<typeof TOC_SECTION>;
export type SearchTool = ValueOf<typeof SEARCH_TOOL>;
/** What the style tab has beside the display options. */
export type StyleExtra = 'zoom' | 'resetFog';

type ValueOf<Ids> = Ids[keyof Ids];

interface TabState<Id extends PanelTabId> {
  readonly id: Id;
  readonly available: boolean;
  /** For a person who asks for the tab when it isn't available. */
  readonly reason?: string;
}

export interface TocTab extends TabState<'toc'> {
  readonly sections: readonly TocSection[];
}

export interface StyleTab extends TabState<'style'> {
  readonly extras: readonly StyleExtra[];
}

export interface SearchTab extends TabState<'search'> {
  readonly tools: readonly SearchTool[];
}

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
  if (toc === 'chapters') {
    const sections = annotations ? [TOC_SECTION.CHAPTERS, TOC_SECTION.ANNOTATIONS] : [TOC_SECTION.CHAPTERS];
    return { id: 'toc', available: true, sections };
  }
  if (toc === 'outline') {
    const reason = '这份 PDF 没有内嵌书签大纲';
    return { id: 'toc', available: hasOutline, reason, sections: [TOC_SECTION.OUTLINE] };
  }
  return { id: 'toc', available: false, reason: '这个文件没有目录', sections: [] };
}

function styleTab(domain: string): StyleTab {
  const extras: StyleExtra[] = [];
  if (domain === DOMAIN.PDF || domain === DOMAIN.IMAGE) extras.push('zoom');
  if (specOf(domain).options.includes('fog')) extras.push('resetFog');
  return { id: 'style', available: true, extras };
}

/** A PDF file is searched in the find box of the title bar. */
function searchTab(domain: string): SearchTab {
  const available = specOf(domain).searchable && domain !== DOMAIN.PDF;
  if (!available) return { id: 'search', available, reason: '该文件类型不支持内容查找', tools: [] };
  return {
    id: 'search',
    available,
    tools: domain === DOMAIN.TEXT ? Object.values(SEARCH_TOOL) : [SEARCH_TOOL.CASE],
  };
}
