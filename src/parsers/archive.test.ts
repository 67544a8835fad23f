/*
 * Feeds small archives, built in memory and then often changed byte by byte, to the reader of
 * books. They go through the same two functions that a caller supplies: one reads a range of
 * bytes, the other inflates. The tests cover which entries count as texts, how their names and
 * contents are decoded, how little is read, and when damage or size leads to a refusal.
 */
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import iconv from 'iconv-lite';
import { expect, it } from 'vitest';
import { zip } from '../../test/zip.ts';
import { readBookTexts, unpackArchive } from './archive.ts';

const inMemory = (bytes: Buffer) => ({
  size: bytes.length,
  read: async (from: number, to: number) => new Uint8Array(bytes.subarray(from, to)),
});
/**
 * zlib accepts no limit of 0, so an empty entry gets 1. Output beyond the limit throws.
 */
const inflate = (packed: Uint8Array, size: number) =>
  inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
const textsOf = (bytes: Buffer) => readBookTexts(inMemory(bytes), inflate);

const book = () =>
  zip({
    'OEBPS/第一章.xhtml': Buffer.from('\ufeff<p>春</p>'),
    'OEBPS/图.PNG': 'picture',
    'style.css': 'p {}',
    'a.opf': '<package/>',
  });

it('reads the texts of a book, and nothing else', async () => {
  expect(await textsOf(book())).toEqual({ 'OEBPS/第一章.xhtml': '<p>春</p>', 'a.opf': '<package/>' });
  // A picture lies between the two texts, and the empty one has to come back as an empty string,
  // not be left out.
  const spread = zip({ 'a.xml': 'a', 'b.png': Buffer.alloc(200_000, deflateRawSync('noise')), 'c.xml': '' });
  expect(await textsOf(spread)).toEqual({ 'a.xml': 'a', 'c.xml': '' });
});

it('reads what a packer writes that knows no sizes beforehand, and gives large numbers more room', async () => {
  const bytes = Buffer.from(
    [
      'UEsDBC0ACAgIAAAAIQAAAAAA//////////8JABQAY2Fmw6kueG1sAQAQAAAAAAAAAAAAAAAAAAAAAAB7NmPp0yUrn42SRJAA',
      'UEsHCCq0MAQNAAAAAAAAACwBAAAAAAAAUEsDBBQACAAAAAAAIQAAAAAAAAAAAAAAAAAKAAAAc3RvcmVkLnhtbGFzIGl0IGlz',
      'UEsHCLMkTpYIAAAACAAAAFBLAQItAy0ACAgIAAAAIQAqtDAEDQAAACwBAAAJAAAAAAAAAAAAAACAAQAAAABjYWbDqS54bWxQ',
      'SwECFAMUAAgAAAAAACEAsyROlggAAAAIAAAACgAAAAAAAAAAAAAAgAFgAAAAc3RvcmVkLnhtbFBLBQYAAAAAAgACAG8AAACg',
      'AAAAAAA=',
    ].join(''),
    'base64',
  );
  expect(await textsOf(bytes)).toEqual({ 'café.xml': '春天'.repeat(50), 'stored.xml': 'as it is' });
});

it('reads texts in the encoding that they have, whatever they say', async () => {
  const encoded = (text: string, encoding: string) => Buffer.from(iconv.encode(text, encoding));
  const text = (encoding: string) => `<?xml version="1.0" encoding="${encoding}"?><p>河灯，与“水”</p>`;
  const wide = Buffer.from(`\ufeff${text('UTF-16')}`, 'utf16le');
  // In `converted` the text claims gbk but its bytes are UTF-8, and the bytes win. `big` swaps a
  // copy, because swap16 works in place and `wide` is needed again; `unmarked` drops the two bytes
  // of the mark. The byte 0xe7 begins a UTF-8 character that never ends, which costs one
  // replacement character and not the whole reading.
  const texts: Readonly<Record<string, readonly [bytes: Buffer, read: string]>> = {
    gbk: [encoded(text('GB2312'), 'gbk'), text('GB2312')],
    unsaid: [encoded('<p>河灯</p>', 'gbk'), '<p>河灯</p>'],
    big5: [encoded('<meta charset=big5><p>河燈</p>', 'big5'), '<meta charset=big5><p>河燈</p>'],
    converted: [Buffer.from(text('gbk')), text('gbk')],
    little: [wide, text('UTF-16')],
    big: [Buffer.from(wide).swap16(), text('UTF-16')],
    unmarked: [wide.subarray(2), text('UTF-16')],
    damaged: [Buffer.concat([Buffer.from('<p>河'), Buffer.of(0xe7)]), '<p>河\ufffd'],
    mended: [
      Buffer.concat([Buffer.from(text('gbk').repeat(3)), Buffer.of(0xe7)]),
      `${text('gbk').repeat(3)}\ufffd`,
    ],
    latin: [Buffer.from('<p>un été à Paris</p>', 'latin1'), '<p>un \ufffdt\ufffd \ufffd Paris</p>'],
  };
  const names = Object.keys(texts);
  const read = await textsOf(zip(Object.fromEntries(names.map((name) => [`${name}.xht`, texts[name]![0]]))));
  expect(read).toEqual(Object.fromEntries(names.map((name) => [`${name}.xht`, texts[name]![1]])));
});

it('reads the names that old tools write', async () => {
  const named = (name: Buffer) => {
    const bytes = zip({ [`${'n'.repeat(name.length)}.xml`]: '' });
    // The name stands in the entry's own header and again in the list at the end, and both have to
    // change. For six letters the last `nn` begins four after the start of the name, and 4 + 2 - 6
    // leads back to it.
    for (const at of [bytes.indexOf('nn'), bytes.lastIndexOf('nn') + 2 - name.length]) name.copy(bytes, at);
    return textsOf(bytes);
  };
  expect(await named(Buffer.from(iconv.encode('《河灯》第1章', 'gbk')))).toEqual({ '《河灯》第1章.xml': '' });
  // 0x81 is ü in code page 437, but 0x81 with 0x6c is also a valid pair in GBK, so the reader has
  // to choose.
  expect(await named(Buffer.of(0x4d, 0x81, 0x6c, 0x6c, 0x65, 0x72))).toEqual({ 'Müller.xml': '' });
});

it('reads no more of a huge archive than its texts take, whatever it says of them', async () => {
  const hole = 3 * 2 ** 30;
  const bytes = zip({ 'a.xml': 'a' });
  // The closing record of a zip without a comment has 22 bytes; the position of the list is at 16
  // in it.
  const end = bytes.length - 22;
  const listing = bytes.readUInt32LE(end + 16);
  // The position of the entry's data, at 42 in its line of the list. Three GiB still fit into 32
  // bits.
  bytes.writeUInt32LE(hole, listing + 42);
  bytes.writeUInt32LE(hole + listing, end + 16);
  let longest = 0;
  const textsBehindHole = () => {
    const read = async (from: number, to: number) => {
      longest = Math.max(longest, to - from);
      return new Uint8Array(bytes.subarray(Math.max(0, from - hole), Math.max(0, to - hole)));
    };
    return readBookTexts({ size: hole + bytes.length, read }, inflate);
  };
  expect(await textsBehindHole()).toEqual({ 'a.xml': 'a' });
  // The list of its entries is said to be nearly all of it.
  bytes.writeUInt32LE(hole, end + 12);
  // From 0 on, a list of that size lies within the archive, so its position gives no reason to
  // refuse it.
  bytes.writeUInt32LE(0, end + 16);
  await expect(textsBehindHole()).rejects.toThrow('文件已损坏');
  expect(longest).toBeLessThan(2 ** 20);
});

it('reads a book with a damaged chapter, which says so, and refuses one that lacks more', async () => {
  const damaged = (...names: readonly string[]) => {
    const bytes = zip({ 'a.opf': '<package/>', 'a.xhtml': '<p>甲</p>', 'b.html': '<p>乙</p>', 'c.ncx': '' });
    // Hits the first byte after the name in the entry's own header. A deflate stream cannot begin
    // with 0xff, whose block type is reserved.
    for (const name of names) bytes[bytes.indexOf(name) + name.length] = 0xff;
    return textsOf(bytes);
  };
  const sound = { 'a.opf': '<package/>', 'b.html': '<p>乙</p>' };
  expect(await damaged('a.xhtml')).toMatchObject({ ...sound, 'a.xhtml': expect.stringContaining('已损坏') });
  expect(await damaged('a.xhtml', 'c.ncx')).toMatchObject(sound);
  for (const names of [['a.opf'], ['a.xhtml', 'b.html']]) {
    await expect(damaged(...names)).rejects.toThrow('文件已损坏');
  }
});

it('refuses what is damaged, or would fill the memory, in Chinese', async () => {
  const larger = zip({ 'a.xml': 'more than that' });
  // In the list the unpacked size stands 22 bytes before the name: it now says 3 for a text of 14.
  larger.writeUInt32LE(3, larger.lastIndexOf('a.xml') - 22);
  const locked = book();
  // The flags stand 38 bytes before the name, and the lowest bit means encrypted.
  locked.writeUInt16LE(1, locked.lastIndexOf('OEBPS/第一章') - 38);
  for (const [bytes, reason] of [
    [Buffer.from('no archive'), '文件已损坏'],
    [book().subarray(0, -30), '文件已损坏'],
    [book().fill(0, 60, 70), '文件已损坏'],
    [larger, '文件已损坏'],
    [locked, '有密码保护'],
    // An old Word document, which is also what a new one with a password looks like.
    [
      Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.alloc(3000)]),
      '密码保护，或者是旧版 .doc',
    ],
  ] as const) {
    await expect(textsOf(bytes)).rejects.toThrow(reason);
  }
  // Each text just keeps to the limit for one entry, but both together come to 6,000,000 of
  // 5,000,000 bytes.
  const bomb = zip({ 'a.xml': ' '.repeat(3_000_000), 'b.xml': ' '.repeat(3_000_000), 'c.png': 'small' });
  const limits = { entries: 3, entryBytes: 3_000_000, bytes: 5_000_000 };
  const unpack = (ending: string, limit: Partial<typeof limits>) =>
    unpackArchive(inMemory(bomb), inflate, (name) => name.endsWith(ending), { ...limits, ...limit });
  await expect(unpack('.xml', {})).rejects.toThrow('超过 5 MB');
  await expect(unpack('.xml', { entryBytes: 2 ** 20 })).rejects.toThrow('超过 1 MB');
  // The picture counts here although it is not wanted, which makes three entries. The limits in
  // bytes leave out what is not wanted, so the picture alone unpacks below.
  await expect(unpack('.xml', { entries: 2 })).rejects.toThrow('超过 2 个');
  expect([...(await unpack('.png', {})).keys()]).toEqual(['c.png']);
});
