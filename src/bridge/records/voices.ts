/** What the page and the main process tell each other about voices and narration. */

/** Replies whose fields belong to the voice library: completed with it. */
export interface VoiceReply {
  readonly ok?: boolean;
  readonly error?: string;
  readonly [field: string]: unknown;
}

export interface DocAnchor {
  readonly chapter: number;
  readonly paragraph: number;
  readonly sentence: number;
}

/** Where reading aloud resumes; the time of update never counts as a change. */
export interface NarrationRecord {
  readonly updatedAt: number;
  readonly domain: 'text' | 'doc';
  readonly line?: number;
  readonly anchor?: DocAnchor;
  readonly unitIndex?: number;
}
