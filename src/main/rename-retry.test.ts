import { describe, expect, it } from 'vitest';
import { withRenameRetry } from './rename-retry.ts';

describe('withRenameRetry', () => {
  /** An attempt that fails as often as there are codes, and the waits between the tries. */
  async function run(...codes: string[]) {
    const waits: number[] = [];
    const attempt = () => {
      const code = codes.shift();
      if (code) throw Object.assign(new Error(code), { code });
    };
    const result = await withRenameRetry(attempt, { sleep: (ms) => waits.push(ms) }).catch((e) => e.code);
    return { result, waits };
  }

  it('waits longer each time and gives up after four retries', async () => {
    expect(await run()).toEqual({ result: 0, waits: [] });
    expect(await run('EPERM', 'EBUSY')).toEqual({ result: 2, waits: [20, 40] });
    expect(await run(...Array(5).fill('EACCES'))).toEqual({ result: 'EACCES', waits: [20, 40, 80, 160] });
    expect(await run('ENOSPC')).toEqual({ result: 'ENOSPC', waits: [] });
  });
});
