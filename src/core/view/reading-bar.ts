/**
 * The chips at the lower edge of the page: what a reader switches back and forth while reading, and the facts they want
 * in sight. Switches are the options that the registry marks for the bar and the domain offers; no value is named here.
 */

import { DOMAIN, type DomainSpec, specOf } from '../text/domains.ts';
import { type OptionSet, type OptionSpec, optionSpecs } from './display-options.ts';
import { availability } from './option-rules.ts';

export const CHIP_KIND = { SWITCH: 'switch', ACTION: 'action' } as const;

/** The chips that are no switch of an option. */
export const READING_CHIP = {
  CHAPTER: 'chapter',
  PAGE: 'page',
  ZOOM: 'zoom',
  OUTLINE: 'outline',
  STYLE: 'style',
  SIZE: 'size',
} as const;

export interface ReadingChip {
  readonly id: string;
  readonly kind: (typeof CHIP_KIND)[keyof typeof CHIP_KIND];
  readonly label: string;
  /** The option a switch changes; empty for an action. */
  readonly option: string;
  readonly values: readonly string[];
  readonly valueLabels: Readonly<Record<string, string>>;
  readonly value: string;
  readonly available: boolean;
  readonly reason: string;
  /** What is laid out instead of the value chosen. */
  readonly notice: string;
  readonly hint: string;
  /** A click acts at once instead of asking for a value first. */
  readonly direct: boolean;
}

/** What is only about so, while a book is still being laid out: the number of pages, or that of the page as well. */
export type PageEstimate = 'pages' | 'all';

export interface ReadingBarState {
  /** 1-based. */
  readonly page?: number;
  /** For an image, the pictures of its folder. */
  readonly pages?: number;
  readonly estimate?: PageEstimate | null;
  readonly chapterTitle?: string;
  readonly hasOutline?: boolean;
  /** The columns laid out; 0 when unknown. */
  readonly actualColumns?: number;
  /** 1 fits the width. */
  readonly zoom?: number;
  readonly fontSizeLabel?: string;
}

export interface ReadingBarContext {
  readonly domain?: string;
  readonly options?: OptionSet;
  /** The way a text is viewed. */
  readonly viewMode?: string;
  readonly state?: ReadingBarState;
}

type ActionId = (typeof READING_CHIP)[keyof typeof READING_CHIP];

type ActionFacts = Partial<Pick<ReadingChip, 'value' | 'available' | 'reason' | 'hint'>>;

/** Stands for the domain's switches. */
const AUTO_SWITCHES = '*';

/** From left to right. Text and table list only what their status bar lacks. */
const BAR_LAYOUT: Readonly<Record<string, readonly (ActionId | typeof AUTO_SWITCHES)[]>> = {
  text: [AUTO_SWITCHES, 'size'],
  table: [AUTO_SWITCHES, 'size'],
  epub: ['chapter', AUTO_SWITCHES, 'page', 'style', 'size'],
  word: ['chapter', AUTO_SWITCHES, 'page', 'style', 'size'],
  pdf: ['page', 'zoom', AUTO_SWITCHES, 'outline', 'style', 'size'],
  image: ['page', 'zoom', AUTO_SWITCHES, 'style'],
};

/** Columns need pages, and fog lies over both. Further switches follow in the domain's order. */
const SWITCH_ORDER: readonly string[] = ['paging', 'columns', 'fog'];

/** Stands before what the chip shows; nothing before a chapter's title. */
const ACTION_LABELS: Readonly<Record<ActionId, string>> = {
  chapter: '',
  page: '页码',
  zoom: '缩放',
  outline: '目录',
  style: '样式',
  size: '字号',
};

const DIRECT_ACTIONS: readonly ActionId[] = ['chapter', 'outline', 'style'];

/** What each action shows at the moment; null leaves its chip out. */
const ACTION_FACTS: Readonly<
  Record<ActionId, (state: ReadingBarState, spec: DomainSpec) => ActionFacts | null>
> = {
  chapter: ({ chapterTitle = '' }, { toc }) =>
    toc === 'chapters'
      ? { value: chapterTitle, ...(chapterTitle === '' && unavailable('这本书没有解析出章节')) }
      : null,
  page: pageFacts,
  zoom: ({ zoom }) => ({ value: !zoom || zoom === 1 ? '适配宽度' : `${Math.round(zoom * 100)}%` }),
  outline: ({ hasOutline }, { toc }) => (toc === 'outline' && hasOutline === true ? {} : null),
  style: () => ({}),
  size: ({ fontSizeLabel = '' }) => ({ value: fontSizeLabel }),
};

export function readingBarFor(context: ReadingBarContext): ReadingChip[] {
  const { domain = DOMAIN.TEXT, options = {}, viewMode, state = {} } = context;
  if (!Object.hasOwn(BAR_LAYOUT, domain)) return [];
  const spec = specOf(domain);
  return BAR_LAYOUT[domain]!.flatMap((entry) => {
    if (entry === AUTO_SWITCHES) {
      return barSwitches(spec).map((option) => switchChip(option, { options, viewMode, state }));
    }
    const facts = ACTION_FACTS[entry](state, spec);
    return facts ? actionChip(entry, facts) : [];
  });
}

function barSwitches(spec: DomainSpec): OptionSpec[] {
  const rank = ({ id }: OptionSpec) =>
    SWITCH_ORDER.includes(id) ? SWITCH_ORDER.indexOf(id) : SWITCH_ORDER.length;
  return optionSpecs(spec.options)
    .filter(({ bar }) => bar)
    .sort((a, b) => rank(a) - rank(b));
}

function switchChip(
  spec: OptionSpec,
  { options = {}, viewMode, state = {} }: ReadingBarContext,
): ReadingChip {
  const { id, label, values, valueLabels } = spec;
  const chosen = options[id];
  return {
    id,
    kind: CHIP_KIND.SWITCH,
    label,
    option: id,
    values,
    valueLabels,
    value: chosen !== undefined && values.includes(chosen) ? chosen : values[0]!,
    ...availability(id, options, viewMode),
    notice: columnsNotice(spec, chosen, state.actualColumns),
    hint: '',
    direct: false,
  };
}

function actionChip(id: ActionId, facts: ActionFacts): ReadingChip {
  return {
    id,
    kind: CHIP_KIND.ACTION,
    label: ACTION_LABELS[id],
    option: '',
    values: [],
    valueLabels: {},
    value: '',
    available: true,
    reason: '',
    notice: '',
    hint: '',
    direct: DIRECT_ACTIONS.includes(id),
    ...facts,
  };
}

/** The chosen value stays: a wider window brings the columns back, and until then the chip tells what is shown. */
function columnsNotice(spec: OptionSpec, chosen = '', actual = 0): string {
  const counts = new Map(Object.entries(spec.columnCount ?? {}));
  const wanted = counts.get(chosen);
  if (!(actual > 0) || !wanted || wanted === actual) return '';
  const shown = spec.values.find((value) => counts.get(value) === actual);
  const shownLabel = shown === undefined ? `${actual} 栏` : spec.valueLabels[shown];
  return `当前宽度放不下${spec.valueLabels[chosen]}，已按自动显示${shownLabel}`;
}

function pageFacts(state: ReadingBarState, { id }: DomainSpec): ActionFacts | null {
  const [page, pages] = [state.page || 0, state.pages || 0];
  const isImage = id === DOMAIN.IMAGE;
  if (pages <= 1) return isImage ? null : unavailable('这份文件只有一页');
  const hint = isImage ? `同目录共 ${pages} 张（按文件树顺序）—— PageDown / 滚轮切下一张` : '';
  const [aboutPage, aboutPages] = [state.estimate === 'all' ? '约 ' : '', state.estimate ? '约 ' : ''];
  return { value: `${aboutPage}${page} / ${aboutPages}${pages}`, hint };
}

function unavailable(reason: string): ActionFacts {
  return { available: false, reason };
}
