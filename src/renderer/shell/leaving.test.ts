import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createLeaving, type LeaveAnswer } from './leaving.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each<[string, number, boolean, string[], boolean]>([
  ['is done soon', 500, true, [], true],
  ['fails', 500, false, [], false],
  ['takes long', 9000, true, ['编辑内容正在保存'], false],
])(
  'asks whoever leaves during a save that %s only about what takes long',
  async (_, ms, isSaved, asked, leaves) => {
    const questions: string[] = [];
    const leaving = createLeaving(async (_title, reasons): Promise<LeaveAnswer> => {
      questions.push(...reasons);
      return 'cancel';
    });
    let saving: Promise<boolean> | null = new Promise((done) => {
      setTimeout(() => {
        saving = null;
        done(isSaved);
      }, ms);
    });
    leaving.guard({
      reasons: () => (saving ? ['编辑内容正在保存'] : []),
      save: async () => true,
      saving: () => saving,
      discard() {},
    });
    const answer = leaving.confirmLeave('关闭窗口');
    await vi.advanceTimersByTimeAsync(4000);
    expect([await answer, questions]).toEqual([leaves, asked]);
  },
);
