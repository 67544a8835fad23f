/*
 * Runs `describeAppPaths` with a stubbed `exists`, so no real folder is needed.
 */
import { expect, it } from 'vitest';
import { describeAppPaths } from './data-locations.ts';

it('names every folder in its own way of writing, and says why one has none', () => {
  // The trailing separator goes before the name is joined: `C:\Data\` gives `C:\Data\state`.
  // Without a `profileDir` the rare `browser` row is left out altogether, while `program` stays
  // with its reason.
  const { rows } = describeAppPaths({
    userDataDir: 'C:\\Data\\',
    workspaceRoot: '/books/',
    exists: (path) => path !== 'C:\\Data\\voices',
  });
  expect(rows.map(({ id, path, openable, reason }) => [id, path, openable, reason])).toEqual([
    ['user-data', 'C:\\Data\\', true, undefined],
    ['state', 'C:\\Data\\state', true, undefined],
    ['voices', 'C:\\Data\\voices', false, undefined],
    ['workspace-config', '/books/.kovi-reader', true, undefined],
    ['program', null, false, '开发运行，没有安装目录'],
  ]);
  const { rows: apart } = describeAppPaths({ userDataDir: '/d', profileDir: '/snap/p', exists: () => true });
  expect(apart.find(({ id }) => id === 'browser')).toMatchObject({ path: '/snap/p', openable: true });
  // Again there is no `browser` row, so index 3 is `workspace-config` and index 4 is `program`.
  const { rows: without } = describeAppPaths({ userDataDir: '/d', installDir: '/app', exists: () => true });
  expect(without[3]).toMatchObject({ path: null, reason: expect.stringContaining('还没有打开工作区') });
  expect(without[4]).toMatchObject({ path: '/app', openable: true });
});
