import { describe, expect, it } from 'vitest';
import { selectableEncodings } from '../core/text/encodings.ts';
import { decode, encode } from './decoder.ts';

const hex = (text: string) => Uint8Array.from(text.split(' '), (byte) => Number.parseInt(byte, 16));

/** The same bytes in every run, rich in line feeds, lead bytes and the digits of four-byte codes. */
function randomBytes(length: number, seed: number): Uint8Array {
  let state = seed;
  const next = (below: number) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return (state >> 8) % below;
  };
  return Uint8Array.from({ length }, () => [0x0a, 0x30 + next(10), 0x80 + next(128), next(256)][next(4)]!);
}

describe('decoding', () => {
  it.each([
    ['utf8', 'EF BB BF E6 98 A5 C3 28', '\ufeff春\ufffd('],
    ['latin1', '80 E9 FF', '\u0080éÿ'],
    ['gbk', 'B4 BA A2 E3 80', '春€€'],
    ['gb18030', '81 30 81 30 94 39 FC 36', '\u0080😀'],
    ['big5', 'AC 4B 88 62', '春Ê\u0304'],
    ['shift_jis', '8F 74 5C B1 81 60', '春\\ｱ～'],
    ['euc-kr', 'B0 A1 8C 63', '가똠'],
    ['no-such-encoding', 'E6 98 A5', '春'],
  ])('reads %s as the Encoding Standard does', (id, bytes, text) => {
    expect(decode(hex(bytes), id)).toBe(text);
  });

  it('drops a byte-order mark only where it is asked to and finds one', () => {
    expect(decode(hex('EF BB BF 61'), 'utf8-bom', true)).toBe('a');
    expect(decode(hex('61 62 63 64'), 'utf8-bom', true)).toBe('abcd');
    expect(decode(hex('EF BB BF 61'), 'utf8-bom')).toBe('\ufeffa');
    expect(decode(hex('EF BB BF 61'), 'utf8', true)).toBe('\ufeffa');
  });

  it.each(selectableEncodings())('%s reads the same whole and cut after any line feed', (id) => {
    for (let seed = 1; seed <= 40; seed++) {
      const bytes = randomBytes(400, seed);
      const pieces: Uint8Array[] = [];
      for (let start = 0; start < bytes.length; ) {
        const lineFeed = bytes.indexOf(0x0a, start);
        const end = lineFeed < 0 ? bytes.length : lineFeed + 1;
        pieces.push(bytes.subarray(start, end));
        start = end;
      }
      const text = decode(bytes, id);
      expect(pieces.map((piece) => decode(piece, id)).join('')).toBe(text);
      expect(text.split('\n')).toHaveLength(bytes.filter((byte) => byte === 0x0a).length + 1);
    }
  });
});

describe('encoding', () => {
  it.each(['gbk', 'gb18030'])('writes back every two-byte code of %s', (id) => {
    const changed: string[] = [];
    for (let code = 0x8140; code <= 0xfefe; code++) {
      const bytes = Uint8Array.of(code >> 8, code & 0xff);
      const text = decode(bytes, id);
      if (text.length !== 1 || text === '\ufffd') continue;
      const back = encode(text, id);
      if (back.lost > 0 || decode(back.bytes, id) !== text) expect.fail(`${code.toString(16)} is lost`);
      if (Buffer.compare(back.bytes, bytes) !== 0) changed.push(code.toString(16));
    }
    // The second code of the ideographic space.
    expect(changed).toEqual(['a3a0']);
  });

  it('writes back every byte of Latin-1', () => {
    const bytes = Uint8Array.from({ length: 256 }, (_, byte) => byte);
    expect(Buffer.compare(encode(decode(bytes, 'latin1'), 'latin1').bytes, bytes)).toBe(0);
  });

  it.each([
    ['latin1', 'é€😀', 'E9 3F 3F', 2, ['€', '😀']],
    ['gbk', 'a春😀é', '61 B4 BA 3F A8 A6', 1, ['😀']],
    ['gb18030', '€\ud83d', 'A2 E3 3F', 1, ['\ud83d']],
    ['utf8-bom', '春', 'E6 98 A5', 0, []],
  ])('into %s: %j', (id, text, bytes, lost, samples) => {
    const result = encode(text, id);
    expect([...result.bytes]).toEqual([...hex(bytes)]);
    expect(result).toMatchObject({ lost, samples });
  });

  it('counts every lost character and names the first eight', () => {
    const others = ['𠀀', '𠀁', '𠀂', '𠀃', '𠀄', '𠀅', '𠀆', '𠀇'];
    const result = encode('😀'.repeat(9) + others.join(''), 'gbk');
    expect(result.lost).toBe(17);
    expect(result.samples).toEqual(['😀', ...others.slice(0, 7)]);
  });

  it('refuses what cannot be written', () => {
    expect(() => encode('春', 'big5')).toThrow('不支持转换为 Big5（繁体中文）');
  });
});
