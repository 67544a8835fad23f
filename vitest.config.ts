import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { watForTests } from './scripts/wat.mjs';

export default defineConfig({
  test: {
    // Tests of a window wait much of their time.
    maxWorkers: availableParallelism() + 1,
    projects: [
      {
        plugins: [watForTests],
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts'],
          isolate: false,
          // Most take milliseconds. Those with large files, and with processes of their own, depend on what else runs.
          testTimeout: 30_000,
          retry: 1,
        },
      },
      {
        test: {
          name: 'app',
          include: ['test/**/*.test.ts'],
          isolate: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // What a window shows comes when it comes: a busy machine is no fault of the application.
          expect: { poll: { timeout: 20_000 } },
          // A dozen applications and browsers run at once: what fails for that alone passes the next time.
          retry: 2,
        },
      },
    ],
  },
});
