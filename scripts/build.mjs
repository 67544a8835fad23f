// Builds the application into dist/: the main process, its workers, and the page.
// A source named *.worker.ts, *.worklet.ts or *.script.ts becomes a whole script beside the program that loads it.
// A build that fails leaves the last good one alone; one that works replaces it file by file.
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { callsInPdfWorker } from './pdf-worker.mjs';
import { watForBundler } from './wat.mjs';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const dist = path.join(root, 'dist');

/** Its time says how new the sources are that the build was made of. */
const STAMP = path.join(dist, '.built');

const PAGE = 'src/renderer/page.ts';

const common = {
  bundle: true,
  format: 'esm',
  target: 'es2023',
  sourcemap: true,
  logLevel: 'warning',
  absWorkingDir: root,
  write: false,
};

function scriptsBelow(...folders) {
  return folders.flatMap((folder) =>
    readdirSync(path.join(root, folder), { recursive: true })
      .filter((name) => /\.(worker|worklet|script)\.ts$/.test(name))
      .map((name) => path.join(root, folder, name)),
  );
}

const entry = (file) => ({ in: file, out: path.basename(file).replace(/\.(ts|css)$/, '') });

function buildNode() {
  return build({
    ...common,
    platform: 'node',
    minifyWhitespace: true,
    minifySyntax: true,
    entryPoints: [
      'src/main/main.ts',
      'src/platform/find-browser.ts',
      ...scriptsBelow('src/main', 'src/bigfile', 'src/platform'),
    ].map(entry),
    outdir: dist,
    // The entry stays small, so that the browser is started before the rest is read.
    splitting: true,
    chunkNames: 'parts/[name]-[hash]',
    // It loads native code from beside its own files.
    external: ['sherpa-onnx-node'],
    // Packages written for require() find it in a module.
    banner: {
      js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);",
    },
    plugins: [watForBundler],
  });
}

/**
 * What a page needs to start comes in one file each, since every further one costs a round trip before the first
 * paint. Only what is imported on demand becomes a part of its own.
 */
async function buildPage() {
  const page = { ...common, platform: 'browser', minify: true, outdir: path.join(dist, 'page') };
  const whole = ['src/renderer/bridge.ts', 'src/renderer/page.css', ...scriptsBelow('src/renderer')];
  const builds = await Promise.all([
    build({
      ...page,
      entryPoints: whole.map(entry),
      loader: { '.woff2': 'file', '.svg': 'file' },
      plugins: [callsInPdfWorker],
    }),
    build({
      ...page,
      entryPoints: [entry(PAGE)],
      splitting: true,
      // Beside the workers, which scripts look for in their own folder.
      chunkNames: '[name]-[hash]',
      metafile: true,
      plugins: [partsNeedThePage],
    }),
  ]);
  const icon = readFileSync(path.join(root, 'src/renderer/icon.svg'));
  const others = [
    { path: path.join(dist, 'page/index.html'), contents: documentOf(builds) },
    { path: path.join(dist, 'page/icon.svg'), contents: icon },
    ...pdfParts(),
  ];
  return { outputFiles: [...builds.flatMap((each) => each.outputFiles), ...others] };
}

/** What the PDF renderer loads by itself: the fonts, character maps and decoders that few files need. */
function pdfParts() {
  const parts = [
    ['pdfjs-dist/cmaps', 'cmaps'],
    ['pdfjs-dist/wasm', 'wasm'],
    ['pdfjs-dist/iccs', 'iccs'],
    ['pdfjs-dist/standard_fonts', 'standard_fonts', /^(Liberation|FoxitSymbol|FoxitDingbats|LICENSE)/],
    ['@expo-google-fonts/tinos', 'standard_fonts', /\.ttf$/],
    ['@expo-google-fonts/cousine', 'standard_fonts', /\.ttf$/],
  ];
  return parts.flatMap(([source, folder, wanted = /./]) =>
    readdirSync(path.join(root, 'node_modules', source), { recursive: true })
      .filter((name) => wanted.test(name))
      .map((name) => ({
        path: path.join(dist, 'page/pdf', folder, path.basename(name)),
        contents: readFileSync(path.join(root, 'node_modules', source, name)),
      })),
  );
}

/**
 * The bundler makes a file of its own for each set of parts that share a module, and the page would wait for them all.
 * So every part imports the whole page, which is there anyway: all that the page needs is then shared by the same parts.
 */
const partsNeedThePage = {
  name: 'parts-need-the-page',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^\./ }, ({ kind, path: name, resolveDir }) =>
      kind === 'dynamic-import' ? { path: path.join(resolveDir, name), namespace: 'part' } : null,
    );
    onLoad({ filter: /./, namespace: 'part' }, ({ path: file }) => ({
      contents: `import ${JSON.stringify(path.join(root, PAGE))}; export * from ${JSON.stringify(file)};`,
      resolveDir: root,
    }));
  },
};

/** The page's document. It holds its style sheet, so that it is laid out while its scripts are on their way. */
function documentOf([whole, page]) {
  // The entry itself has nothing left but to import the file that it shares with its parts.
  const [script] = page.metafile.outputs['dist/page/page.js'].imports;
  const css = whole.outputFiles.find((file) => file.path.endsWith('page.css')).text;
  const style = `<style>${css.replace(/\n?\/\*# sourceMappingURL.*/, '')}</style>`;
  return readFileSync(path.join(root, 'src/renderer/index.html'), 'utf8')
    .replace('<link rel="stylesheet" href="page.css" />', () => style)
    .replace('src="page.js"', `src="${path.posix.relative('dist/page', script.path)}"`);
}

/** Never leaves half a file: a window may be loading this very one. */
function put(file, contents) {
  const whole = `${file}.${process.pid}`;
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(whole, contents);
  renameSync(whole, file);
}

/** Removes what earlier builds made and this one did not. Newer files belong to another build that is under way. */
function removeOld(kept, started) {
  for (const name of readdirSync(dist, { recursive: true })) {
    const file = path.join(dist, name);
    const found = statSync(file, { throwIfNoEntry: false });
    if (found?.isFile() && found.mtime < started && !kept.has(file)) rmSync(file, { force: true });
  }
}

export async function buildAll() {
  const started = new Date();
  const results = await Promise.all([buildNode(), buildPage()]);
  const files = new Map(
    results.flatMap((result) => result.outputFiles.map((file) => [file.path, file.contents])),
  );
  files.set(STAMP, '');
  for (const [file, contents] of files) put(file, contents);
  utimesSync(STAMP, started, started);
  removeOld(files, started);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await buildAll().catch((error) => {
    // The bundler has shown its own errors already.
    if (!error.errors) console.error(error);
    process.exitCode = 1;
  });
}
