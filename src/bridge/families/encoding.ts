/** What the page and the main process tell each other about a file's encoding. */

import type { EncodingId } from '../../core/text/encodings.ts';
import { method, nothing, one, payload, reply } from '../contract.ts';
import type { OfView } from './in-force.ts';
import type { Failure, SaveAsReply, WriteFigures } from './replies.ts';

export interface EncodingInfo {
  readonly id: EncodingId;
  readonly label: string;
  readonly confidence: 'user' | 'bom' | 'content' | 'guess';
  readonly reason: string;
  /** The detected id, also of an encoding that can't be opened. */
  readonly detectedId: string;
  readonly detectedSupported: boolean;
  readonly detectedReason: string;
  readonly searchSlow: boolean;
  readonly searchReason: string;
  readonly searchHint: string;
}

export interface EncodingChange {
  readonly changed: boolean;
  readonly encoding: EncodingInfo;
  readonly indexRebuilt: false;
}

export interface EncodingChoice {
  readonly id: EncodingId;
  readonly label: string;
}

export interface EncodingList {
  readonly selectable: readonly EncodingChoice[];
  readonly targets: readonly EncodingChoice[];
}

export interface TranscodeResult extends WriteFigures {
  readonly lines: number;
  /** Up to 8 distinct characters that were lost, in the order of their first loss. */
  readonly samples: readonly string[];
}

export const encoding = {
  info: method(
    'encoding:info',
    (path: string) => one({ path }),
    reply<(EncodingInfo & { error?: undefined }) | Failure>,
  ),
  list: method('encoding:list', nothing, reply<EncodingList>),
  set: method(
    'encoding:set',
    (path: string, encoding: EncodingId) => one({ path, encoding }),
    reply<(EncodingChange & { error?: undefined }) | Failure>,
  ),
  transcode: method(
    'encoding:transcode',
    (path: string, target: EncodingId, defaultName?: string) => one({ path, target, defaultName }),
    reply<SaveAsReply<TranscodeResult>>,
  ),
} as const;

export const encodingPushes = {
  'encoding:changed': payload<OfView & { readonly encoding: EncodingInfo }>,
} as const;
