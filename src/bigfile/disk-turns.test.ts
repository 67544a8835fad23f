import { expect, it } from 'vitest';
import { folderTurns, inDiskTurn } from './disk-turns.ts';

it('asks each disk one thing at a time, and goes on after a failure', async () => {
  const asked: string[] = [];
  const ask = (disk: bigint, name: string, answer: Promise<unknown> = Promise.resolve()) =>
    inDiskTurn(disk, () => {
      asked.push(name);
      return answer;
    });
  let fail!: (error: Error) => void;
  const slow = ask(
    -1n,
    'slow',
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  const next = ask(-1n, 'next');
  await ask(-2n, 'other disk');
  expect(asked).toEqual(['slow', 'other disk']);
  fail(new Error('gone'));
  await expect(slow).rejects.toThrow('gone');
  await next;
  expect(asked).toEqual(['slow', 'other disk', 'next']);
});

it.each([
  [64, 8],
  [4, 1],
])('has %i threads ask for %i files of a folder, and for each once', async (threads, most) => {
  const { inFolderTurn } = folderTurns(threads);
  let comeBack!: () => void;
  const back = new Promise<void>((done) => {
    comeBack = done;
  });
  const asked: string[] = [];
  const choose = (path: string, answer?: Promise<void>) =>
    inFolderTurn(path, async () => {
      asked.push(path);
      await answer;
    });
  const hanging = Array.from({ length: most }, (_, i) => `/share/${i}.png`);
  const chosen = hanging.flatMap((path) => [choose(path, back), choose(path, back)]);
  const next = choose('/share/next.png');
  await choose('/elsewhere/a.png');
  expect(asked).toEqual([...hanging, '/elsewhere/a.png']);
  comeBack();
  await Promise.all([...chosen, next]);
  expect(asked).toHaveLength(2 * most + 2);
});

it.each([64, 4])('opens a slow file again, and others beside it, with %i threads', async (threads) => {
  const { inFolderTurn, inReadingTurn } = folderTurns(threads);
  void inReadingTurn('/cloud/a.txt', () => new Promise(() => {}));
  for (const path of ['/cloud/a.txt', '/cloud/b.txt']) {
    expect(await inFolderTurn(path, async () => 'opened')).toBe('opened');
    expect(await inReadingTurn(path, async () => 'read')).toBe('read');
  }
});
