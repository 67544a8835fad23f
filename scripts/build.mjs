// Builds the application into dist/: the main process, its workers, and the page.
// A source named *.worker.ts becomes a script of its own beside the program that starts it.
import { cp, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const dist = path.join(root, 'dist');

async function workersBelow(...folders) {
  const found = [];
  for (const folder of folders) {
    const names = await readdir(path.join(root, folder), { recursive: true }).catch(() => []);
    for (const name of names) if (name.endsWith('.worker.ts')) found.push(path.join(root, folder, name));
  }
  return found;
}

const common = {
  bundle: true,
  format: 'esm',
  target: 'es2023',
  sourcemap: true,
  logLevel: 'warning',
  absWorkingDir: root,
};

async function buildNode() {
  const entries = ['src/main/main.ts', ...(await workersBelow('src/main', 'src/bigfile', 'src/platform'))];
  await build({
    ...common,
    platform: 'node',
    entryPoints: entries.map((file) => ({ in: file, out: path.basename(file, '.ts') })),
    outdir: dist,
    // Packages written for require() find it in a module.
    banner: {
      js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);",
    },
  });
}

async function buildPage() {
  const entries = [
    'src/renderer/page.ts',
    'src/renderer/bridge.ts',
    'src/renderer/page.css',
    ...(await workersBelow('src/renderer')),
  ];
  await build({
    ...common,
    platform: 'browser',
    entryPoints: entries.map((file) => ({ in: file, out: path.basename(file).replace(/\.(ts|css)$/, '') })),
    outdir: path.join(dist, 'page'),
    loader: { '.woff2': 'file', '.svg': 'file' },
  });
  await cp(path.join(root, 'src/renderer/index.html'), path.join(dist, 'page/index.html'));
}

export async function buildAll() {
  await rm(dist, { recursive: true, force: true });
  await Promise.all([buildNode(), buildPage()]);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
