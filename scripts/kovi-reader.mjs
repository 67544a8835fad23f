#!/bin/sh
//usr/bin/env true; UV_THREADPOOL_SIZE="${UV_THREADPOOL_SIZE:-64}" exec node "$0" "$@"
// Sets up what is missing, then becomes the main process itself. A command that `npm link` made for this very file is
// read by the shell, which gives it the threads of disk-threads.cjs in the line above. To JavaScript that is a comment.
import { ensureBrowser, ensureBuild, ensurePackages, run } from './setup.mjs';

await run(async () => {
  ensurePackages();
  ensureBuild();
  await ensureBrowser();
  await import('../dist/main.js');
});
