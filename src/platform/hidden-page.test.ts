import { expect, it } from 'vitest';
import type { Connection } from './browser/connection.ts';
import { createHiddenPages } from './hidden-page.ts';

it('opens nothing in a browser that would show a window', async () => {
  const calls: unknown[] = [];
  const browser = {
    async call(method: string, params: unknown) {
      calls.push([method, params]);
      throw new Error(
        'Target.createTarget: Failed to deserialize params.url - BINDINGS: mandatory field missing',
      );
    },
  };
  const pages = createHiddenPages({ browser } as unknown as Connection, '/');
  expect([await pages.open('a.js'), await pages.open('a.js')]).toEqual([null, null]);
  // Without an address nothing opens.
  expect(calls).toEqual([['Target.createTarget', { hidden: 'yes' }]]);
});
