/**
 * Every display option of a file, declared once. Panels, reading bar, presets, defaults and validation all read these
 * rows: a new option is a new row here, its id in the domains that offer it, and the reaction of their views.
 */

import { coerceRadiusValue } from '../fog/radius.ts';

/** The panel's groups, in display order. */
export const OPTION_GROUPS = [
  { id: 'line', label: '行' },
  { id: 'block', label: '版心' },
  { id: 'ink', label: '字色' },
  { id: 'fog', label: '迷雾' },
  { id: 'page', label: '流动' },
  { id: 'nav', label: '导航' },
  { id: 'json', label: 'JSON' },
  { id: 'table', label: '表格' },
  { id: 'diff', label: '对比' },
] as const;

type OptionGroupId = (typeof OPTION_GROUPS)[number]['id'];

/** Values as a rule of one row sees them; everyone else uses `OptionSet`. */
type Values = Readonly<Record<string, string | undefined>>;

interface OptionTraits {
  /** Whether a change, under these options, moves the text: line height, or rows a line or the file takes. */
  readonly geometry: (options: Values) => boolean;
  /** Values other options must have; until then this one is unavailable. */
  readonly requires?: Readonly<Record<string, string>>;
  /** What to tell the user meanwhile, where the general sentence won't do. */
  readonly requiresReason?: string;
  /** Decides in place of `values`: the canonical form of a legal value, else null. */
  readonly coerce?: (value: string) => string | null;
  /** The ways to view a text in which it does nothing. */
  readonly idleIn?: readonly string[];
  /** Shows a value that has no label. */
  readonly formatValue?: (value: string) => string;
  /** Lives on the reading bar, not in the style panel. */
  readonly bar?: boolean;
  /** Marks problems in the content instead of changing its look, so it never counts as leaving a preset. */
  readonly diagnostic?: boolean;
  /** The columns each value asks for; null leaves it to the window. */
  readonly columnCount?: Readonly<Record<string, number | null>>;
}

interface OptionRow extends OptionTraits {
  readonly label: string;
  readonly group: OptionGroupId;
  /** The values that get a button, in button order. The first is the default. */
  readonly values: readonly string[];
  readonly valueLabels: Readonly<Record<string, string>>;
}

export interface OptionSpec extends OptionRow {
  readonly id: OptionId;
}

export type OptionId = (typeof REGISTRY)[number]['id'];

/** Option values by id; every value is a text. */
export type OptionSet = Readonly<Partial<Record<OptionId, string>>>;

const always = () => true;
const never = () => false;
const value = (id: string, label: string) => [id, label] as const;
const whenOn = (id: string) => (options: Values) => options[id] === 'on';

/** Fog lies over the file's own lines. */
const ON_LINES = { idleIn: ['markdown', 'json'] };
const NEEDS_FOG = { requires: { fog: 'on' }, requiresReason: '需要先打开迷雾', ...ON_LINES };

const REGISTRY = [
  option('gutter', '行号', 'line', [value('on', '显示'), value('off', '隐藏')], { geometry: whenOn('wrap') }),
  option('wrap', '长行', 'line', [value('off', '不换行'), value('on', '回绕')], { geometry: always }),
  option('measure', '行宽', 'block', [value('full', '铺满'), value('comfortable', '限宽')], {
    geometry: whenOn('wrap'),
    requires: { wrap: 'on' },
    requiresReason: '限宽需要先把长行设为回绕',
  }),
  option(
    'density',
    '疏密',
    'block',
    [value('tight', '紧凑'), value('normal', '标准'), value('loose', '疏朗')],
    { geometry: always },
  ),
  option('typeface', '字体', 'ink', [value('mono', '等宽'), value('serif', '衬线')], { geometry: always }),
  option('accent', '语义着色', 'ink', [value('on', '开'), value('off', '关')], { geometry: never }),
  option('para', '段落', 'ink', [value('none', '无'), value('indent', '缩进')], {
    geometry: whenOn('wrap'),
    requires: { wrap: 'on' },
    requiresReason: '段落缩进需要先把长行设为回绕',
  }),
  // Fog lies over the text: none of its options may ever move it.
  option('fog', '迷雾', 'fog', [value('off', '关'), value('on', '开')], {
    geometry: never,
    bar: true,
    ...ON_LINES,
  }),
  option(
    'fogGrain',
    '解锁粒度',
    'fog',
    [value('char', '逐字'), value('sentence', '按句'), value('paragraph', '按段')],
    { geometry: never, ...NEEDS_FOG },
  ),
  option(
    'fogRadius',
    '揭示范围',
    'fog',
    [value('medium', '标准'), value('small', '小'), value('large', '大')],
    {
      geometry: never,
      ...NEEDS_FOG,
      coerce: coerceRadiusValue,
      formatValue: (value) => `${value}em`,
    },
  ),
  option(
    'fogDensity',
    '迷雾浓度',
    'fog',
    [value('medium', '标准'), value('light', '淡'), value('heavy', '浓')],
    { geometry: never, ...NEEDS_FOG },
  ),
  option('paging', '流动', 'page', [value('off', '连续滚动'), value('on', '翻页')], {
    geometry: always,
    idleIn: ['markdown'],
    bar: true,
  }),
  option('columns', '分栏', 'page', [value('auto', '自动'), value('one', '单栏'), value('two', '双栏')], {
    geometry: always,
    requires: { paging: 'on' },
    bar: true,
    columnCount: { auto: null, one: 1, two: 2 },
  }),
  // The minimap takes its width from the text, also where nothing wraps.
  option('minimap', '概览图', 'nav', [value('off', '关'), value('on', '开')], { geometry: always }),
  option('jsonLint', 'JSON 校验', 'json', [value('off', '关'), value('on', '标出语法错误')], {
    geometry: never,
    diagnostic: true,
  }),
  option('schema', '表头', 'table', [value('off', '当普通文本'), value('on', '识别表头与类型')], {
    geometry: always,
  }),
  option(
    'cellStructure',
    '单元格结构',
    'table',
    [value('off', '原样'), value('summary', '折叠为摘要'), value('expand', '可展开')],
    { geometry: never, requires: { schema: 'on' } },
  ),
  option('cellLint', '数据体检', 'table', [value('off', '关'), value('on', '标出可疑单元格')], {
    geometry: never,
    requires: { schema: 'on' },
    diagnostic: true,
  }),
  option('diffLayout', '对比版面', 'diff', [value('unified', '内联'), value('split', '左右分栏')], {
    geometry: always,
  }),
  option('diffOnly', '只看差异', 'diff', [value('off', '关'), value('on', '开')], { geometry: always }),
  option(
    'diffContext',
    '上下文行数',
    'diff',
    [value('3', '标准（±3）'), value('1', '紧凑（±1）'), value('8', '宽松（±8）')],
    { geometry: whenOn('diffOnly'), requires: { diffOnly: 'on' } },
  ),
  option(
    'diffCompare',
    '比较方式',
    'diff',
    [value('semantic', '语义（1.0=1）'), value('exact', '精确（逐字节）')],
    { geometry: never },
  ),
  option(
    'diffIgnore',
    '忽略',
    'diff',
    [value('none', '不忽略'), value('whitespace', '忽略全部空白'), value('case', '忽略大小写')],
    { geometry: always },
  ),
];

const BY_ID: ReadonlyMap<string, OptionSpec> = new Map(REGISTRY.map((spec) => [spec.id, spec]));

const ALL_IDS: readonly OptionId[] = Object.freeze(REGISTRY.map((spec) => spec.id));

/** In registry order. */
export function allOptionIds(): readonly OptionId[] {
  return ALL_IDS;
}

export function optionSpec(id: string): OptionSpec | undefined {
  return BY_ID.get(id);
}

/** The declarations of a list of ids, in its order; ids of no option are skipped. */
export function optionSpecs(ids: readonly string[] = ALL_IDS): OptionSpec[] {
  return ids.flatMap((id) => BY_ID.get(id) ?? []);
}

export function isDiagnostic(id: string): boolean {
  return optionSpec(id)?.diagnostic === true;
}

export function styleOptionIds(ids: readonly string[] = ALL_IDS): string[] {
  return ids.filter((id) => !isDiagnostic(id));
}

/** Values come with their labels, the default first. Frozen: readers hold the registry's own rows. */
function option<const Id extends string>(
  id: Id,
  label: string,
  group: OptionGroupId,
  choices: readonly ReturnType<typeof value>[],
  traits: OptionTraits,
): OptionRow & { readonly id: Id } {
  const values = Object.freeze(choices.map(([id]) => id));
  return Object.freeze({
    id,
    label,
    group,
    values,
    valueLabels: Object.freeze(Object.fromEntries(choices)),
    ...traits,
  });
}
