/*
 * Pins down how a reading position is repaired or refused, first for single values and then for a
 * whole stored text. The first table feeds loose values to `normalizePosition`, which clamps
 * numbers and gives null when it finds no finite one. The other cases go through `parsePositions`,
 * which runs the same function on entries whose key it accepts and adds a state and messages.
 */
import { describe, expect, it } from 'vitest';
import { normalizePosition, parsePositions } from './positions.ts';

describe('normalizePosition', () => {
  // `Number` ignores outer blanks and reads hex, so ' 0x10 ' is 16. It would also turn '' and ' '
  // into 0, so blank strings must be refused first or they would pass for the first line. A bad
  // `place` is dropped whole while its `progress` stays.
  it.each<[unknown, unknown]>([
    [
      { kind: 'text', line: '120', extra: 1 },
      { kind: 'text', line: 120 },
    ],
    [
      { kind: 'text', line: 12.7 },
      { kind: 'text', line: 12 },
    ],
    [
      { kind: 'text', line: -3 },
      { kind: 'text', line: 0 },
    ],
    [
      { kind: 'text', line: ' 0x10 ' },
      { kind: 'text', line: 16 },
    ],
    [
      { kind: 'text', line: 0, offset: 70_000 },
      { kind: 'text', line: 0, offset: 70_000 },
    ],
    [
      { kind: 'text', line: 4, offset: -1 },
      { kind: 'text', line: 4 },
    ],
    [
      { kind: 'pdf', page: 0 },
      { kind: 'pdf', page: 1 },
    ],
    [
      { kind: 'reader', progress: 1.5 },
      { kind: 'reader', progress: 1 },
    ],
    [
      { kind: 'reader', progress: 0.5, place: { chapter: 2, paragraph: 0, offset: 31 } },
      { kind: 'reader', progress: 0.5, place: { chapter: 2, paragraph: 0, offset: 31 } },
    ],
    [
      { kind: 'reader', progress: 0.5, place: { chapter: 2, paragraph: -1, offset: 31 } },
      { kind: 'reader', progress: 0.5 },
    ],
    ...[null, true, '', ' ', 'x', 'Infinity', [1], undefined].map((line): [unknown, null] => [
      { kind: 'text', line },
      null,
    ]),
    [{ kind: 'table', progress: 1 }, null],
    [[], null],
  ])('%j becomes %j', (value, position) => expect(normalizePosition(value)).toEqual(position));
});

describe('positions.json', () => {
  const at = (line: number) => ({ kind: 'text' as const, line });

  it.each([
    [' ', 'empty', []],
    ['[]', 'corrupted', ['positions.json 根节点必须是对象']],
    ['{"positions":7}', 'corrupted', ['positions.json 的 positions 不是对象，已忽略']],
    ['{"positions":null}', 'empty', []],
    ['{"version":2}', 'unsupported', ['positions.json 版本 2 高于当前支持的 1，部分条目可能被忽略']],
  ])('%s reads as %s', (text, state, errors) =>
    expect(parsePositions(text)).toMatchObject({ state, errors, positions: {} }),
  );

  it('drops bad entries one by one and names the first twenty', () => {
    const bad = Array.from({ length: 25 }, (_, i) => [`/bad${i}`, at(i)]);
    // `Object.fromEntries` makes `__proto__` an own member, so it survives the JSON text; the map
    // without a prototype then takes it as an ordinary key.
    const good = ['a', 'b/c', '__proto__'].map((key) => [key, at(1)]);
    const text = JSON.stringify({ positions: Object.fromEntries([...bad, ...good]) });
    const { positions, state, errors } = parsePositions(text);
    expect([state, Object.keys(positions)]).toEqual(['ok', ['a', 'b/c', '__proto__']]);
    // Twenty messages for single keys and one for the remaining 25 - 20 = 5.
    expect(errors).toHaveLength(21);
    expect(errors[0]).toBe('positions["/bad0"] 形状非法，已丢弃');
    expect(errors[20]).toBe('另有 5 条非法位置已丢弃');
  });
});
