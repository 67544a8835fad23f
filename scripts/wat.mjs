// Lets a module import a `.wat` file as the bytes of the WebAssembly module that it describes: once for the bundler,
// once for the test runner.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import createWabt from 'wabt';

let wabt;

async function moduleOf(file) {
  wabt ??= createWabt();
  const source = (await wabt).parseWat(path.basename(file), readFileSync(file, 'utf8'), { simd: true });
  try {
    const { buffer } = source.toBinary({});
    return `export default Uint8Array.from(atob('${Buffer.from(buffer).toString('base64')}'), (byte) => byte.charCodeAt(0));`;
  } finally {
    source.destroy();
  }
}

export const watForBundler = {
  name: 'wat',
  setup: (build) =>
    build.onLoad({ filter: /\.wat$/ }, async ({ path: file }) => ({ contents: await moduleOf(file) })),
};

export const watForTests = {
  name: 'wat',
  load: (file) => (file.endsWith('.wat') ? moduleOf(file) : null),
};
