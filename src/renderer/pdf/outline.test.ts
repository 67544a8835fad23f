import { expect, it } from 'vitest';
import { readOutline } from './outline.ts';

type Source = Parameters<typeof readOutline>[0];

const ref = (num: number) => ({ num, gen: 0 });
const item = (title: string, dest: unknown, items: unknown[] = []) => ({ title, dest, items });

function sourceWith(outline: unknown): Source {
  return {
    getOutline: async () => outline,
    getDestination: async (name: string) => (name === 'chapter' ? [ref(12), { name: 'Fit' }] : null),
    async getPageIndex({ num }: { num: number }) {
      if (num > 100) throw new Error('no such page');
      return num;
    },
  } as unknown as Source;
}

it('lists an outline row by row, with the pages that can be told', async () => {
  const outline = [
    item(' Preface ', [ref(0)], [item('', 'chapter'), item('by number', [7, { name: 'Fit' }])]),
    item('broken', [ref(999)], [item('below it', [ref(3)])]),
    item('a name nobody knows', 'gone'),
    item('a link to elsewhere', null),
  ];
  expect(await readOutline(sourceWith(outline))).toEqual([
    { title: 'Preface', level: 0, page: 0 },
    { title: '（未命名）', level: 1, page: 12 },
    { title: 'by number', level: 1, page: 7 },
    { title: 'broken', level: 0, page: null },
    { title: 'below it', level: 1, page: 3 },
    { title: 'a name nobody knows', level: 0, page: null },
    { title: 'a link to elsewhere', level: 0, page: null },
  ]);
});

it('has no rows without an outline, or with one that can’t be read', async () => {
  expect(await readOutline(sourceWith(null))).toEqual([]);
  const failing = { ...sourceWith(null), getOutline: () => Promise.reject(new Error('damaged')) };
  expect(await readOutline(failing)).toEqual([]);
});
