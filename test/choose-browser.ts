/**
 * Runs before each file of tests. Those about windows, the application's start and its end get the browser that people
 * have. All others get its engine alone, where the machine has it: that starts in half the time.
 */
import { expect, inject } from 'vitest';

declare module 'vitest' {
  interface ProvidedContext {
    /** What KOVI_BROWSER says. */
    readonly browser: string;
    readonly engine: string;
  }
}

const aboutWindows = /[/\\]test[/\\](app|chrome|platform)[/\\]/;

process.env.KOVI_BROWSER = inject(aboutWindows.test(expect.getState().testPath ?? '') ? 'browser' : 'engine');
