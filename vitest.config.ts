/*
 * Sets up Vitest for the tests beside the sources and those in `test`, which run first, and tells
 * them which browser and engine to use.
 */
import { availableParallelism } from 'node:os';
import path from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { ENGINE, onPath } from './scripts/system-packages.mjs';
import { watForTests } from './scripts/wat.mjs';
import { LONGEST_WAIT_MS } from './test/patience.ts';

const runs = path.join(import.meta.dirname, 'test');
/**
 * If set, it is handed on as both browser and engine. Otherwise `engine.sh` is the engine,
 * provided that `ENGINE` is found on the path.
 */
const browser = process.env.KOVI_BROWSER ?? '';

/** The long ones first. How long each takes is known only from the second time on. */
class RunsOfTheApplicationFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isRun = ({ moduleId }: TestSpecification) => Number(moduleId.startsWith(runs));
    // `toSorted` is stable, so both groups keep the order of the base class; 1 - 0 is positive and
    // moves a file of `test` ahead.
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
    testTimeout: 3 * LONGEST_WAIT_MS,
    hookTimeout: 3 * LONGEST_WAIT_MS,
    expect: { poll: { timeout: LONGEST_WAIT_MS } },
    retry: 1,
  },
});
