#!/usr/bin/env -S sh -c 'UV_THREADPOOL_SIZE=${UV_THREADPOOL_SIZE:-64} exec node "$0" "$@"'
// Sets up what is missing, then becomes the main process itself. A command that `npm link` made for this very file
// gets the threads of disk-threads.cjs from the line above.
import { ensureBrowser, ensureBuild, ensurePackages, run } from './setup.mjs';

await run(async () => {
  ensurePackages();
  ensureBuild();
  await ensureBrowser();
  await import('../dist/main.js');
});
