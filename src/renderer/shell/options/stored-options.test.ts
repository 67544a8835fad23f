/*
 * Runs the option memory against a page made of fakes: a map for the storage, a list of prepared
 * answers for saving, and a list of the banners that still stand. Each test builds its own page,
 * so no state passes from one to the next. Choices take effect at once, but saving goes on behind
 * promises, so a test settles before it looks at saves or banners.
 */
import { describe, expect, it } from 'vitest';
import { applyPreset } from '../../../core/view/presets.ts';
import type { ViewSaveAnswer } from '../base.ts';
import type { ConflictActions } from '../conflict-banner.ts';
import type { OpenFile } from '../open-file.ts';
import { createStateStore } from '../state.ts';
import { createOptionMemory, OPT_DEFAULT_KEY, OPT_MEMORY_KEY } from './stored-options.ts';

const file = { path: '/p/a.txt', name: 'a.txt' };
/**
 * An immediate runs only after the pending promise callbacks, and the fakes answer without timers,
 * so a whole chain of save, conflict, reload and second save is over by then.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

/**
 * Each save takes the next of the answers, and once they run out it succeeds. What is stored stays
 * the same however often it is loaded, whatever was saved.
 */
function optionsPage({ answers = [] as ViewSaveAnswer[], stored = null as object | null } = {}) {
  const store = createStateStore();
  // The file has to be the open one, or the memory would keep its banners to itself. Path and name
  // are enough for that, hence the cast.
  store.change({ file: file as OpenFile });
  const disk = new Map<string, string>();
  const saves: unknown[] = [];
  const banners: { message: string; actions?: ConflictActions }[] = [];
  const options = createOptionMemory({
    state: store.state,
    storage: { getItem: (key) => disk.get(key) ?? null, setItem: (key, text) => void disk.set(key, text) },
    seams: {
      view: {
        async save(_path, entry) {
          saves.push(entry);
          return answers.shift() ?? { ok: true, rev: 'r' };
        },
      },
      import: { pick: null, import: null },
    },
    koviReader: {
      project: { loadView: async () => stored, saveView: async () => false, loadStyle: async () => null },
    },
    conflictBanner: {
      showConflictBanner(message, actions) {
        const banner = { message, actions };
        banners.push(banner);
        // Taking a banner back removes it from the list, so an empty list means that nothing is
        // left on the screen.
        return () => void banners.splice(banners.indexOf(banner), 1);
      },
    },
  });
  return { ...store, options, disk, saves, banners };
}

describe('display options of a file', () => {
  it('come from the file, else the default of its kind, else the project, else the domain', async () => {
    // Sources are added from the weakest to the strongest, and each must win over those before it.
    const { options, change, disk } = optionsPage({ stored: { preset: 'read', diff: { wrap: 'maybe' } } });
    const source = () => options.resolveOptions(file, 'text').source;
    expect(source()).toBe('domain');
    change({ projectStyle: { preset: 'read' } });
    expect(source()).toBe('project');
    disk.set(OPT_DEFAULT_KEY, JSON.stringify({ text: { preset: 'plain', diff: {} } }));
    expect(source()).toBe('default');
    // Another spelling of the same path: the entry must still be found under the file's one key.
    await options.prefetchProjectView('/p/./a.txt');
    // A bad value costs only itself: the preset's own stands.
    expect(options.resolveOptions(file, 'text')).toMatchObject({
      source: 'file',
      base: 'read',
      opts: { wrap: 'on', typeface: 'serif' },
    });
  });

  it('are kept as what differs from their preset', async () => {
    const { options, disk, saves } = optionsPage();
    options.rememberOptions(file, { ...applyPreset('read'), fog: 'on' }, 'text');
    await settle();
    // With the fog on, the options match no preset, so the entry sets out from the page's current
    // one, plain, and the serif typeface of the other preset has to be in the diff.
    expect(saves).toEqual([
      { preset: 'plain', diff: expect.objectContaining({ fog: 'on', typeface: 'serif' }) },
    ]);
    // The project has taken the entry, so the page drops its own copy.
    expect(disk.get(OPT_MEMORY_KEY)).toBe('{}');
  });

  it('keep a choice against what files of the kind start with', async () => {
    const { options } = optionsPage();
    const book = { path: '/p/a.epub', name: 'a.epub' };
    expect(options.resolveOptions(book, 'epub').opts.paging).toBe('on');
    // Books start with paging on. The choice against it has to be stored even where it equals the
    // preset's own value, or the start value would come back.
    options.rememberOptions(book, { ...options.resolveOptions(book, 'epub').opts, paging: 'off' }, 'epub');
    expect(options.resolveOptions(book, 'epub').opts.paging).toBe('off');
  });

  it('can become the default of all files of a kind', () => {
    const { options } = optionsPage();
    options.rememberDefault({ ...applyPreset('read'), gutter: 'on' }, 'text');
    expect(options.resolveOptions({ path: '/q/b.txt', name: 'b.txt' }, 'text')).toMatchObject({
      source: 'default',
      opts: { gutter: 'on', typeface: 'serif' },
    });
    // Defaults are kept by domain, so the one saved for text leaves tables alone.
    expect(options.resolveOptions({ path: '/q/b.csv', name: 'b.csv' }, 'table').source).toBe('domain');
  });

  it('are never lost in a conflict: the person takes the other state or keeps this one', async () => {
    const conflict = { ok: false, conflict: true, currentRev: 'x', error: 'stale-base' } as const;
    const { options, saves, banners } = optionsPage({ answers: [conflict] });
    // Nothing was loaded for this file before, so the memory can't tell that the project's entry
    // is unchanged, and the conflict goes to the person.
    options.rememberOptions(file, applyPreset('read', ['wrap']), 'text');
    await settle();
    // The entry that lost is dropped until the person decides.
    expect(options.isCached('/p/a.txt')).toBe(false);
    expect(banners[0]!.message).toBe('显示设置在其他窗口被修改，本地改动尚未落盘');
    // Keeping sends the same entry again. No prepared answer is left, so this second save succeeds
    // and takes the banner back.
    banners[0]!.actions!.onKeep!();
    await settle();
    expect(saves).toHaveLength(2);
    expect([options.isCached('/p/a.txt'), banners]).toEqual([true, []]);
  });

  it('are saved again without a word when only another file of the project has changed', async () => {
    const conflict = { ok: false, conflict: true, currentRev: 'x', error: 'stale-base' } as const;
    const { options, saves, banners } = optionsPage({ answers: [conflict], stored: { preset: 'read' } });
    // Needed for the silent retry: after the conflict the entry is loaded again and compared with
    // this one. Both are the same, so the entry is saved a second time, and nobody is asked.
    await options.prefetchProjectView(file.path);
    options.rememberOptions(file, applyPreset('plain'), 'text');
    await settle();
    expect([saves.length, banners]).toEqual([2, []]);
  });

  it('stay with the page while the project refuses them, before what it has, and say so once', async () => {
    const refusals: ViewSaveAnswer[] = [false, { ok: false, error: 'read-only' }];
    const { options, banners, disk } = optionsPage({ answers: refusals, stored: { preset: 'plain' } });
    // Both saves are refused, one after the other, but the file is already marked by the first, so
    // a single banner stands.
    for (let n = 0; n < 2; n++) options.rememberOptions(file, applyPreset('read'), 'text');
    await settle();
    expect(banners.map(({ message }) => message)).toEqual(['显示设置未落盘（项目拒绝或越界），本地已保留']);
    // Another folder is the window's, and the file is opened again.
    options.invalidateViewCache();
    await options.prefetchProjectView(file.path);
    // The project's plain entry is at hand again, yet the refused choice in the page's storage is
    // looked up first and wins.
    expect(options.resolveOptions(file, 'text')).toMatchObject({ source: 'file', base: 'read' });
    // The third save has no prepared answer and succeeds, which takes back the banner and empties
    // the page's storage.
    options.rememberOptions(file, applyPreset('read'), 'text');
    await settle();
    expect([banners, disk.get(OPT_MEMORY_KEY)]).toEqual([[], '{}']);
  });
});
