import path from 'node:path';
import { expect, it } from 'vitest';
import { applyChannel, detectChannel } from './run-channel.ts';

it.each([
  [false, undefined, 'dev'],
  [true, undefined, 'stable'],
  [true, '', 'stable'],
  [true, 'dev', 'dev'],
  [false, 'stable', 'stable'],
])('packaged %s with KOVI_CHANNEL %j is the channel %s', (packaged, named, channel) => {
  expect(detectChannel({ packaged }, { KOVI_CHANNEL: named })).toBe(channel);
});

it('stops at an unknown channel and names the known ones', () => {
  expect(() => detectChannel({ packaged: false }, { KOVI_CHANNEL: 'beta' })).toThrow(
    'KOVI_CHANNEL 值非法：beta。可选：dev / stable',
  );
});

it('gives each channel a folder of its own, unless the command line names one', () => {
  const build = { packaged: false, version: '1.0.0', folder: '/app' };
  const run = (...argv: string[]) => applyChannel(build, 'dev', ['node', ...argv], '/home/me/.config');
  expect(run()).toMatchObject({
    name: 'kovi-reader-dev',
    userDataDir: path.join('/home/me/.config/kovi-reader-dev'),
  });
  expect(run('--user-data-dir=/data')).toMatchObject({
    name: 'kovi-reader-dev',
    userDataDir: path.resolve('/data'),
  });
  expect(applyChannel(build, 'stable', [], '/c').userDataDir).toBe(path.join('/c/kovi-reader'));
});
