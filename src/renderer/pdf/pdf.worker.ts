/** The worker of the PDF renderer. The build lets `named-fonts.ts` and `picture-budget.ts` into it. */

import 'pdfjs-dist/legacy/build/pdf.worker.mjs';
