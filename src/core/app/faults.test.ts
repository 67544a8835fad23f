/*
 * Puts each error through both `messageOf` and `mayFail`, and checks the sentence as well as what
 * reaches the console.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { mayFail, messageOf } from './faults.ts';

const OURS = '程序出了错，请再试一次';

it.each([
  [new TypeError("Cannot read properties of undefined (reading 'x')"), OURS],
  [new RangeError('Maximum call stack size exceeded'), OURS],
  [structuredClone(new ReferenceError('x is not defined')), OURS],
  [
    Object.assign(new TypeError('The "path" argument'), { code: 'ERR_INVALID_ARG_TYPE' }),
    'The "path" argument',
  ],
  [new TypeError('fetch failed', { cause: new Error('ECONNREFUSED') }), 'fetch failed'],
  [new Error('磁盘空间不足'), '磁盘空间不足'],
  ['已取消', '已取消'],
])('tells faults with their stack, and refusals to the person alone: %s', (error, sentence) => {
  // `tellFault` looks up `console.error` at each call and falls back to it where there is no
  // `reportError`, so the spy catches what it tells.
  const told = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => told.mockRestore());
  expect(messageOf(error)).toBe(sentence);
  expect(mayFail(error)).toBeNull();
  // A fault is told twice, once by each function; a refusal not at all.
  expect(told.mock.calls).toEqual(sentence === OURS ? [[error], [error]] : []);
});
