// Lets modules of ours into the worker of the PDF renderer, where that leaves no choice by its own options. Each is
// called before a certain line. A version of the renderer without that line fails the build.
import { readFileSync } from 'node:fs';
import path from 'node:path';

const CALLS = [
  { call: 'keepWidths(substitutionMap);', from: 'named-fonts.ts', before: 'const fontAliases = new Map(' },
];

export const callsInPdfWorker = {
  name: 'calls-in-pdf-worker',
  setup: ({ onLoad, initialOptions }) =>
    onLoad({ filter: /[\\/]pdf\.worker\.mjs$/ }, ({ path: file }) => {
      // Its map would no longer fit.
      let contents = readFileSync(file, 'utf8').replace(/\n\/\/# sourceMappingURL=.*/, '');
      for (const { call, from, before } of CALLS) {
        const parts = contents.split(before);
        if (parts.length !== 2) throw new Error(`The PDF renderer has no place for ${call}`);
        const name = call.slice(0, call.indexOf('('));
        contents = `import { ${name} } from './${from}';\n${parts.join(`${call}\n${before}`)}`;
      }
      return { contents, resolveDir: path.join(initialOptions.absWorkingDir, 'src/renderer/pdf') };
    }),
};
