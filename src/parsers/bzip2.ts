/**
 * Decompresses bzip2, one stretch after another, in memory that doesn't grow with the file. Check sums are passed over:
 * whoever unpacks a file knows from its digest that it is the right one.
 */

/** Fills the array from its beginning, and answers with how many bytes; 0 at the end. */
export type ReadNext = (into: Uint8Array) => number;

export class Bzip2Error extends Error {
  constructor() {
    super('压缩包已损坏');
  }
}

const STREAM = 0x425a68;
const BLOCK = 0x314159265359;
const STREAM_END = 0x177245385090;
/** More than any block takes, with its tables. */
const LONGEST_BLOCK_BYTES = 3_000_000;
const OUTPUT_BYTES = 1_000_000;
/** Symbols that share one table. */
const GROUP = 50;
const LONGEST_CODE = 20;
const SHORT_CODE = 10;
/** From so many bytes on the engine moves a stretch faster than a loop. */
const FAR = 24;

export function* decompressBzip2(read: ReadNext): Generator<Uint8Array<ArrayBuffer>, void, void> {
  const bits = new Bits(read);
  // Some programs write several streams one behind the other.
  do {
    if (bits.take(24) !== STREAM) throw new Bzip2Error();
    const level = bits.take(8) - 0x30;
    if (level < 1 || level > 9) throw new Bzip2Error();
    const links = new Uint32Array(level * 100_000);
    for (;;) {
      const kind = bits.take(24) * 2 ** 24 + bits.take(24);
      bits.take(16);
      bits.take(16);
      if (kind === STREAM_END) break;
      if (kind !== BLOCK) throw new Bzip2Error();
      yield* textOf(links, readBlock(bits, links));
      bits.refill();
    }
    bits.toNextByte();
  } while (bits.refill());
}

/** Holds at least one whole block, so that nobody who reads from it has to wait. */
class Bits {
  readonly bytes = new Uint8Array(2 * LONGEST_BLOCK_BYTES);
  /** The place of the next bit in `bytes`, in bits. */
  position = 0;
  readonly #read: ReadNext;
  #end = 0;

  constructor(read: ReadNext) {
    this.#read = read;
    this.refill();
  }

  /** False when nothing is left. */
  refill(): boolean {
    const used = this.position >>> 3;
    if (used > this.#end) throw new Bzip2Error();
    if (this.#end - used < LONGEST_BLOCK_BYTES) {
      this.bytes.copyWithin(0, used, this.#end);
      this.#end -= used;
      this.position &= 7;
      for (let got = 1; got > 0 && this.#end < this.bytes.length; this.#end += got) {
        got = this.#read(this.bytes.subarray(this.#end));
      }
    }
    return this.#end > this.position >>> 3;
  }

  /** At most 24. */
  take(count: number): number {
    const value = peek(this.bytes, this.position) >>> (32 - count);
    this.position += count;
    return value;
  }

  toNextByte(): void {
    this.position = (this.position + 7) & ~7;
  }
}

/** The next 25 bits or more, at the upper end. Behind the last byte there are zeros. */
function peek(bytes: Uint8Array, position: number): number {
  const at = position >>> 3;
  const word = (bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!;
  return word << (position & 7);
}

interface Codes {
  /** By the next bits of the input: the symbol and the length of its code; 0 for longer codes. */
  readonly short: Uint16Array;
  /** The symbols in the order of their codes. */
  readonly symbols: Uint16Array;
  /** By length: the first code that is longer, with all its bits at the upper end of `LONGEST_CODE`. */
  readonly limits: Int32Array;
  /** By length: what leads from a code to its place among the symbols. */
  readonly offsets: Int32Array;
}

interface Block {
  readonly length: number;
  /** Where its text begins. */
  readonly start: number;
}

/** Leaves the block's bytes in `links`, in the order in which they were sorted. */
function readBlock(bits: Bits, links: Uint32Array): Block {
  // Only programs of the first years shuffled their blocks.
  if (bits.take(1) !== 0) throw new Bzip2Error();
  const start = bits.take(24);
  const recent = readUsedBytes(bits);
  const endSymbol = recent.length + 1;
  const tableCount = bits.take(3);
  const groupCount = bits.take(15);
  if (recent.length === 0 || tableCount < 2 || tableCount > 6 || groupCount === 0) throw new Bzip2Error();
  const order = readOrder(bits, tableCount, groupCount);
  const tables = Array.from({ length: tableCount }, () => readCodes(bits, endSymbol + 1));

  const { bytes } = bits;
  let { position } = bits;
  let length = 0;
  let run = 0;
  let runUnit = 1;
  for (let group = 0; group < groupCount; group++) {
    const { short, symbols, limits, offsets } = tables[order[group]!]!;
    for (let i = 0; i < GROUP; i++) {
      const next = peek(bytes, position);
      const found = short[next >>> (32 - SHORT_CODE)]!;
      let symbol = found >>> 5;
      let codeLength = found & 31;
      if (codeLength === 0) {
        const code = next >>> (32 - LONGEST_CODE);
        codeLength = SHORT_CODE + 1;
        while (codeLength <= LONGEST_CODE && code >= limits[codeLength]!) codeLength++;
        if (codeLength > LONGEST_CODE) throw new Bzip2Error();
        symbol = symbols[(code >>> (LONGEST_CODE - codeLength)) - offsets[codeLength]!]!;
      }
      position += codeLength;

      // How often the last byte comes again, as a number with the digits 1 and 2.
      if (symbol < 2) {
        run += runUnit << symbol;
        runUnit <<= 1;
        if (run > links.length) throw new Bzip2Error();
        continue;
      }
      if (run > 0) {
        if (length + run > links.length) throw new Bzip2Error();
        links.fill(recent[0]!, length, length + run);
        length += run;
        run = 0;
        runUnit = 1;
      }
      if (symbol === endSymbol) {
        if (start >= length) throw new Bzip2Error();
        bits.position = position;
        return { length, start };
      }
      if (length === links.length) throw new Bzip2Error();
      let place = symbol - 1;
      const byte = recent[place]!;
      if (place > FAR) recent.copyWithin(1, 0, place);
      else for (; place > 0; place--) recent[place] = recent[place - 1]!;
      recent[0] = byte;
      links[length++] = byte;
    }
  }
  throw new Bzip2Error();
}

function readUsedBytes(bits: Bits): Uint8Array {
  const rows = bits.take(16);
  const used: number[] = [];
  for (let row = 0; row < 16; row++) {
    if (!(rows & (0x8000 >> row))) continue;
    const columns = bits.take(16);
    for (let column = 0; column < 16; column++) {
      if (columns & (0x8000 >> column)) used.push(row * 16 + column);
    }
  }
  return Uint8Array.from(used);
}

/** Which table each group of symbols has. */
function readOrder(bits: Bits, tableCount: number, groupCount: number): Uint8Array {
  const recent = Array.from({ length: tableCount }, (_, table) => table);
  return Uint8Array.from({ length: groupCount }, () => {
    let place = 0;
    while (bits.take(1) === 1) if (++place === tableCount) throw new Bzip2Error();
    const [table] = recent.splice(place, 1) as [number];
    recent.unshift(table);
    return table;
  });
}

function readCodes(bits: Bits, symbolCount: number): Codes {
  let length = bits.take(5);
  const lengths = Array.from({ length: symbolCount }, () => {
    while (length >= 1 && length <= LONGEST_CODE && bits.take(1) === 1) length += bits.take(1) === 0 ? 1 : -1;
    if (length < 1 || length > LONGEST_CODE) throw new Bzip2Error();
    return length;
  });

  const short = new Uint16Array(1 << SHORT_CODE);
  const symbols = new Uint16Array(symbolCount);
  const limits = new Int32Array(LONGEST_CODE + 1);
  const offsets = new Int32Array(LONGEST_CODE + 1);
  let code = 0;
  let count = 0;
  for (let each = 1; each <= LONGEST_CODE; each++) {
    offsets[each] = code - count;
    for (const [symbol, itsLength] of lengths.entries()) {
      if (itsLength !== each) continue;
      symbols[count++] = symbol;
      const from = code++ << (SHORT_CODE - each);
      if (each <= SHORT_CODE) short.fill((symbol << 5) | each, from, from + (1 << (SHORT_CODE - each)));
    }
    limits[each] = code << (LONGEST_CODE - each);
    code <<= 1;
  }
  return { short, symbols, limits, offsets };
}

/** Undoes the sorting, and spells out what was left out of long runs: behind four equal bytes stands how many more follow. */
function* textOf(links: Uint32Array, { length, start }: Block): Generator<Uint8Array<ArrayBuffer>> {
  const places = new Uint32Array(257);
  for (let i = 0; i < length; i++) places[(links[i]! & 255) + 1]!++;
  for (let byte = 0; byte < 256; byte++) places[byte + 1]! += places[byte]!;
  for (let i = 0; i < length; i++) links[places[links[i]! & 255]!++]! |= i << 8;

  let output = new Uint8Array(OUTPUT_BYTES);
  let filled = 0;
  let link = links[start]! >>> 8;
  let last = -1;
  let equal = 0;
  for (let i = 0; i < length; i++) {
    const found = links[link]!;
    const byte = found & 255;
    link = found >>> 8;
    if (filled + 255 > OUTPUT_BYTES) {
      yield output.subarray(0, filled);
      output = new Uint8Array(OUTPUT_BYTES);
      filled = 0;
    }
    if (equal === 4) {
      output.fill(last, filled, filled + byte);
      filled += byte;
      equal = 0;
      last = -1;
      continue;
    }
    equal = byte === last ? equal + 1 : 1;
    last = byte;
    output[filled++] = byte;
  }
  yield output.subarray(0, filled);
}
