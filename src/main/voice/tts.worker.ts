/** The process of the speech engine. It ends with the main process, and may end at any time by the engine's own fault. */

import { createEngine } from './engine.ts';
import type { FromPage, ToPage } from './engine-host.ts';

const answer = createEngine(process.env.KOVI_VOICES_DIR!);

process.on('message', ({ port, request }: FromPage) => {
  process.send!({ port, answer: answer(request) } satisfies ToPage);
});
