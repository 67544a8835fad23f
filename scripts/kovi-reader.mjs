#!/usr/bin/env node
// The command `kovi-reader`: sets up what is missing, then becomes the main process itself.
import { ensureBrowser, ensureBuild, ensurePackages, run } from './setup.mjs';

await run(async () => {
  ensurePackages();
  ensureBuild();
  await ensureBrowser();
  await import('../dist/main.js');
});
