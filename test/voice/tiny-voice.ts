/**
 * A tiny voice for the real speech engine. It does not speak, but plays one steady tone:
 *
 * - as long as 0.1 s for every Chinese character and every listed English word, divided by the speed
 * - as high as 200 Hz, and 20 Hz more for every speaker id
 *
 * Marks and blanks take no time. Inputs, outputs and meta data are named as in a real model of the family, whose styles
 * hold 256 numbers instead of the pitch alone.
 */

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { VoiceManifest } from '../../src/bridge/families/voices.ts';
import { BUILTIN_CATALOG, type VoicePackage } from '../../src/core/voice/catalog.ts';

const SAMPLE_RATE = 24000;
const SAMPLES_PER_WORD = 2400;
const SPEAKERS = 53; // as many as the real model, so that the speaker ids of its catalogue entry work
const MAX_TOKENS = 510; // longest sentence, as in the real model
const MARKS = [...';:,.!?—…"()“”', ' ']; // tokens 1 and up; the words follow; 0 is padding
const hertz = (speaker: number) => 200 + 20 * speaker;

// ONNX is protobuf: a field is its number and wire type, then a varint (0) or length and bytes (2)

const varint = (value: number | bigint): Buffer => {
  const bytes: number[] = [];
  let rest = BigInt.asUintN(64, BigInt(value));
  for (; rest > 127n; rest >>= 7n) bytes.push(Number(rest & 127n) | 128);
  return Buffer.from([...bytes, Number(rest)]);
};
const number = (field: number, value: number): Buffer => Buffer.concat([varint(field * 8), varint(value)]);
const bytes = (field: number, ...parts: readonly (Buffer | string)[]): Buffer => {
  const body = Buffer.concat(parts.map((part) => Buffer.from(part as string)));
  return Buffer.concat([varint(field * 8 + 2), varint(body.length), body]);
};

const FLOAT = 1;
const INT64 = 7;

/** A named constant without dimensions. */
const constant = (name: string, type: number, value: number): Buffer => {
  const raw = Buffer.alloc(type === FLOAT ? 4 : 8);
  if (type === FLOAT) raw.writeFloatLE(value);
  else raw.writeBigInt64LE(BigInt(value));
  return bytes(5, number(2, type), bytes(8, name), bytes(9, raw));
};
/** An input (field 11) or output (field 12); a dimension given as a text may have any size. */
const port = (
  field: number,
  name: string,
  type: number,
  dimensions: readonly (number | string)[],
): Buffer => {
  const shape = dimensions.map((size) =>
    bytes(1, typeof size === 'string' ? bytes(2, size) : number(1, size)),
  );
  return bytes(field, bytes(1, name), bytes(2, bytes(1, number(1, type), bytes(2, ...shape))));
};
/** One step of the graph; `to` is the type that a Cast gives. */
const step = (operation: string, inputs: readonly string[], output: string, to?: number): Buffer =>
  bytes(
    1,
    ...inputs.map((input) => bytes(1, input)),
    bytes(2, output),
    bytes(4, operation),
    ...(to ? [bytes(5, bytes(1, 'to'), number(3, to), number(20, 2))] : []),
  );

const graph = bytes(
  7,
  bytes(2, 'kokoro-tiny'),
  // how many samples
  step('Greater', ['tokens', 'last_mark'], 'is_word'),
  step('Cast', ['is_word'], 'word', FLOAT),
  step('ReduceSum', ['word'], 'words_1'),
  step('Squeeze', ['words_1'], 'words'),
  step('Max', ['words', 'at_least'], 'count'),
  step('Mul', ['count', 'samples_per_word'], 'length_1'),
  step('Squeeze', ['speed'], 'speed_0'),
  step('Div', ['length_1', 'speed_0'], 'length_f'),
  step('Cast', ['length_f'], 'length', INT64),
  // the tone: whole numbers until the last moment, so that it stays exact however long it is
  step('Range', ['zero', 'length', 'one'], 'index'),
  step('Squeeze', ['style'], 'hertz_f'),
  step('Cast', ['hertz_f'], 'hertz', INT64),
  step('Mul', ['index', 'hertz'], 'turned'),
  step('Mod', ['turned', 'sample_rate'], 'phase'),
  step('Cast', ['phase'], 'phase_f', FLOAT),
  step('Mul', ['phase_f', 'radians'], 'angle'),
  step('Sin', ['angle'], 'wave'),
  step('Mul', ['wave', 'loudness'], 'audio'),
  constant('last_mark', INT64, MARKS.length),
  constant('at_least', FLOAT, 1),
  constant('samples_per_word', FLOAT, SAMPLES_PER_WORD),
  constant('zero', INT64, 0),
  constant('one', INT64, 1),
  constant('sample_rate', INT64, SAMPLE_RATE),
  constant('radians', FLOAT, (2 * Math.PI) / SAMPLE_RATE),
  constant('loudness', FLOAT, 0.5),
  port(11, 'tokens', INT64, [1, 'sequence_length']),
  port(11, 'style', FLOAT, [1, 1]),
  port(11, 'speed', FLOAT, [1]),
  port(12, 'audio', FLOAT, ['audio_length']),
);

const metaData = {
  model_type: 'kokoro',
  sample_rate: SAMPLE_RATE,
  version: 2, // several languages
  n_speakers: SPEAKERS,
  has_espeak: 1,
  voice: 'en-us',
  style_dim: `${MAX_TOKENS},1,1`,
  speaker_names: Array.from({ length: SPEAKERS }, (_, speaker) => `tone${hertz(speaker)}`).join(),
};

const model = Buffer.concat([
  number(1, 8), // format version
  graph,
  bytes(8, number(2, 13)), // version of the operations
  ...Object.entries(metaData).map(([key, value]) => bytes(14, bytes(1, key), bytes(2, String(value)))),
]);

// One row of one float for every speaker and sentence length: the pitch.
const voices = Float32Array.from({ length: SPEAKERS * MAX_TOKENS }, (_, row) =>
  hertz(Math.floor(row / MAX_TOKENS)),
);

// The engine reads the line that holds only a number as the space.
const tokens = ['$', ...MARKS, 'w', 'z'].map((symbol, id) => `${symbol} ${id}\n`).join('');

// Every Chinese character sounds; an English word must be listed, or the engine leaves it out.
const chinese = Array.from(
  { length: 0x9fff - 0x4e00 + 1 },
  (_, i) => `${String.fromCodePoint(0x4e00 + i)} z\n`,
).join('');
const english = `
  a about after all also an and any are as at back be because been before book but by can chapter come could day did
  do don't down each end even every fifth find first five for four fourth from get give go good great had has have he hello
  her here him his how i if in into is it it's its just know last like line little long look made make man many may me
  more morning most much must my new next no not now of old on one only or other our out over page people read reader
  reading said same say second see seven she short should sentence six so some speak still such take tell ten text than
  that the their them then there these they thing think third this those three through time to too two under up us use
  very voice want was water way we well went were what when where which while who why will with word words work world
  would year you your`;

/** Its files have the names of the real voice's. */
export function makeTinyVoice(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const files = {
    'model.onnx': model,
    'voices.bin': Buffer.from(voices.buffer),
    'tokens.txt': tokens,
    'lexicon-us-en.txt': english
      .trim()
      .split(/\s+/)
      .map((word) => `${word} w\n`)
      .join(''),
    'lexicon-zh.txt': chinese,
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
}

/** The catalogue's entry for it. */
export const TINY_PACKAGE: VoicePackage = {
  ...BUILTIN_CATALOG[0]!,
  id: 'tiny',
  name: '一个音',
  sizeBytes: 1,
  url: 'https://voices.invalid/tiny.tar.bz2',
};

export const tinyManifest = (id: string): VoiceManifest => ({
  ...TINY_PACKAGE,
  id,
  version: 1,
  installedAt: '2026-01-01T00:00:00.000Z',
});
