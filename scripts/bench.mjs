// `npm run bench [NAME]`: runs the measurements bench/NAME.bench.ts, or all of them, one after another. Each exports
// its `name` and a `run()` that prints its figures as ratios against a common tool, taken in the same run.
import './disk-threads.cjs';
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  ensureBrowser,
  ensureBuild,
  ensurePackages,
  ensureTestPrograms,
  root,
  run,
  SetupError,
} from './setup.mjs';

const ENDING = '.bench.ts';

await run(async () => {
  ensurePackages();
  ensureBuild();
  await ensureBrowser();
  await ensureTestPrograms();
  process.chdir(root);

  const all = readdirSync('bench')
    .filter((file) => file.endsWith(ENDING))
    .map((file) => file.slice(0, -ENDING.length));
  const wanted = process.argv.length > 2 ? process.argv.slice(2) : all;
  const unknown = wanted.find((name) => !all.includes(name));
  if (unknown) throw new SetupError(`No measurement is called ${unknown}. There are: ${all.join(', ')}`);

  const { build } = await import('esbuild');
  const { watForBundler } = await import('./wat.mjs');
  await build({
    entryPoints: wanted.map((name) => `bench/${name}${ENDING}`),
    outdir: 'build/bench',
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
    sourcemap: 'inline',
    plugins: [watForBundler],
  });
  for (const name of wanted) {
    const measurement = await import(pathToFileURL(path.resolve(`build/bench/${name}.bench.js`)).href);
    console.log(`\n${measurement.name}`);
    await measurement.run();
  }
  // A bare browser that a measurement has used ends with the process, which would wait for it.
  process.exit();
});
