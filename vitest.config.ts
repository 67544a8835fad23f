import { defineConfig } from 'vitest/config';
import { watForTests } from './scripts/wat.mjs';

export default defineConfig({
  test: {
    projects: [
      // Most take milliseconds; those with large files wait for a busy disk.
      {
        plugins: [watForTests],
        test: { name: 'unit', include: ['src/**/*.test.ts'], testTimeout: 30_000, isolate: false },
      },
      {
        test: {
          name: 'app',
          include: ['test/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // What a window shows comes when it comes: a busy machine is no fault of the application.
          expect: { poll: { timeout: 20_000 } },
          // A dozen applications and browsers run at once: what fails for that alone passes the next time.
          retry: 2,
          isolate: false,
        },
      },
    ],
  },
});
