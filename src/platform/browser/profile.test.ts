import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { prepareProfile } from './profile.ts';

it.each([
  ['missing', null, { enabled: false }],
  ['left empty by a full disk', '', { enabled: false }],
  ['cut off', '{"translate":{"ena', { enabled: false }],
  ['kept by the browser', '{"translate":{"enabled":true}}', { enabled: true }],
])(
  'offers no translation unless somebody has asked for it: settings that are %s',
  async (_, settings, expected) => {
    const folder = mkdtempSync(path.join(tmpdir(), 'kovi-profile-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const file = path.join(folder, 'Default', 'Preferences');
    mkdirSync(path.dirname(file));
    if (settings !== null) writeFileSync(file, settings);
    await prepareProfile(folder);
    expect(JSON.parse(readFileSync(file, 'utf8')).translate).toEqual(expected);
  },
);
