import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { reachableProfile, snapOf } from './snap.ts';

it.runIf(process.platform === 'linux')('keeps a profile where the browser can write', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-snap-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const script = path.join(folder, 'chromium-browser');
  writeFileSync(script, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  const ordinary = path.join(folder, 'chromium');
  writeFileSync(ordinary, '#!/bin/sh\nexec /usr/lib/chromium/chromium "$@"\n');
  expect([script, '/snap/bin/chromium', ordinary, '/none'].map(snapOf)).toEqual([
    ...['chromium', 'chromium', null, null],
  ]);

  const own = /^\/home\/k\/snap\/chromium\/common\/kovi-reader-\w+$/;
  const hidden = '/home/k/.config/kovi-reader/browser';
  expect(reachableProfile(script, hidden, '/home/k')).toMatch(own);
  expect(reachableProfile(script, '/tmp/data/browser', '/home/k')).toMatch(own);
  expect(reachableProfile(script, '/home/k/data/browser', '/home/k')).toBe('/home/k/data/browser');
  expect(reachableProfile(ordinary, hidden, '/home/k')).toBe(hidden);
});
