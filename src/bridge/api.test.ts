/*
 * Tests the page's reader and the main side's handlers together, over a transport that is only
 * function calls. `joined` wires both ends and records each request, so tests can check what was
 * sent, what came back and which pushes arrived. Each test that needs the two sides joins a fresh
 * pair, since the reader keeps display entry bases between calls.
 */
import { describe, expect, it } from 'vitest';
import { createKoviReader } from './api.ts';
import { FAMILIES, TOP_LEVEL } from './catalogue.ts';
import { createHandlers } from './handlers.ts';
import type { MainTransport, PageId, PageTransport } from './transport.ts';

const page = 1 as PageId;

/** Both sides joined without a desktop layer between them. */
function joined() {
  let answer: Parameters<MainTransport['handleRequests']>[0] = () => undefined;
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const sent: (readonly unknown[])[] = [];
  const main: MainTransport = {
    handleRequests: (handler) => {
      answer = handler;
    },
    push: (_page, channel, payload) => {
      for (const fn of listeners.get(channel) ?? []) fn(payload);
    },
  };
  const transport: PageTransport = {
    facts: { platform: 'linux', channel: 'dev', appVersion: '1.0.0', testMode: false },
    async request(channel, args) {
      // Recorded before it is answered, so a request that fails still shows up in `sent`.
      sent.push([channel, ...args]);
      return answer(page, channel, args);
    },
    subscribe(channel, fn) {
      // A wrapper for each subscription: the set would merge the same `fn` added twice, and ending
      // one subscription would end both.
      const own = (payload: unknown) => fn(payload);
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(own));
      return () => listeners.get(channel)?.delete(own);
    },
    pathForFile: () => '',
  };
  return { reader: createKoviReader(transport), handlers: createHandlers(main), sent };
}

describe('the catalogue', () => {
  it('gives each method a channel of its own, except the two directions of the line mapping', () => {
    const methods = [TOP_LEVEL, ...Object.values(FAMILIES)].flatMap((group) => Object.values(group));
    const channels = methods.map((method) => method.channel);
    // Keeps each repeat of a channel after its first use, so a channel with two methods is listed
    // once.
    const shared = channels.filter((channel, index) => channels.indexOf(channel) !== index);
    expect(shared).toEqual(['bigfile:map-line']);
  });

  it.each([
    [(r: Reader) => r.editLoad('p'), ['book:edit-load', { path: 'p', startLine: 0 }]],
    [(r: Reader) => r.editLoad('p', 120), ['book:edit-load', { path: 'p', startLine: 120 }]],
    [(r: Reader) => r.editLoad('p', { endLine: 500 }), ['book:edit-load', { path: 'p', endLine: 500 }]],
    [(r: Reader) => r.editLoad('p', null), ['book:edit-load', { path: 'p' }]],
    [(r: Reader) => r.asset('book', 'a.png'), ['book:asset', 'book', 'a.png']],
    [(r: Reader) => r.bigfile.toFilteredIndex('p', 7), ['bigfile:map-line', { path: 'p', originalLine: 7 }]],
    [
      (r: Reader) => r.bigfile.search('p', 'x', { limit: 3 }),
      ['bigfile:search', { path: 'p', query: 'x', limit: 3 }],
    ],
    [(r: Reader) => r.memoryInfo(), ['app:memory-info']],
  ])('sends %s', async (call, expected) => {
    const { reader, sent } = joined();
    // No handler is registered here, so the call may reject; only the request it sent matters.
    await call(reader).catch(() => {});
    // Strict equality also tells a missing key from one that is `undefined`, as with `startLine`
    // after `null`.
    expect(sent).toStrictEqual([expected]);
  });
});

type Reader = ReturnType<typeof joined>['reader'];

describe('the base of display entries', () => {
  it('chains from load to save, follows conflicts and is forgotten with a damaged store', async () => {
    const { reader, handlers, sent } = joined();
    // The replies are used up in order. The second load has no base, which makes the reader forget
    // the one it holds.
    const loads = [
      { entry: null, base: 'r1' },
      { entry: { preset: 'read' }, base: null },
    ];
    const saves = [
      { ok: true, rev: 'r2' } as const,
      { ok: false, conflict: true, currentRev: 'r9', error: 'stale-base' } as const,
      false as const,
      { ok: true, rev: 'r10' } as const,
      { ok: true, rev: 'r11' } as const,
    ];
    handlers.handle('project:view-load', () => loads.shift()!);
    handlers.handle('project:view-save', () => saves.shift()!);

    expect(await reader.project.loadView('a')).toBe(null);
    for (let i = 0; i < 4; i++) await reader.project.saveView('a', { preset: 'plain' });
    expect(await reader.project.loadView('a')).toEqual({ preset: 'read' });
    await reader.project.saveView('a', null);

    const bases = sent
      .filter(([channel]) => channel === 'project:view-save')
      .map(([, payload]) => (payload as { base?: string }).base);
    // The first save sends the loaded r1 and gets r2; the second sends r2 and learns r9 from the
    // conflict. The third sends r9 and gets `false`, which changes nothing, so the fourth sends r9
    // again. Its r10 is dropped by the second load, and the last save goes without a base.
    expect(bases).toEqual(['r1', 'r2', 'r9', 'r9', undefined]);
  });
});

describe('pushes', () => {
  it('reach whitelisted subscribers only, each subscription on its own', () => {
    const { reader, handlers } = joined();
    const seen: unknown[] = [];
    const listen = (payload: unknown) => seen.push(payload);
    const end = reader.on('window:maximize', listen);
    reader.on('window:maximize', listen);
    // The cast gets the name past the type check; at run time `on` finds it missing from the
    // whitelist and subscribes to nothing.
    reader.on('update:progress' as 'window:maximize', listen);
    handlers.push(page, 'window:maximize', { maximized: true });
    end();
    // Ending twice removes nothing more: the second subscription of the same listener must live
    // on.
    end();
    handlers.push(page, 'window:maximize', { maximized: false });
    handlers.push(page, 'update:progress', { phase: 'ready', version: '2.0.0' });
    // The first push arrives twice, once for each subscription, and the second push once.
    expect(seen).toEqual([{ maximized: true }, { maximized: true }, { maximized: false }]);
  });
});

it('names the channel that nobody handles', async () => {
  const { reader } = joined();
  await expect(reader.voices.catalog()).rejects.toThrow('voice:catalog');
});
