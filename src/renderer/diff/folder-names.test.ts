import { expect, it } from 'vitest';
import { differingFolders } from './folder-names.ts';

it.each([
  ['/x/a.txt', '/x/b.txt', null],
  ['/x/v1/src/a.txt', '/x/v2/src/a.txt', ['v1', 'v2']],
  ['/x/a.txt', '/x/old/a.txt', ['x', 'x/old']],
  ['/a.txt', '/old/a.txt', ['/', '/old']],
  ['C:\\new\\lib\\a.txt', 'D:\\lib\\a.txt', ['C:/new', 'D:']],
])('%s and %s', (a, b, folders) => {
  expect(differingFolders(a, b)).toEqual(folders);
});
