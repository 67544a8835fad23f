/** The applications that run in this process of tests, for those who ask what they show, and the faults that they told. */
import type { Page } from 'playwright-core';

export interface RunningApp {
  /** What the main process has printed so far. */
  output(): string;
  /** The windows that are open now. */
  pages(): readonly Page[];
}

export const runningApps = new Set<RunningApp>();

/** An error that only wrong code throws, with the lines of its stack. What the system refuses has a code in brackets. */
const FAULT = /^.*\b(?:Type|Range|Reference)Error: .*(?:\n {4}at .*)*/gm;

let heard = '';

/** Takes what an application prints. */
export function listenForFaults(text: string): void {
  heard += text;
}

/** The faults told since the last call, also by applications that have ended since. */
export function takeFaults(): readonly string[] {
  const faults = heard.match(FAULT) ?? [];
  heard = '';
  return faults;
}
