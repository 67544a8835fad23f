// Lets modules of ours into the worker of the PDF renderer, where that leaves no choice by its own options. A version
// of the renderer in which one of the places is missing fails the build.
import { readFileSync } from 'node:fs';
import path from 'node:path';

const CALLS = [
  {
    call: 'keepWidths',
    from: './named-fonts.ts',
    place: 'const fontAliases = new Map(',
    becomes: (place) => `keepWidths(substitutionMap); ${place}`,
  },
  {
    call: 'refuseOtherColours',
    from: './colour-profile.ts',
    place: 'this.#transformer = qcms_transformer_from_memory(',
    becomes: (place) => `refuseOtherColours(iccProfile, numComps); ${place}`,
  },
  {
    call: 'hasRoom',
    from: './picture-budget.ts',
    place: 'let imgData, fn, args;',
    becomes: (place) =>
      `if (!hasRoom({ page: this.pageIndex, reading: this._regionalImageCache }, image, image instanceof JpxStream ? JpxImage : null)) return; ${place}`,
  },
  {
    call: 'tellLack',
    from: './picture-budget.ts',
    place: 'warn(`Unable to decode image ',
    becomes: (place) => `tellLack(this.pageIndex, reason); ${place}`,
  },
  {
    call: 'tellLack',
    from: './picture-budget.ts',
    place: 'warn(`getOperatorList - ignoring XObject',
    becomes: (place) => `tellLack(self.pageIndex, reason); ${place}`,
  },
  {
    call: 'tellLack',
    from: './picture-budget.ts',
    place: 'const content = await this.pdfManager.ensure(this, "content");',
    becomes: (place) =>
      `${place} if (!content && this.pageDict.getRaw("Contents")) tellLack(this.pageIndex);`,
  },
  {
    call: 'inTurn',
    from: './picture-budget.ts',
    place: 'imageObj.createImageData(false, isOffscreenCanvasSupported)',
    becomes: (place) => `inTurn(imageObj, () => ${place})`,
  },
  {
    call: 'refuseHugeJpeg',
    from: './picture-budget.ts',
    place: 'prepareComponents(frame);',
    becomes: (place) => `refuseHugeJpeg(frame); ${place}`,
  },
  {
    call: 'refuseSecondTry',
    from: './picture-budget.ts',
    place: 'const jbig2Image = new Jbig2Image();',
    becomes: (place) => `refuseSecondTry(); ${place}`,
  },
];

export const callsInPdfWorker = {
  name: 'calls-in-pdf-worker',
  setup: ({ onLoad, initialOptions }) =>
    onLoad({ filter: /[\\/]pdf\.worker\.mjs$/ }, ({ path: file }) => {
      // Its map would no longer fit.
      let contents = readFileSync(file, 'utf8').replace(/\n\/\/# sourceMappingURL=.*/, '');
      const imports = new Set();
      for (const { call, from, place, becomes } of CALLS) {
        const parts = contents.split(place);
        if (parts.length !== 2) throw new Error(`The PDF renderer has no place for ${call}`);
        contents = parts.join(becomes(place));
        imports.add(`import { ${call} } from '${from}';\n`);
      }
      contents = [...imports, contents].join('');
      return { contents, resolveDir: path.join(initialOptions.absWorkingDir, 'src/renderer/pdf') };
    }),
};
