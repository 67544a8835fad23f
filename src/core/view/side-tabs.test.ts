/*
 * Compares the three tabs of each domain with one table row, then asks `panelTabAvailable` the
 * same question by id, so that both ways of asking must agree.
 */
import { expect, it } from 'vitest';
import { type PanelTabContext, panelTabAvailable, panelTabsFor } from './side-tabs.ts';

const ALL_TOOLS = ['regex', 'case', 'replace', 'extract', 'marks'];

// Null stands for an unavailable tab, whose reason isn't compared. An unknown domain can still be
// searched, but the full set of tools is tied to the id "text", which leaves it only "case".
it.each<[PanelTabContext, contents: string[] | null, extras: string[], tools: string[] | null]>([
  [{}, null, ['resetFog'], ALL_TOOLS],
  [{ domain: 'text' }, null, ['resetFog'], ALL_TOOLS],
  [{ domain: 'table' }, null, [], null],
  [{ domain: 'epub' }, ['chapters', 'annotations'], ['resetFog'], ['case']],
  [{ domain: 'word' }, ['chapters', 'annotations'], ['resetFog'], ['case']],
  [{ domain: 'pdf' }, null, ['zoom', 'resetFog'], null],
  [{ domain: 'pdf', hasOutline: true }, ['outline'], ['zoom', 'resetFog'], null],
  [{ domain: 'image' }, null, ['zoom', 'resetFog'], null],
  [{ domain: 'nope' }, null, ['resetFog'], ['case']],
])('under %j', (context, contents, extras, tools) => {
  const [toc, style, search] = panelTabsFor(context);
  expect(toc.available ? toc.sections : null).toEqual(contents);
  expect(style).toMatchObject({ available: true, extras });
  expect(search.available ? search.tools : null).toEqual(tools);
  const available = ['toc', 'style', 'search', 'nope'].map((id) => panelTabAvailable(context, id));
  expect(available).toEqual([toc.available, true, search.available, false]);
});
