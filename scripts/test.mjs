// `npm test`: sets up what is missing, builds the application, then runs every test. Arguments go to the test runner.
import './disk-threads.cjs';
import { spawnSync } from 'node:child_process';
import { ensureBrowser, ensureBuild, ensurePackages, ensureTestPrograms, root, run } from './setup.mjs';

await run(async () => {
  ensurePackages();
  ensureBuild();
  await ensureBrowser();
  await ensureTestPrograms();
  const tests = spawnSync(
    process.execPath,
    ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)],
    {
      cwd: root,
      stdio: 'inherit',
    },
  );
  process.exitCode = tests.status ?? 1;
});
