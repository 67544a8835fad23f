/** Tries a person's expression on texts. It may never come to an end: whoever asked ends the worker then. */

import { compileQuery, findMatches, type LineMatch, type QuerySpec } from '../../core/text/query.ts';

export interface MatchRequest {
  readonly query: QuerySpec;
  readonly texts: readonly string[];
  /** Most matches of each text, and the number of the first of them. */
  readonly limit: number;
  readonly first: number;
}

/** The matches of each text. */
export type MatchReply = readonly (readonly LineMatch[])[];

addEventListener('message', ({ data }: MessageEvent<MatchRequest>) => {
  const query = compileQuery(data.query);
  const reply: MatchReply = data.texts.map((text) => findMatches(text, query, data.limit, data.first));
  postMessage(reply);
});
