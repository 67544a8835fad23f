/*
 * Steps through a folder's pictures in a made-up window, where an open stays pending until the
 * test ends it. Steps can therefore overlap, and the tests compare the place in `now` with the
 * paths that were asked for. The list of files comes by a promise, so a test settles before it
 * relies on the list.
 */
import { expect, it } from 'vitest';
import type { ImageNeighbors } from '../../bridge/families/files.ts';
import { createFolderPictures } from './folder-pictures.ts';

type FolderPage = Parameters<typeof createFolderPictures>[0];

const FILES = ['/a.png', '/b.png', '/c.png', '/d.png'];
/**
 * `setImmediate` runs after the promise callbacks that are already waiting.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

/** A window whose opens end when told to, each with the picture or refused. */
function folderPage(files = FILES) {
  let shown = '/a.png';
  const closed = new AbortController().signal;
  const opens: { readonly path: string; end(isOpened: boolean): Promise<void> }[] = [];
  const page = {
    state: {
      get file() {
        return { kind: 'image', path: shown, closed };
      },
    },
    koviReader: {
      imageNeighbors: async (): Promise<ImageNeighbors> => ({ files, index: files.indexOf(shown) }),
    },
    opening: {
      openByPath: (path: string) =>
        new Promise((resolve) => {
          opens.push({
            path,
            async end(isOpened) {
              // `shown` changes before `enter`, since `imageNeighbors` finds the index by it.
              if (isOpened) {
                shown = path;
                folder.enter(path, closed);
              }
              resolve(isOpened ? { path } : null);
              await settle();
            },
          });
        }),
    },
  } as unknown as FolderPage;
  const folder = createFolderPictures(page, () => {});
  folder.enter(shown, closed);
  return { folder, opens };
}

it('goes on from where the last step leads, before its picture shows', async () => {
  const { folder, opens } = folderPage();
  await settle();
  // `goTo` counts from 1 and `index` from 0, so + 2 means the next picture: index 0 leads to place
  // 2, `/b.png`, then index 1 to place 3, `/c.png`.
  folder.goTo(folder.now.index + 2);
  folder.goTo(folder.now.index + 2);
  expect([opens.map(({ path }) => path), folder.isSettled]).toEqual([['/b.png', '/c.png'], false]);
  // This refusal comes when a later step is already under way, so it must not take the place back.
  await opens[0]!.end(false);
  expect(folder.now.index).toBe(2);
  await opens[1]!.end(true);
  expect([folder.now, folder.isSettled]).toEqual([{ files: FILES, index: 2 }, true]);
});

it('comes back to the picture that shows when a step is refused, and steps nowhere beyond the ends', async () => {
  const { folder, opens } = folderPage();
  folder.goTo(2);
  await settle();
  // Of four pictures, 0 and 5 are beyond the ends and 1 is the one that shows. The step to 2 came
  // before the list did and has opened nothing either.
  for (const place of [0, 1, 5]) folder.goTo(place);
  expect(opens).toEqual([]);
  folder.goTo(4);
  await opens[0]!.end(false);
  expect([folder.now.index, folder.isSettled]).toEqual([0, true]);
});

// `/a.png` shows but isn't listed, so the window answers with index -1 beside two files.
it('has no sequence where the folder doesn’t list the picture that shows', async () => {
  const { folder } = folderPage(['/b.png', '/c.png']);
  await settle();
  expect(folder.now).toEqual({ files: [], index: -1 });
});
