/*
 * Runs detection through each of its stages, from byte-order marks over zero-byte patterns and
 * UTF-8 structure to the guess, then compares the UTF-8 validator with the platform's decoder. The
 * samples are built as raw bytes, since their exact layout decides the outcome.
 */
import { describe, expect, it } from 'vitest';
import { type DetectedId, detectEncoding, isValidUtf8 } from './encoding-detection.ts';

const hex = (text: string) => Uint8Array.from(text.split(' '), (byte) => Number.parseInt(byte, 16));
const utf8 = (text: string) => new TextEncoder().encode(text);
/**
 * TextEncoder writes only UTF-8, so the code units are laid down one by one in the wanted byte
 * order.
 */
const utf16 = (text: string, littleEndian: boolean) => {
  const view = new DataView(new ArrayBuffer(text.length * 2));
  for (let i = 0; i < text.length; i++) view.setUint16(i * 2, text.charCodeAt(i), littleEndian);
  return new Uint8Array(view.buffer);
};

describe('encoding detection', () => {
  // Several rows sit at a threshold. The GBK sample contains D2 BB, which passes as a UTF-8
  // character, but 1 character against 7 wrong bytes is far too few. The stray-byte sample has 14
  // characters for 1 wrong byte and needs 10. Sixteen zeros tie on both sides of the pairs, so
  // they aren't UTF-16, and "seven c" gives 14 bytes where 16 are required.
  it.each<[string, Uint8Array | undefined, DetectedId, string, string]>([
    ['nothing', undefined, 'utf8', 'content', '空文件'],
    ['ASCII', utf8('2024-01-01 INFO started\n'), 'utf8', 'content', '全部是 ASCII 字符，任何编码都一致'],
    ['UTF-8', utf8('第一章 春雨\n'), 'utf8', 'content', '字节序列符合 UTF-8 结构'],
    ['UTF-8 cut in a character', hex('E6 98 A5 E4 B8'), 'utf8', 'content', '字节序列符合 UTF-8 结构'],
    [
      'GBK',
      hex('B5 DA D2 BB D5 C2 20 B4 BA D3 EA 0A'),
      'gbk',
      'guess',
      '不符合 UTF-8 结构，按中文环境惯例推断',
    ],
    [
      'UTF-8 with a stray byte',
      Uint8Array.of(0xb4, ...utf8('第一章 春雨落在江南的石板路上\n')),
      'utf8',
      'guess',
      '绝大部分符合 UTF-8 结构，少数字节有误',
    ],
    ['zeros', new Uint8Array(16), 'utf8', 'content', '全部是 ASCII 字符，任何编码都一致'],
    ['a UTF-8 mark before GBK', hex('EF BB BF B4 BA'), 'utf8-bom', 'bom', '文件头有 UTF-8 BOM'],
    ['a UTF-16 LE mark', hex('FF FE'), 'utf-16le', 'bom', '文件头有 UTF-16 LE BOM'],
    ['a UTF-16 BE mark', hex('FE FF 00 61'), 'utf-16be', 'bom', '文件头有 UTF-16 BE BOM'],
    ['a UTF-32 mark', hex('FF FE 00 00'), 'utf-32le', 'bom', '识别为 UTF-32，本应用不支持'],
    ['UTF-16 LE', utf16('a line, 一行', true), 'utf-16le', 'content', 'UTF-16 LE（无 BOM，按字节分布判定）'],
    ['UTF-16 BE', utf16('a line, 一行', false), 'utf-16be', 'content', 'UTF-16 BE（无 BOM，按字节分布判定）'],
    ['too little UTF-16', utf16('seven c', true), 'utf8', 'content', '全部是 ASCII 字符，任何编码都一致'],
  ])('reads %s', (_name, bytes, id, confidence, reason) => {
    // Holds for these ids only because "utf8" and "utf8-bom" lack the hyphen after "utf".
    const supported = !id.startsWith('utf-');
    expect(detectEncoding(bytes)).toMatchObject({ id, confidence, reason, supported });
  });

  it('knows well-formed UTF-8 exactly as the platform does', () => {
    const decoder = new TextDecoder();
    const accepts = (bytes: Uint8Array) => !decoder.decode(bytes).includes('\ufffd');
    // Every pair of first bytes decides between overlong forms, surrogates and what lies beyond U+10FFFF.
    for (let first = 0; first < 0x100; first++) {
      for (let second = 0; second < 0x100; second++) {
        for (const tail of [[], [0x80], [0x80, 0xbf]]) {
          const bytes = Uint8Array.of(first, second, ...tail);
          // The decoder isn't streaming and replaces a cut sequence with U+FFFD, so the validator
          // must refuse truncated tails as well.
          if (isValidUtf8(bytes, false) !== accepts(bytes)) expect.fail(`differs on ${bytes}`);
        }
      }
    }
  });
});
