/** What the page and the main process tell each other about voices and narration. */

export type { DocAnchor, NarrationRecord } from '../../core/project/narration.ts';

/** Replies whose fields belong to the voice library: completed with it. */
export interface VoiceReply {
  readonly ok?: boolean;
  readonly error?: string;
  readonly [field: string]: unknown;
}
