import { expect, it } from 'vitest';
import { inDiskTurn } from './disk-turns.ts';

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
