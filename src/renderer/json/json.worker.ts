/** Reads JSON texts of any size that may be read whole, away from the page's thread. One worker does one job. */

import { lintWhole } from '../../core/json/folded-view.ts';
import type { JsonIssue } from '../../core/json/lint.ts';
import { readWholeText } from '../../core/json/whole.ts';
import {
  type FromJsonWorker,
  type JsonJob,
  packLines,
  piecesOf,
  type ToJsonWorker,
} from './worker-messages.ts';

const received: string[] = [];

addEventListener('message', ({ data }: MessageEvent<ToJsonWorker>) => {
  if (typeof data === 'string') received.push(data);
  else run(data);
});

const send = (message: FromJsonWorker) => postMessage(message);

function run(job: JsonJob): void {
  const texts = received.join('').split('\n');
  const rows = texts.map((text, i) => ({ line: job.firstLine + i, text }));
  if (job.kind === 'lint') {
    const result = lintWhole(rows, job);
    sendNotes(result.notes);
    send({ kind: 'result', result: { ...result, notes: [] } });
    return;
  }
  const { detect, expansion } = readWholeText(rows, job.options);
  if (!expansion) {
    send({ kind: 'result', result: { detect, expansion } });
    return;
  }
  const { projection } = expansion;
  const { lines } = projection;
  for (const [from, to] of piecesOf(lines.length, (i) => lines[i]!.length)) {
    send({ kind: 'lines', lines: packLines(projection, from, to) });
  }
  sendNotes(projection.notes);
  const rest = { ...projection, lines: [], originalLineNumbers: [], depths: [], notes: [] };
  send({ kind: 'result', result: { detect, expansion: { ...expansion, projection: rest } } });
}

function sendNotes(notes: readonly JsonIssue[]): void {
  for (const [from, to] of piecesOf(notes.length, (i) => notes[i]!.message.length)) {
    send({ kind: 'notes', notes: notes.slice(from, to) });
  }
}
