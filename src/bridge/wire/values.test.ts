/*
 * Sends values through `encode` and `decode` and compares with `toStrictEqual`, which tells an
 * undefined property from a missing one. The shared codec has neither `board` nor `meet`, so
 * whatever it carries stays inside the message text. The last test pairs a boarding sender with a
 * receiver that meets its passengers through a piece joiner.
 */
import { describe, expect, it } from 'vitest';
import { createPieceJoiner, speakInPieces } from './pieces.ts';
import { createValueCodec, LONG_TEXT } from './values.ts';

const byteText = {
  // Offset and length keep the text to the view's own bytes; from `bytes.buffer` alone the whole
  // underlying buffer would be encoded.
  bytesToText: (bytes: Uint8Array) =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // The codec takes `.buffer` of the result. The copy gives it a buffer of exactly the decoded
  // bytes, while a `Buffer` may be a view into a larger pool.
  textToBytes: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')),
};
const codec = createValueCodec(byteText);
const travel = (value: unknown) => codec.decode(codec.encode(value));

describe('values on the wire', () => {
  // Two samples, 8 bytes at offset 4 of a 16-byte buffer.
  const shared = new Float32Array([9, 0.5, -0.25, 1]).subarray(1, 3);
  const cases: readonly [string, unknown][] = [
    ['nothing', undefined],
    ['null', null],
    ['absent among the parts of a list', [undefined, null, 1, [undefined]]],
    ['numbers without a JSON form', { limit: Number.POSITIVE_INFINITY, ratio: Number.NaN }],
    ['text with a lone surrogate and controls', 'a\ud83d\u2028\0"\\'],
    ['bytes', { bytes: new Uint8Array([0, 255, 10]), rest: new Uint8Array([1, 2]).buffer }],
    ['samples that are a part of a larger buffer', { samples: shared }],
    ['records that look like marks', [{ $: ['absent'] }, { $: { $: null }, a: [undefined] }]],
    ['thousands of hits', Array.from({ length: 3000 }, (_, i) => ({ line: 9 * i, byte: 2 ** 50 - 7 * i }))],
    ['rows that are not all alike', [...Array.from({ length: 99 }, (_, line) => ({ line })), { line: 0.5 }]],
    ['a key that names the prototype', JSON.parse('{"__proto__": {"a": 1}, "list": [1]}')],
  ];
  it.each(cases)('keeps %s', (_, value) => expect(travel(value)).toStrictEqual(value));

  // The two lines take different ways: the first record is plain and `JSON.stringify` drops `a`;
  // the undefined in the list makes the second one marked, and `mapParts` drops it.
  it('drops a property that is absent, beside null', () => {
    expect(travel({ a: undefined, b: null })).toStrictEqual({ b: null });
    expect(travel({ a: undefined, list: [undefined] })).toStrictEqual({ list: [undefined] });
  });

  it.each([[() => 1], [{ when: new Date(0) }], [[new Map()]], [{ reply: Promise.resolve(1) }]])(
    'refuses %s',
    (value) => expect(() => codec.encode(value)).toThrow("can't leave its process"),
  );
});

it('sends long texts beside their message, and finds each in its place', () => {
  const boarded: string[] = [];
  const sender = createValueCodec({
    ...byteText,
    // `push` returns the new length, so one less is the text's index in `boarded`. Byte arrays are
    // declined here, but their base64 text is long enough to board in its turn.
    board: (value) => (typeof value === 'string' ? boarded.push(value) - 1 : undefined),
  });
  const joiner = createPieceJoiner();
  const receiver = createValueCodec({ ...byteText, meet: joiner.passenger });
  // The first text has five UTF-16 units per repeat, with a surrogate pair and characters that
  // JSON escapes; the second is one unit over the limit.
  const [first, second] = ['𠮷"\\\n'.repeat(LONG_TEXT), 'b'.repeat(LONG_TEXT + 1)];
  const messages = [{ texts: [first, 'short', second] }, { bytes: new Uint8Array(LONG_TEXT) }, 'plain'];
  const received: unknown[] = [];
  for (const message of messages) {
    // Passenger numbers are indexes into this list, so they start at 0 again with each message.
    boarded.length = 0;
    const text = sender.encode(message);
    expect(text.length).toBeLessThan(200);
    speakInPieces(text, boarded, (piece) => {
      const whole = joiner.add(piece);
      if (whole !== null) received.push(receiver.decode(whole));
    });
  }
  expect(received).toStrictEqual(messages);
});
