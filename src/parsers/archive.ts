/**
 * Unpacks entries of a ZIP archive that comes from outside: only those asked for, each at its declared size, and no more
 * than a book may hold. Names are only compared with each other and never become paths.
 */

import { decodeBookText, decodeGbk, utf8 } from './decoding.ts';
import {
  BookRefusal,
  countUnpacked,
  DAMAGED_BOOK,
  isBookText,
  LOCKED_OR_OLD,
  UNPACK_LIMITS,
  type UnpackLimits,
} from './kind.ts';

export interface ArchiveBytes {
  readonly size: number;
  read(from: number, to: number): Promise<Uint8Array>;
}

/** Fails where the bytes are damaged. What is more than `size` need not be answered. */
export type Inflate = (packed: Uint8Array, size: number) => Uint8Array;

interface Entry {
  readonly name: string;
  readonly isEncrypted: boolean;
  readonly method: number;
  readonly packedSize: number;
  readonly size: number;
  /** Where it begins, with a header of its own. */
  readonly at: number;
}

/** What all entries and the list of them begin with. */
const SIGNATURE = { entry: 0x04034b50, listed: 0x02014b50, end: 0x06054b50, longEnd: 0x06064b50 } as const;
const OLD_WORD = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
const HEADER_BYTES = 30;
/** With its name and what else is said there. */
const LONGEST_HEADER = HEADER_BYTES + 2 * 0xffff;
const LISTED_BYTES = 46;
const END_BYTES = 22;
const LONG_END_BYTES = 56;
/** Names the place of the long end, right before the end. */
const LOCATOR_BYTES = 20;
const LONGEST_COMMENT = 0xffff;
/** Stands for a number that has no room there. */
const ELSEWHERE = 0xffffffff;
const FIELD = { longNumbers: 1, utf8Name: 0x7075 } as const;
const METHOD = { stored: 0, deflated: 8 } as const;

/** The entries that `wants` accepts, by name and in archive order; null for a damaged one. */
export async function unpackArchive(
  archive: ArchiveBytes,
  inflate: Inflate,
  wants: (name: string) => boolean,
  limits?: UnpackLimits,
): Promise<ReadonlyMap<string, Uint8Array | null>> {
  const count = countUnpacked(limits);
  const { entries, end } = await listEntries(archive, count.entries);
  const wanted = entries.filter(({ name }) => wants(name));
  for (const { size, isEncrypted, method } of wanted) {
    if (isEncrypted) throw new BookRefusal('文件有密码保护，无法打开');
    if (method !== METHOD.stored && method !== METHOD.deflated) {
      throw new BookRefusal('文件用了少见的压缩方式，无法打开');
    }
    count.add(size);
  }
  const unpacked = new Map<string, Uint8Array | null>(wanted.map(({ name }) => [name, null]));
  for (const run of runsOf(wanted, entries, end)) {
    const bytes = await readPart(archive, run.from, run.to);
    for (const [entry, last] of run.entries) {
      const own = bytes.subarray(entry.at - run.from, last - run.from);
      try {
        unpacked.set(entry.name, unpack(entry, own, inflate));
      } catch {
        // It is damaged, and the others need not be.
      }
    }
  }
  return unpacked;
}

const CHAPTER = /\.(?:xhtml|xht|html?)$/i;
const DAMAGED_CHAPTER = '<p>（这一章在文件里已损坏，读不出来）</p>';

/** The texts of a book by the full names of their entries. A damaged chapter says so in its place. */
export async function readBookTexts(
  archive: ArchiveBytes,
  inflate: Inflate,
): Promise<Readonly<Record<string, string>>> {
  const entries = [...(await unpackArchive(archive, inflate, isBookText))];
  const isReadable = entries.some(([name, bytes]) => bytes && CHAPTER.test(name));
  return Object.fromEntries(
    entries.map(([name, bytes]) => {
      if (bytes) return [name, decodeBookText(bytes)];
      // An older table of contents is only missed.
      if (isReadable && (CHAPTER.test(name) || /\.ncx$/i.test(name))) return [name, DAMAGED_CHAPTER];
      throw new BookRefusal(DAMAGED_BOOK);
    }),
  );
}

/** Packed, nothing takes more room than all that may be unpacked: an archive that says so is not believed. */
function readPart(archive: ArchiveBytes, from: number, to: number): Promise<Uint8Array> {
  if (to - from > UNPACK_LIMITS.bytes) throw new BookRefusal(DAMAGED_BOOK);
  return archive.read(from, to);
}

function unpack({ method, packedSize, size }: Entry, bytes: Uint8Array, inflate: Inflate): Uint8Array {
  const header = viewOf(bytes, HEADER_BYTES, SIGNATURE.entry);
  const from = HEADER_BYTES + header.getUint16(26, true) + header.getUint16(28, true);
  const packed = bytes.subarray(from, from + packedSize);
  if (packed.length !== packedSize) throw new BookRefusal(DAMAGED_BOOK);
  const unpacked = method === METHOD.deflated ? inflate(packed, size) : packed;
  if (unpacked.length !== size) throw new BookRefusal(DAMAGED_BOOK);
  return unpacked;
}

// Reading

interface Run {
  readonly from: number;
  readonly to: number;
  /** Each with where the next entry of the archive begins. */
  readonly entries: readonly (readonly [Entry, number])[];
}

/** What lies between two texts is read along where that is less than another reading costs. */
const MOST_BETWEEN = 64 * 1024;
const LONGEST_RUN = 8 * 2 ** 20;

function* runsOf(wanted: readonly Entry[], all: readonly Entry[], end: number): Generator<Run> {
  const starts = [...new Set(all.map(({ at }) => at)), end].toSorted((a, b) => a - b);
  const nextAfter = new Map(starts.map((at, index) => [at, starts[index + 1] ?? at]));
  let run: [Entry, number][] = [];
  const asRun = (): Run => ({ from: run[0]![0].at, to: run.at(-1)![1], entries: run });
  for (const entry of wanted.toSorted((a, b) => a.at - b.at)) {
    const to = Math.min(nextAfter.get(entry.at)!, entry.at + LONGEST_HEADER + entry.packedSize);
    const last = run.at(-1);
    if (last && (entry.at - last[1] > MOST_BETWEEN || to - run[0]![0].at > LONGEST_RUN)) {
      yield asRun();
      run = [];
    }
    run.push([entry, to]);
  }
  if (run.length > 0) yield asRun();
}

// The list of entries

interface Listing {
  readonly count: number;
  readonly from: number;
  readonly bytes: number;
}

async function listEntries(
  archive: ArchiveBytes,
  check: (count: number) => void,
): Promise<{ readonly entries: readonly Entry[]; readonly end: number }> {
  const { count, from, bytes } = await findListing(archive);
  check(count);
  if (from + bytes > archive.size) throw new BookRefusal(DAMAGED_BOOK);
  const listing = await readPart(archive, from, from + bytes);
  const entries: Entry[] = [];
  for (let at = 0; entries.length < count; ) {
    const header = viewOf(listing.subarray(at), LISTED_BYTES, SIGNATURE.listed);
    const extraAt = at + LISTED_BYTES + header.getUint16(28, true);
    const end = extraAt + header.getUint16(30, true);
    const fields = fieldsIn(listing.subarray(extraAt, end));
    const [size, packedSize, place] = longNumbers(
      [24, 20, 42].map((offset) => header.getUint32(offset, true)),
      fields.get(FIELD.longNumbers),
    ) as [number, number, number];
    if (place >= from) throw new BookRefusal(DAMAGED_BOOK);
    entries.push({
      name: nameOf(listing.subarray(at + LISTED_BYTES, extraAt), fields.get(FIELD.utf8Name)),
      isEncrypted: (header.getUint16(8, true) & 1) !== 0,
      method: header.getUint16(10, true),
      ...{ packedSize, size, at: place },
    });
    at = end + header.getUint16(32, true);
  }
  return { entries, end: from };
}

async function findListing(archive: ArchiveBytes): Promise<Listing> {
  const { size } = archive;
  const from = Math.max(0, size - END_BYTES - LONGEST_COMMENT - LOCATOR_BYTES);
  const tail = await archive.read(from, size);
  const view = new DataView(tail.buffer, tail.byteOffset, tail.length);
  let at = tail.length - END_BYTES;
  while (at >= 0 && view.getUint32(at, true) !== SIGNATURE.end) at--;
  if (at < 0) throw new BookRefusal((await isOldWord(archive)) ? LOCKED_OR_OLD : DAMAGED_BOOK);
  const found = {
    count: view.getUint16(at + 10, true),
    bytes: view.getUint32(at + 12, true),
    from: view.getUint32(at + 16, true),
  };
  const isShort = found.count !== 0xffff && found.bytes !== ELSEWHERE && found.from !== ELSEWHERE;
  if (isShort || at < LOCATOR_BYTES) return found;
  const place = longAt(view, at - LOCATOR_BYTES + 8);
  if (place + LONG_END_BYTES > size) return found;
  const end = viewOf(await archive.read(place, place + LONG_END_BYTES), LONG_END_BYTES, SIGNATURE.longEnd);
  return { count: longAt(end, 32), bytes: longAt(end, 40), from: longAt(end, 48) };
}

/** No archive at all, but the kind of file that Word wrote before, and still does where a document has a password. */
async function isOldWord(archive: ArchiveBytes): Promise<boolean> {
  const beginning = await archive.read(0, Math.min(OLD_WORD.length, archive.size));
  return OLD_WORD.every((byte, at) => beginning[at] === byte);
}

/** The fields behind a name, by their kind. */
function fieldsIn(extra: Uint8Array): ReadonlyMap<number, DataView> {
  const fields = new Map<number, DataView>();
  const view = new DataView(extra.buffer, extra.byteOffset, extra.length);
  for (let at = 0; at + 4 <= extra.length; ) {
    const length = view.getUint16(at + 2, true);
    if (at + 4 + length > extra.length) break;
    fields.set(view.getUint16(at, true), new DataView(extra.buffer, extra.byteOffset + at + 4, length));
    at += 4 + length;
  }
  return fields;
}

/** The numbers, of which those that had no room stand in the field, one behind the other. */
function longNumbers(numbers: readonly number[], field: DataView | undefined): readonly number[] {
  let at = 0;
  return numbers.map((number) => {
    if (number !== ELSEWHERE || !field || at + 8 > field.byteLength) return number;
    at += 8;
    return longAt(field, at - 8);
  });
}

const longAt = (view: DataView, at: number) => Number(view.getBigUint64(at, true));

function viewOf(bytes: Uint8Array, length: number, signature: number): DataView {
  if (bytes.length < length) throw new BookRefusal(DAMAGED_BOOK);
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (view.getUint32(0, true) !== signature) throw new BookRefusal(DAMAGED_BOOK);
  return view;
}

// Names

/** What old tools write where a name is neither English nor UTF-8: code page 437, from 128 on. */
const OLD_LETTERS =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0';

/** Many tools write UTF-8 without saying so; some say it in a field of its own, behind a version and a sum. */
function nameOf(bytes: Uint8Array, field: DataView | undefined): string {
  const said = field && new Uint8Array(field.buffer, field.byteOffset, field.byteLength).subarray(5);
  for (const name of [bytes, said]) {
    try {
      if (name) return utf8.decode(name);
    } catch {
      // It is written otherwise.
    }
  }
  const chinese = GB2312.test(String.fromCharCode(...bytes)) ? decodeGbk(bytes) : null;
  if (chinese !== null) return chinese;
  return Array.from(bytes, (byte) => OLD_LETTERS[byte - 128] ?? String.fromCharCode(byte)).join('');
}

/** Names from Chinese tools: two bytes for each character, which would be lines and corners among the old letters. */
const GB2312 = /^(?:[\0-\x7f]|[\xb0-\xf7][\xa1-\xfe]|\xa1[\xa2-\xbf]|\xa3[\xa1-\xfe])+$/;
