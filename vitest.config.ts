import { availableParallelism } from 'node:os';
import path from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { ENGINE, onPath } from './scripts/system-packages.mjs';
import { watForTests } from './scripts/wat.mjs';

const runs = path.join(import.meta.dirname, 'test');
const browser = process.env.KOVI_BROWSER ?? '';

/** The long ones first. How long each takes is known only from the second time on. */
class RunsOfTheApplicationFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isRun = ({ moduleId }: TestSpecification) => Number(moduleId.startsWith(runs));
    return (await super.sort(files)).toSorted((a, b) => isRun(b) - isRun(a));
  }
}

export default defineConfig({
  plugins: [watForTests],
  test: {
    include: ['src/**/*.test.ts', 'test/**/*.test.ts'],
    setupFiles: ['test/choose-browser.ts', 'test/tell-why.ts'],
    provide: {
      browser,
      engine: !browser && onPath(ENGINE) ? path.join(runs, 'engine.sh') : browser,
    },
    sequence: { sequencer: RunsOfTheApplicationFirst },
    // Tests of a window wait much of their time.
    maxWorkers: availableParallelism() + 1,
    isolate: false,
    // A dozen applications and browsers run at once. What a window shows comes when it comes, and what fails for that alone
    // passes the next time: a busy machine is no fault of the application.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 20_000 } },
    retry: 1,
  },
});
