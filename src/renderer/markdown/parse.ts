/** Has a Markdown text parsed in a worker of its own, and gives up on one that takes too long. */

import type { MarkdownHeading } from '../../parsers/markdown/parser.ts';
import { MARKDOWN_REFUSALS } from '../../parsers/markdown/source.ts';
import { runInWorker } from '../worker-job.ts';

export interface ParsedMarkdown {
  /** Not yet safe to show. */
  readonly html: string;
  readonly headings: readonly MarkdownHeading[];
}

const LONGEST_PARSE_MS = 3000;

/** Fails with a sentence to show. */
export function parseMarkdown(source: string): Promise<ParsedMarkdown> {
  return runInWorker('markdown.worker.js', source, {
    longestMs: LONGEST_PARSE_MS,
    gaveUp: MARKDOWN_REFUSALS.tokens,
  });
}
