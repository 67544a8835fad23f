/** The applications that run in this process of tests, for those who ask what they show. */
import type { Page } from 'playwright-core';

export interface RunningApp {
  /** What the main process has printed so far. */
  output(): string;
  /** The windows that are open now. */
  pages(): readonly Page[];
}

export const runningApps = new Set<RunningApp>();
