import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { zip } from '../../test/zip.ts';
import { readBookTexts, unpackArchive } from './archive.ts';

const inMemory = (bytes: Buffer) => ({
  size: bytes.length,
  read: async (from: number, to: number) => new Uint8Array(bytes.subarray(from, to)),
});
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

it('refuses what is damaged, or would fill the memory, in Chinese', async () => {
  const larger = zip({ 'a.xml': 'more than that' });
  larger.writeUInt32LE(3, larger.lastIndexOf('a.xml') - 22);
  const locked = book();
  locked.writeUInt16LE(1, locked.lastIndexOf('OEBPS/第一章') - 38);
  for (const [bytes, reason] of [
    [Buffer.from('no archive'), '文件已损坏'],
    [book().subarray(0, -30), '文件已损坏'],
    [book().fill(0, 60, 70), '文件已损坏'],
    [larger, '文件已损坏'],
    [locked, '有密码保护'],
  ] as const) {
    await expect(textsOf(bytes)).rejects.toThrow(reason);
  }
  const bomb = zip({ 'a.xml': ' '.repeat(3_000_000), 'b.xml': ' '.repeat(3_000_000), 'c.png': 'small' });
  const limits = { entries: 3, entryBytes: 3_000_000, bytes: 5_000_000 };
  const unpack = (ending: string, limit: Partial<typeof limits>) =>
    unpackArchive(inMemory(bomb), inflate, (name) => name.endsWith(ending), { ...limits, ...limit });
  await expect(unpack('.xml', {})).rejects.toThrow('超过 5 MB');
  await expect(unpack('.xml', { entryBytes: 2 ** 20 })).rejects.toThrow('超过 1 MB');
  await expect(unpack('.xml', { entries: 2 })).rejects.toThrow('超过 2 个');
  expect([...(await unpack('.png', {})).keys()]).toEqual(['c.png']);
});
