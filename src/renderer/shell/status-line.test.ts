/*
 * Drives the status line on fake timers, with a plain object for the element because
 * `createStatusLine` touches nothing but `textContent`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStatusLine } from './status-line.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('gives the place back to the file after some seconds, and keeps a failure until the next sentence', () => {
  const line = { textContent: '' };
  const { showStatus, keepStatus, describeFile } = createStatusLine(line);
  describeFile('3.0 MB');
  showStatus('已回到原文');
  describeFile('3.0 MB · 9 行');
  expect(line.textContent).toBe('已回到原文');
  // Ten seconds outlast the six that a sentence stands, and the newer of the two descriptions
  // appears.
  vi.advanceTimersByTime(10_000);
  expect(line.textContent).toBe('3.0 MB · 9 行');

  showStatus('已展开');
  // This also clears the timer that `showStatus` has just started; otherwise the failure would
  // vanish after six seconds.
  keepStatus('索引失败');
  vi.advanceTimersByTime(60_000);
  describeFile('3.1 MB');
  expect(line.textContent).toBe('索引失败');
  showStatus('已展开');
  vi.advanceTimersByTime(10_000);
  expect(line.textContent).toBe('3.1 MB');
});
