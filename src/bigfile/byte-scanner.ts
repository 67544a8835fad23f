/**
 * Finds a text in the raw bytes of a file without decoding them, and numbers lines by counting line feeds. Matches
 * never overlap, wherever a read ends: none begins before the end of the last one taken.
 */

import { SCAN_CHUNK_BYTES } from '../core/text/large-file-limits.ts';
import { type FileSource, readAt } from './reads.ts';
import { borrowBlock, HITS_AT_ONCE, type Needle, returnBlock } from './simd/byte-block.ts';

/** A file offset and the number of the line that holds it: a search goes on there without repeats or gaps. */
export interface ScanPoint {
  readonly byte: number;
  readonly line: number;
}

export interface ScanStep {
  readonly done: boolean;
  /** The last match was refused. The next step offers it again, first. */
  readonly stopped: boolean;
}

export interface ByteScanner {
  readonly done: boolean;
  /** Searches on through the next chunk. Answering false refuses the match and ends the step. */
  step(onHit: (byte: number, line: number) => unknown): ScanStep;
  resumePoint(): ScanPoint;
  /** To be called in every case. The file stays open. */
  close(): void;
}

/** `from.line` is the number of the line that holds `from.byte`. The needle holds no line feed. */
export function makeByteScanner(
  { fd, size }: FileSource,
  needle: Needle,
  from: ScanPoint = { byte: 0, line: 0 },
): ByteScanner {
  const block = borrowBlock();
  const { bytes, hits } = block;
  block.setNeedles([needle]);

  /** The chunk stands in [0, valid) and begins at this file offset. */
  let chunkStart = from.byte;
  let valid = 0;
  /** The search goes on here, as an index into the chunk; `line` is the number of the line that holds it. */
  let at = 0;
  let { line } = from;
  /** The hits of the last search, and which of them is the next to be offered. */
  let count = 0;
  let offered = 0;
  let done = from.byte >= size;

  /** Keeps the end of the chunk, where a match may have begun, and reads on behind it. */
  const readOn = () => {
    const kept = valid - at;
    bytes.copyWithin(0, at, valid);
    chunkStart += at;
    at = 0;
    const position = chunkStart + kept;
    valid = kept + readAt(fd, bytes, kept, Math.min(SCAN_CHUNK_BYTES, size - position), position);
    return valid > kept;
  };

  const pointOf = (index: number): ScanPoint => ({
    byte: chunkStart + hits[index * 2]!,
    line: line + hits[index * 2 + 1]!,
  });

  return {
    get done() {
      return done;
    },
    step(onHit) {
      if (done) return { done, stopped: false };
      if (offered === count) {
        // A search that found as many as it can hold goes on in the same chunk.
        if (count < HITS_AT_ONCE && !readOn()) {
          line += block.countLines(at, valid);
          at = valid;
          done = true;
          return { done, stopped: false };
        }
        count = block.findAll(at, valid);
        offered = 0;
      }
      for (; offered < count; offered++) {
        if (onHit(chunkStart + hits[offered * 2]!, line + hits[offered * 2 + 1]!) === false) {
          return { done, stopped: true };
        }
      }
      at = hits[count * 2]!;
      line += hits[count * 2 + 1]!;
      return { done, stopped: false };
    },
    resumePoint: () => (offered < count ? pointOf(offered) : { byte: chunkStart + at, line }),
    close: () => returnBlock(block),
  };
}
