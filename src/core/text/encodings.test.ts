/*
 * Checks the registry's answers about reading, writing, indexing and searching in an encoding, and
 * the badge text derived from a detection record. Unknown ids must behave as UTF-8 throughout.
 */
import { describe, expect, it } from 'vitest';
import {
  bomBytesOf,
  canReuseIndex,
  encodeTargets,
  encodingBadgeText,
  encodingSpec,
  searchCostOf,
  selectableEncodings,
  unsupportedReason,
} from './encodings.ts';

describe('encoding registry', () => {
  it('offer what can be read and what can be written, in its own order', () => {
    expect(selectableEncodings()).toEqual([
      'utf8',
      'utf8-bom',
      'gbk',
      'gb18030',
      'big5',
      'shift_jis',
      'euc-kr',
      'latin1',
    ]);
    // Big5, Shift-JIS and EUC-KR can be opened but not written, so they drop out here.
    expect(encodeTargets()).toEqual(['utf8', 'utf8-bom', 'gbk', 'gb18030', 'latin1']);
  });

  it.each(['utf-32le', 'constructor', '', null, undefined])('treat the unknown id %s as UTF-8', (id) => {
    expect(encodingSpec(id).id).toBe('utf8');
    expect(unsupportedReason(id)).toBe('');
    expect(bomBytesOf(id)).toHaveLength(0);
  });

  it('keep a line index only between encodings with a one-byte line feed', () => {
    expect(canReuseIndex('gbk', 'utf8')).toBe(true);
    // In UTF-16 the byte 0x0A may be half of another character, as in U+010A, so line starts
    // counted by that byte don't carry over.
    expect(canReuseIndex('utf8', 'utf-16le')).toBe(false);
  });

  it('warn of a slow search where bytes cannot be compared', () => {
    expect(searchCostOf('gbk')).toEqual({
      slow: true,
      reason: 'GBK（简体中文） 不是自同步编码，字节层匹配会误命中跨字边界，因此搜索必须先解码',
      hint: '转换为 UTF-8 后搜索约快 6 倍',
    });
    expect(searchCostOf('latin1').slow).toBe(false);
  });

  const guess = { id: 'gbk', label: 'GBK（简体中文）', confidence: 'guess' };
  // A record without label and id gives no badge even when garbled. Garbled text replaces the
  // question mark of a guess with the warning sign, and a missing label falls back to the id.
  it.each([
    [null, false, ''],
    [{}, true, ''],
    [guess, false, 'GBK（简体中文）?'],
    [guess, true, '⚠ GBK（简体中文）'],
    [{ id: 'utf8', confidence: 'content' }, false, 'utf8'],
  ])('the badge of %j, garbled %s, reads "%s"', (info, garbled, text) => {
    expect(encodingBadgeText(info, garbled)).toBe(text);
  });
});
