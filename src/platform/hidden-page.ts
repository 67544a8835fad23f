/**
 * Pages without a window, for work that may never end or take all memory. Each has a profile of its own, kept in memory, and
 * thereby a process that it shares with no window.
 */

import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { mayFail, messageOf } from '../core/app/faults.ts';
import type { Connection } from './browser/connection.ts';
import type { Desktop, HiddenPage } from './types.ts';

export interface HiddenPages {
  readonly open: Desktop['openHiddenPage'];
  /** Whether what lives in this context of the browser is such a page, and no window. */
  owns(context: string | undefined): boolean;
}

const MEMORY_PAGE_BYTES = 4096;

export function createHiddenPages(connection: Connection, pageDir: string): HiddenPages {
  const { browser } = connection;
  const contexts = new Set<string>();
  let canHide: Promise<boolean> | undefined;

  /** An older browser doesn't know the word, and would show a window. It complains that the address is missing. */
  async function knowsHidden(): Promise<boolean> {
    const nonsense = { hidden: 'yes' } as never;
    const complaint = await browser.call('Target.createTarget', nonsense).then(String, messageOf);
    return complaint.includes('hidden');
  }

  async function pageProcesses() {
    const { processInfo } = await browser.call('SystemInfo.getProcessInfo');
    return processInfo.filter(({ type }) => type === 'renderer');
  }

  async function open(script: string): Promise<HiddenPage> {
    const others = new Set((await pageProcesses()).map(({ id }) => id));
    const { browserContextId } = await browser.call('Target.createBrowserContext', { disposeOnDetach: true });
    contexts.add(browserContextId);
    const { targetId } = await browser.call('Target.createTarget', {
      url: 'about:blank',
      hidden: true,
      background: true,
      browserContextId,
    });
    const { sessionId } = await browser.call('Target.attachToTarget', { targetId, flatten: true });
    const session = connection.page(sessionId);
    // What is asked of it from then on would never be answered.
    session.on('Inspector.targetCrashed', end);
    // Disposed of earlier, its page would go on.
    session.onEnd(() => {
      browser.call('Target.disposeBrowserContext', { browserContextId }).catch(mayFail);
    });

    async function ask(expression: string): Promise<unknown> {
      const call = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails: failure } = await session.call('Runtime.evaluate', call);
      if (failure) throw new Error(failure.exception?.description ?? failure.text);
      return result.value;
    }
    async function heapBytes(): Promise<number> {
      const { usedSize, embedderHeapUsedSize = 0 } = await session.call('Runtime.getHeapUsage');
      return usedSize + embedderHeapUsedSize;
    }
    function end(): void {
      session.failCalls('the page was ended');
      browser.call('Target.closeTarget', { targetId }).catch(mayFail);
    }
    try {
      // Whether it waits for that depends on the browser.
      await session.call('Runtime.runIfWaitingForDebugger');
      await ask(`${await readFile(path.join(pageDir, script), 'utf8')}\n;null`);
      // A window that has opened meanwhile may be among them.
      const own = (await pageProcesses()).map(({ id }) => id).filter((id) => !others.has(id));
      return {
        ask,
        end,
        memory: async () => residentBytes(own) ?? heapBytes(),
        async objects() {
          await session.call('HeapProfiler.collectGarbage');
          return heapBytes();
        },
        async processorTime() {
          const all = await pageProcesses();
          return all.reduce((sum, { id, cpuTime }) => sum + (own.includes(id) ? 1000 * cpuTime : 0), 0);
        },
      };
    } catch (error) {
      end();
      throw error;
    }
  }

  return {
    owns: (context) => context !== undefined && contexts.has(context),
    async open(script) {
      canHide ??= knowsHidden();
      return (await canHide) ? open(script) : null;
    },
  };
}

/** Null where the system doesn't tell. */
function residentBytes(processes: readonly number[]): number | null {
  if (process.platform !== 'linux') return null;
  try {
    const tables = processes.map((id) => readFileSync(`/proc/${id}/statm`, 'utf8'));
    return tables.reduce((sum, table) => sum + MEMORY_PAGE_BYTES * Number(table.split(' ')[1]), 0);
  } catch {
    return null;
  }
}
