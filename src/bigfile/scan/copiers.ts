/**
 * The tasks that write a slice of a new file. What isn't replaced or converted is copied byte for byte, and the last
 * line always gets its line feed.
 */

import { type EncodingId, encodingSpec } from '../../core/text/encodings.ts';
import {
  type CompiledQuery,
  expandReplacement,
  findMatches,
  type LineMatch,
  testLine,
} from '../../core/text/query.ts';
import { type EncodeResult, MAX_LOST_SAMPLES } from '../../core/text/text-codec.ts';
import { bytePositions } from '../character-bytes.ts';
import { decode, encode } from '../decoder.ts';
import { walkPieces } from '../line-pieces.ts';
import { markLength } from '../line-walker.ts';
import { type FileSource, LINE_FEED, readAt } from '../reads.ts';
import { type Heartbeat, matcherOf, type SliceWork, sliceStart, visitSlice } from './slices.ts';
import type { Copied, Task } from './tasks.ts';

/**
 * Each task here is prepared once and then turns single slices into parts of the new file, with
 * counts beside the bytes. Extracting and replacing run their lines through `visitSlice` with one
 * matcher for all slices; transcoding has no query and walks the raw pieces itself. Extracted and
 * transcoded bytes gather in a growing output, whereas a replacement first notes its edits and
 * then makes them in one buffer read anew from the file. A slice in which no line begins gives
 * null.
 */
const FIRST_OUTPUT_BYTES = 4096;
const LINE_FEED_BYTE = Buffer.of(LINE_FEED);

/**
 * Writes the raw bytes of a line instead of its decoded text, so characters that didn't decode
 * survive. `raw` ends before the line feed, which is why one is added after each line.
 */
export function copyMatches(task: Task<'extract'>, beat: Heartbeat): SliceWork<Copied> {
  const matcher = matcherOf(task, beat);
  return (source, slice) => {
    const output = outputOf(FIRST_OUTPUT_BYTES);
    let lines = 0;
    return visitSlice(
      source,
      slice,
      matcher,
      (text, line, _start, raw) => {
        if (!testLine(text, matcher.query)) return;
        if (task.withLineNumbers) output.add(Buffer.from(`${line + 1}\t`));
        output.add(raw.bytes, raw.from, raw.to);
        output.add(LINE_FEED_BYTE);
        lines++;
      },
      () => ({ bytes: output.take(), lines, occurrences: 0, lost: 0, samples: [] }),
    );
  };
}

/**
 * Offsets are those of the file, `to` exclusive. `applyEdits` needs the edits in file order and
 * without overlap.
 */
interface Edit {
  readonly from: number;
  readonly to: number;
  readonly text: EncodeResult;
}

export function copyReplaced(task: Task<'replace'>, beat: Heartbeat): SliceWork<Copied> {
  const matcher = matcherOf(task, beat);
  const { query, encoding } = matcher;
  const replacementOf = encodedReplacements(query, task.replacement, encoding);
  return (source, slice) => {
    const edits: Edit[] = [];
    let lines = 0;
    const result = visitSlice(
      source,
      slice,
      matcher,
      (text, line, start, raw) => {
        // `onlyLines` is compared with numbers that count on from `slice.line`, which therefore
        // must be the real one.
        if (task.onlyLines && !task.onlyLines.has(line)) return;
        const matches = findMatches(text, query, Number.POSITIVE_INFINITY);
        if (matches.length > 0) lines++;
        const positionOf = bytePositions(raw, text.length, encoding);
        for (const match of matches) {
          // `positionOf` answers with a place in `raw.bytes`, not in the file. With `start` 1000,
          // `raw.from` 200 and a match at 205, the edit begins at byte 1005.
          const from = start + positionOf(match.start) - raw.from;
          const to = start + positionOf(match.end) - raw.from;
          edits.push({ from, to, text: replacementOf(text, match) });
        }
      },
      () => null,
    );
    if (!result) return null;
    // `next` lies behind the last line even where that line runs past `slice.to`, so each edit
    // falls inside the range.
    const range = { from: sliceStart(source, slice), to: result.next };
    return { ...result, found: applyEdits(source, range, encoding, edits, lines) };
  };
}

/** Encodes a replacement anew only when it differs from the last one, which it rarely does. */
function encodedReplacements(query: CompiledQuery, template: string, encoding: EncodingId) {
  let lastText: string | undefined;
  let lastResult: EncodeResult | undefined;
  return (line: string, { start, end, groups }: LineMatch): EncodeResult => {
    const text = expandReplacement(template, { text: line.slice(start, end), groups }, query);
    // `lastText` is undefined at first, so even an empty replacement is encoded once and the
    // result below is never missing.
    if (text !== lastText) {
      lastText = text;
      lastResult = encode(text, encoding);
    }
    return lastResult!;
  };
}

interface ByteRange {
  readonly from: number;
  readonly to: number;
}

/**
 * The bytes of the range with the edits made. They are read into the very buffer that is handed on, behind as much
 * room as the replacements ever need, and moved up as far as something changes.
 */
function applyEdits(
  { fd }: FileSource,
  { from: start, to: end }: ByteRange,
  encoding: EncodingId,
  edits: readonly Edit[],
  lines: number,
): Copied {
  // `room` is the highest point of the running growth, not its sum: edits of +3, −5 and +1 bytes
  // grow to 3, −2 and −1, so 3 bytes are enough. Starting from 0 keeps it from going negative when
  // all edits shrink.
  let growth = 0;
  let room = 0;
  for (const { from, to, text } of edits) {
    growth += text.bytes.length - (to - from);
    room = Math.max(room, growth);
  }
  // The extra byte is for a line feed that the last line may lack.
  const bytes = Buffer.allocUnsafeSlow(room + end - start + 1);
  const read = room + readAt(fd, bytes, room, end - start, start);
  // When nothing was read there is no line to end, so none gets a line feed.
  const terminated = read === room || bytes[read - 1] === LINE_FEED;

  // Copying starts behind a byte-order mark, which thus stays out of the output.
  let at = room + markLength({ bytes, from: room, to: read, start, line: 0 }, encoding);
  let length = 0;
  const moveUp = (to: number) => {
    // Once the growth has used up the room, the bytes already lie where they belong. Replacing X
    // in "aaXbb" and a line feed by "1234" makes room for 3: the text is read to 3, "aa" moves to
    // 0, the new text fills 2 to 6, and the rest already starts at 6.
    if (at !== length) bytes.copyWithin(length, at, to);
    length += to - at;
  };
  const losses = lossesOf();
  for (const { from, to, text } of edits) {
    moveUp(room + from - start);
    // This can't overwrite bytes still to be copied: `room` keeps the end of the written part at
    // or before the end of the replaced source bytes.
    bytes.set(text.bytes, length);
    length += text.bytes.length;
    losses.add(text);
    at = room + to - start;
  }
  moveUp(read);
  if (!terminated) bytes[length++] = LINE_FEED;
  return { bytes: bytes.subarray(0, length), lines, occurrences: edits.length, ...losses.result() };
}

export function copyTranscoded({ from, to }: Task<'transcode'>): SliceWork<Copied> {
  // Nothing but the byte-order mark tells these apart: even malformed bytes stay as they are.
  const sameBytes =
    from === to || (encodingSpec(from).family === 'unicode' && encodingSpec(to).family === 'unicode');
  return (source, slice) => {
    const start = sliceStart(source, slice);
    // A negative start means that no line begins in the slice.
    if (start < 0) return null;
    const output = outputOf(slice.to - start + FIRST_OUTPUT_BYTES);
    const losses = lossesOf();
    const walk = walkPieces(source, { fromByte: start, budgetBytes: slice.to - start });
    // Starts as true so that a walk without pieces adds no line feed; after the loop it speaks for
    // the last piece.
    let terminated = true;
    for (const piece of walk.pieces) {
      const first = piece.from + markLength(piece, from);
      if (sameBytes) output.add(piece.bytes, first, piece.to);
      else {
        const text = encode(decode(piece.bytes.subarray(first, piece.to), from), to);
        output.add(text.bytes);
        losses.add(text);
      }
      terminated = piece.bytes[piece.to - 1] === LINE_FEED;
    }
    const { nextByte, nextLine, shortened } = walk.end();
    if (!terminated) output.add(LINE_FEED_BYTE);
    const found = { bytes: output.take(), lines: nextLine, occurrences: 0, ...losses.result() };
    // `tooLong` stays at −1 because pieces are converted one by one and no line has to fit into a
    // single text.
    return { next: nextByte, lines: nextLine, shortened, tooLong: -1, found };
  };
}

/**
 * `lost` goes on counting after the samples are full, and a replacement used five times counts its
 * losses five times.
 */
function lossesOf() {
  const samples = new Set<string>();
  let lost = 0;
  return {
    add(text: EncodeResult): void {
      lost += text.lost;
      for (const sample of text.samples) if (samples.size < MAX_LOST_SAMPLES) samples.add(sample);
    },
    result: () => ({ lost, samples: [...samples] }),
  };
}

/** Gathers bytes in a buffer of its own, which can be handed to another thread. */
function outputOf(expectedBytes: number) {
  let bytes = Buffer.allocUnsafeSlow(expectedBytes);
  let length = 0;
  return {
    add(from: Uint8Array, start = 0, end = from.length): void {
      const needed = length + end - start;
      if (needed > bytes.length) {
        // Doubling keeps many small additions cheap, and `needed` covers one that is larger: 4000
        // bytes held in 4096 plus 10000 more get 14000, not 8192.
        const grown = Buffer.allocUnsafeSlow(Math.max(bytes.length * 2, needed));
        bytes.copy(grown, 0, 0, length);
        bytes = grown;
      }
      bytes.set(from.subarray(start, end), length);
      length = needed;
    },
    // A view, not a copy, so the buffer behind it may be larger than what is taken. `ownBuffers`
    // then moves it to another thread only from 128 KB on.
    take: () => bytes.subarray(0, length),
  };
}
