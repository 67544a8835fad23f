// Installs the packages when they are missing or older than the lock file: the first step of commands that
// need nothing else.
import { ensurePackages, run } from './setup.mjs';

await run(ensurePackages);
