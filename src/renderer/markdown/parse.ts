/** Has a Markdown text parsed in a worker of its own, and gives up on one that takes too long. */

import type { MarkdownHeading } from '../../parsers/markdown/parser.ts';
import { MARKDOWN_REFUSALS } from '../../parsers/markdown/source.ts';

export interface ParsedMarkdown {
  /** Not yet safe to show. */
  readonly html: string;
  readonly headings: readonly MarkdownHeading[];
}

const LONGEST_PARSE_MS = 3000;

/** What the worker sends: first that it is there, then what has come of the text. */
export type WorkerAnswer = 'ready' | ParsedMarkdown | { readonly error: string };

/** Fails with a sentence to show. */
export function parseMarkdown(source: string): Promise<ParsedMarkdown> {
  const worker = new Worker(new URL('./markdown.worker.js', import.meta.url), { type: 'module' });
  return new Promise<ParsedMarkdown>((resolve, reject) => {
    const giveUp = () => reject(new Error(MARKDOWN_REFUSALS.tokens));
    worker.addEventListener('error', giveUp);
    worker.addEventListener('message', ({ data }: MessageEvent<WorkerAnswer>) => {
      if (data === 'ready') {
        // From now on: that a busy machine starts it slowly is no fault of the text.
        setTimeout(giveUp, LONGEST_PARSE_MS);
        worker.postMessage(source);
      } else if ('error' in data) reject(new Error(data.error));
      else resolve(data);
    });
  }).finally(() => worker.terminate());
}
