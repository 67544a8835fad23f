/*
 * Checks the option registry and the rules over it: legal values, defaults, labels, when an option
 * can be used, what a change moves, and the line metrics. The first group compares the registry
 * with the domains, the style panel and the reading bar, so an option added to one place and
 * forgotten in another fails there. The rest call the rules with literal inputs, many of them
 * damaged as stored data may be. Expected values are written out, so a changed default or label
 * has to be changed here too.
 */
import { describe, expect, it } from 'vitest';
import { allDomains, specOf } from '../text/domains.ts';
import { allOptionIds, isDiagnostic, optionSpec, optionSpecs, styleOptionIds } from './display-options.ts';
import {
  availability,
  defaults,
  diffImpact,
  metricsOf,
  normalize,
  pickValid,
  valueLabel,
} from './option-rules.ts';
import { readingBarFor } from './reading-bar.ts';
import { panelGroupsFor } from './style-panel.ts';

const TEXT = specOf('text').options;

describe('the registry', () => {
  it('declares every option that a domain offers, and each appears in the panel or on the reading bar', () => {
    for (const domain of allDomains()) {
      const { options } = specOf(domain);
      const inPanel = panelGroupsFor(domain).flatMap((group) => group.options.map(({ id }) => id));
      // An entry of the bar without an option becomes an empty list, which `flatMap` drops.
      const onBar = readingBarFor({ domain }).flatMap(({ option }) => option || []);
      // Both sides are sorted copies, so order is free but number is not: an option shown in the
      // panel and on the bar as well would fail.
      expect([...inPanel, ...onBar].sort()).toEqual([...options].sort());
    }
  });

  it('requires only what options can be', () => {
    for (const { requires = {} } of optionSpecs()) {
      // An unknown id fails too, since `undefined` contains nothing.
      for (const [id, value] of Object.entries(requires)) expect(optionSpec(id)?.values).toContain(value);
    }
  });

  it('knows nothing of ids outside it, whatever they are called', () => {
    // The last two exist on plain objects by inheritance, so a lookup that isn't limited to own
    // keys would find them.
    for (const id of ['nope', 'constructor', '__proto__']) {
      expect(optionSpec(id)).toBeUndefined();
      expect(isDiagnostic(id)).toBe(false);
      // Without a declaration there is no requirement that could be unmet.
      expect(availability(id).available).toBe(true);
      expect(defaults([id, 'wrap'])).toEqual({ wrap: 'off' });
    }
  });

  it('leaves checks out of style', () => {
    expect(allOptionIds().filter(isDiagnostic)).toEqual(['jsonLint', 'cellLint']);
    expect(styleOptionIds(TEXT)).toEqual(TEXT.filter((id) => id !== 'jsonLint'));
  });

  it('orders the panel by groups', () => {
    const groups = (domain: string) => panelGroupsFor(domain).map(({ label }) => label);
    expect(groups('text')).toEqual(['行', '版心', '字色', '迷雾', '导航', 'JSON']);
    expect(groups('table')).toEqual(['行', '版心', '字色', '导航', '表格']);
    expect(groups('epub')).toEqual(['迷雾']);
  });
});

it('takes the first value of each option as its default', () => {
  // The order of values in the registry thus carries meaning: putting another one first changes
  // the default.
  expect(defaults()).toEqual({
    gutter: 'on',
    wrap: 'off',
    measure: 'full',
    density: 'tight',
    typeface: 'mono',
    accent: 'on',
    para: 'none',
    fog: 'off',
    fogGrain: 'char',
    fogRadius: 'medium',
    fogDensity: 'medium',
    paging: 'off',
    columns: 'auto',
    minimap: 'off',
    jsonLint: 'off',
    schema: 'off',
    cellStructure: 'off',
    cellLint: 'off',
    diffLayout: 'unified',
    diffOnly: 'off',
    diffContext: '3',
    diffCompare: 'semantic',
    diffIgnore: 'none',
  });
  // `toEqual` ignores the order of keys, so the order is checked apart, as a list.
  expect(Object.keys(defaults(TEXT))).toEqual(TEXT);
});

describe('stored values', () => {
  it('a bad one falls back alone', () => {
    // Each bad value is bad in its own way: not a string, not a listed value, null, or under an id
    // outside the list. `normalize` fills the gaps with defaults, `pickValid` leaves them open.
    const raw = { gutter: false, wrap: 'on', density: 'huge', typeface: null, columns: 'two', nope: 'x' };
    expect(normalize(raw, TEXT)).toEqual({ ...defaults(TEXT), wrap: 'on' });
    expect(pickValid(raw, TEXT)).toEqual({ wrap: 'on' });
    expect(normalize(null, TEXT)).toEqual(defaults(TEXT));
  });

  // Numeric strings are trimmed and rounded to two decimals, and some come out as a named size.
  // "2em" is no number and takes the default, as does the number 2.4, because values that aren't
  // strings are refused before any conversion.
  it.each([
    ['2.43', '2.43'],
    ['2.456', '2.46'],
    [' 2.5 ', '2.5'],
    ['3', 'large'],
    ['0.5', 'small'],
    ['2em', 'medium'],
    [2.4, 'medium'],
  ])('a fog radius of %j becomes %s', (raw, radius) => {
    expect(normalize({ fogRadius: raw }).fogRadius).toBe(radius);
  });
});

// A named value has its own label, a free one is formatted, and one that is neither is shown as it
// stands. The number 8 becomes a string before the lookup.
it.each([
  ['fogRadius', '2.43', '2.43em'],
  ['fogRadius', 'small', '小'],
  ['diffContext', 8, '宽松（±8）'],
  ['wrap', 'x', 'x'],
  ['wrap', 'constructor', 'constructor'],
  ['nope', 5, '5'],
])('%s %s is shown as %s', (id, value, label) => {
  expect(valueLabel(id, value)).toBe(label);
});

it('an option can be used where the text is viewed in a way that it changes', () => {
  // Fog is on here, so the grain can't fail for want of it; what remains is the view mode, which
  // is judged before the requirements.
  const inMarkdown = ['fog', 'fogGrain', 'paging'].map((id) => availability(id, { fog: 'on' }, 'markdown'));
  expect(inMarkdown.map(({ available }) => available)).toEqual([false, false, false]);
  expect(inMarkdown[0]!.reason).toContain('切回原文');
  expect(availability('fog', {}, 'json').available).toBe(false);
  expect(availability('fog', {}, 'plain').available).toBe(true);
});

// Measure and indent have a reason of their own; the others get the general sentence, built from
// the labels of the needed option and value. An option missing from the set counts as unmet: its
// default isn't filled in.
it.each([
  ['measure', { wrap: 'off' }, '限宽需要先把长行设为回绕'],
  ['para', {}, '段落缩进需要先把长行设为回绕'],
  ['fogRadius', { fog: 'off' }, '需要先打开迷雾'],
  ['columns', { paging: 'off' }, '需要先把「流动」设为翻页'],
  ['cellLint', { schema: 'off' }, '需要先把「表头」设为识别表头与类型'],
  ['diffContext', {}, '需要先把「只看差异」设为开'],
  ['columns', { paging: 'on' }, ''],
  ['minimap', {}, ''],
])('%s under %j: "%s"', (id, options, reason) => {
  expect(availability(id, options)).toEqual({ available: reason === '', reason });
});

// An option that is missing on one side counts as changed, as `measure` and `fogRadius` do here.
// Line numbers move the text only while lines wrap.
it.each([
  ['line numbers without wrapping', { gutter: 'on' }, { gutter: 'off' }, ['gutter'], false],
  [
    'line numbers with wrapping',
    { gutter: 'on', wrap: 'on' },
    { gutter: 'off', wrap: 'on' },
    ['gutter'],
    true,
  ],
  ['measure as wrapping ends', { measure: 'full', wrap: 'on' }, { wrap: 'off' }, ['wrap', 'measure'], true],
  ['colour', { accent: 'on' }, { accent: 'off' }, ['accent'], false],
  ['fog', { fog: 'on', fogRadius: 'small' }, { fog: 'off' }, ['fog', 'fogRadius'], false],
  ['the minimap', { minimap: 'on' }, { minimap: 'off' }, ['minimap'], true],
  ['nothing', { wrap: 'on' }, { wrap: 'on' }, [], false],
  ['from no options', undefined, { density: 'loose' }, ['density'], true],
])('a change of %s', (_, prev, next, changed, geometry) => {
  expect(diffImpact(prev, next)).toEqual({ changed, geometry });
});

// The band corrects the rounding at both ends. At 12 px mono, loose gives 12 × 1.8 = 21.6, rounded
// to 22 and held down to 21. At 13 px serif the size is 18.85, so 19, and tight gives 31.35, so
// 31, which is raised to 32.
it.each([
  [12, 'mono', 12, [20, 21, 21]],
  [12, 'serif', 17, [29, 29, 30]],
  [13, 'mono', 13, [22, 22, 23]],
  [13, 'serif', 19, [32, 33, 34]],
  [15, 'mono', 15, [25, 26, 27]],
  [15, 'serif', 22, [37, 38, 39]],
])('metrics of %d px %s', (base, typeface, fontSize, heights) => {
  const metrics = ['tight', 'normal', 'loose'].map((density) => metricsOf({ typeface, density }, base));
  expect(metrics.map((metric) => metric.lineHeight)).toEqual(heights);
  expect(metrics[0]).toMatchObject({ fontSize, mono: typeface === 'mono', flow: false });
});

it('gives metrics for any options', () => {
  expect(metricsOf({})).toEqual({ fontSize: 13, lineHeight: 22, flow: false, mono: true });
  // An unknown density counts as tight, even when its name is a method found on every object.
  expect(metricsOf({ density: 'toString', wrap: 'on' })).toMatchObject({ lineHeight: 22, flow: true });
  // At 1 px no whole number fits the band: its lower end rounds up to 2, its upper end down to 1.
  // The lower one wins.
  expect(metricsOf({}, 1).lineHeight).toBe(2);
});
