import { expect, it } from 'vitest';
import { cutText, LONGEST_DRAWN_LINE, stretchesAtChange, textUnits } from './long-lines.ts';

it('counts what a text takes on the screen', () => {
  const cases = [
    ['', 0],
    ['abc', 3],
    ['中文', 4],
    ['〿\u2329', 3],
    ['😀𠀀', 4],
    // An emoji outside the wide blocks, and half a character.
    ['🂡\ud800', 2],
  ] as const;
  expect(cases.map(([text]) => textUnits(text))).toEqual(cases.map(([, units]) => units));
  expect(textUnits('a'.repeat(100), 10)).toBe(11);
});

it('shows of a very long line the place where it has changed', () => {
  const before = '春😀'.repeat(20_000);
  const [a, b] = stretchesAtChange(`${before}old${before}`, `${before}new${before}`);
  expect([a.from, a.more, b.more]).toEqual([b.from, true, true]);
  expect(a.text.length).toBeLessThanOrEqual(LONGEST_DRAWN_LINE);
  expect(a.text).toContain('春😀old春😀');
  expect(b.text).toContain('春😀new春😀');
  expect([a, b].every(({ text }) => text === Buffer.from(text).toString())).toBe(true);
  expect(stretchesAtChange('short', before)[0]).toEqual({ text: 'short', from: 0, more: false });
});

it('never cuts a character in two', () => {
  expect([cutText('a😀b', 2), cutText('a😀b', 3), cutText('a😀b', 9)]).toEqual(['a', 'a😀', 'a😀b']);
});
