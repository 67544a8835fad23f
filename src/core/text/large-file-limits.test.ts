import { describe, expect, it } from 'vitest';
import {
  canReadWholeAsString,
  chooseRenderPath,
  elementHeightLimit,
  MAX_ELEMENT_HEIGHT_PX,
  V8_MAX_STRING_CHARS,
} from './large-file-limits.ts';

describe('budgets', () => {
  it('render every line up to the ceiling and virtually beyond it', () => {
    expect(chooseRenderPath(20000)).toEqual({
      virtual: false,
      reason: '20000 行在全量建 DOM 的实测安全区内',
    });
    expect(chooseRenderPath(20001)).toEqual({ virtual: true, reason: '20001 行超过 20000，必须虚拟渲染' });
  });

  it('stop strictly below the longest string, which the engine can still build', () => {
    expect(canReadWholeAsString(V8_MAX_STRING_CHARS - 1)).toBe(true);
    expect(canReadWholeAsString(V8_MAX_STRING_CHARS)).toBe(false);
    expect(() => 'x'.repeat(V8_MAX_STRING_CHARS)).not.toThrow();
    expect(() => 'x'.repeat(V8_MAX_STRING_CHARS + 1)).toThrow(RangeError);
  });

  it('lower the tallest element with the pixel ratio and never raise it', () => {
    expect(elementHeightLimit(1)).toBe(MAX_ELEMENT_HEIGHT_PX);
    expect(elementHeightLimit(0.5)).toBe(MAX_ELEMENT_HEIGHT_PX);
    for (const ratio of [1.25, 1.5, 2, 3]) expect(elementHeightLimit(ratio) * ratio).toBeLessThan(2 ** 25);
  });
});
