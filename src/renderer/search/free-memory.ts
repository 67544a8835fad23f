/**
 * What this window's memory may grow to while a scan collects. The limit follows the machine's memory until a person has
 * gone on beyond it; a reading that fails never stops a scan.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { messageOf } from '../../core/app/faults.ts';
import {
  memoryLimitKB,
  nextMemoryLimitKB,
  overMemoryLimit,
  SCAN_MEM_CHECK_MS,
} from '../../core/search/memory-limit.ts';

/** When the memory was last looked at during a scan, in milliseconds; 0 at first. */
export interface MemoryWatch {
  lastMemCheck: number;
}

export interface Memory {
  readonly limitKB: number;
  /** The last reading has failed: nobody guards the scan. */
  readonly isBroken: boolean;
  /** What the window uses, once that is too much. Asks at most once a second for each scan. */
  excess(scan: MemoryWatch): Promise<number | null>;
  /** A person goes on. */
  raise(): void;
  setLimit(kb: number): void;
}

export function createMemory(
  { memoryInfo }: Pick<KoviReader, 'memoryInfo'>,
  now = () => performance.now(),
): Memory {
  let limitKB = memoryLimitKB(0);
  let isRaised = false;
  let isBroken = false;

  function noteMemoryUnavailable(reason: string): null {
    if (!isBroken) console.warn(`[search] 取不到内存占用，内存闸门本次不可用：${reason || '未知原因'}`);
    isBroken = true;
    return null;
  }

  async function readMemory(): Promise<number | null> {
    const reply = await memoryInfo().catch((error) => ({ error: messageOf(error) }));
    if (reply.error !== undefined) return noteMemoryUnavailable(reply.error);
    if (reply.systemTotalKB > 0 && !isRaised) limitKB = memoryLimitKB(reply.systemTotalKB);
    const usedKB = reply.privateKB || reply.residentSetKB;
    if (!(usedKB > 0)) return noteMemoryUnavailable('内存占用为 0');
    isBroken = false;
    return usedKB;
  }

  function setLimit(kb: number): void {
    limitKB = kb;
    isRaised = true;
  }

  return {
    get limitKB() {
      return limitKB;
    },
    get isBroken() {
      return isBroken;
    },
    async excess(scan) {
      if (scan.lastMemCheck > 0 && now() - scan.lastMemCheck < SCAN_MEM_CHECK_MS) return null;
      scan.lastMemCheck = now();
      const usedKB = await readMemory();
      return usedKB !== null && overMemoryLimit(usedKB, limitKB) ? usedKB : null;
    },
    raise: () => setLimit(nextMemoryLimitKB(limitKB)),
    setLimit,
  };
}
