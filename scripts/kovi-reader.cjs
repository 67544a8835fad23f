#!/usr/bin/env node
// The command `kovi-reader`.
require('./disk-threads.cjs');
import('./kovi-reader.mjs');
