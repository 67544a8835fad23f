/**
 * Runs before each file of tests. When a test of the application fails, its message ends with what a person would have seen
 * at that moment: the status line, bars and dialogs of every window, and what the application has printed. A fault that an
 * application has told fails the test that met it, whatever its windows showed.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach } from 'vitest';
import { type RunningApp, runningApps, takeFaults } from './running-apps.ts';

/** A page that hangs is a reason too, and holds nobody up. */
const LONGEST_ANSWER_MS = 2000;

/** Also what an application told while it ended. */
afterAll(failForFaults);

afterEach(failForFaults);

function failForFaults(): void {
  const faults = takeFaults();
  if (faults.length > 0)
    throw new Error(`The application has told a fault of its own:\n${faults.join('\n')}`);
}

afterEach(async ({ task }) => {
  const failure = task.result?.state === 'fail' && task.result.errors?.at(-1);
  if (!failure || runningApps.size === 0) return;
  const told = (await Promise.all([...runningApps].map(tell))).join('\n');
  failure.message += `\n\n${told}`;
  // The runner prints nothing of a failure when the next try passes.
  if (task.result!.retryCount! < Number(task.retry ?? 0)) console.error(`${failure.message}\n`);
});

async function tell(app: RunningApp): Promise<string> {
  const windows = await Promise.all(app.pages().map(see));
  return [...windows, `The application has printed:\n${app.output().trim() || '(nothing)'}`].join('\n');
}

async function see(page: Page): Promise<string> {
  const late = new Promise<string>((resolve) => {
    setTimeout(resolve, LONGEST_ANSWER_MS, 'A window that does not answer').unref();
  });
  return Promise.race([page.evaluate(whatItShows), late]).catch((error) => `A window that is gone: ${error}`);
}

function whatItShows(): string {
  const messages = document.querySelectorAll('[role="status"], [role="alert"], [role="dialog"], dialog');
  const lines = [...messages]
    .filter((element) => element.checkVisibility({ visibilityProperty: true }) && element.textContent.trim())
    .map(
      (element) => `  ${element.id || element.className}: ${element.textContent.trim().replace(/\s+/g, ' ')}`,
    );
  return `The window "${document.title}" shows\n${lines.join('\n') || '  no message'}`;
}
