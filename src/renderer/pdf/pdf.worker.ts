/** The worker of the PDF renderer. It leaves out pictures that are too large with a warning that nobody reads: the page is told. */

import type { LeftOut } from './left-out.ts';
import 'pdfjs-dist/legacy/build/pdf.worker.mjs';

const LEFT_OUT = /exceeded maximum allowed size/;

console.warn = (warning: unknown) => {
  if (LEFT_OUT.test(String(warning))) postMessage('picture left out' satisfies LeftOut);
};
