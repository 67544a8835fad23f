/** The real speech engine in its own process, with a voice that plays a tone. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { MessagePort } from 'node:worker_threads';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import type { FromEngine, ToEngine, VoiceManifest } from '../../src/bridge/families/voices.ts';
import type { PageId } from '../../src/bridge/transport.ts';
import { TtsEngineHost } from '../../src/main/voice/engine-host.ts';
import { ROOT } from '../launch.ts';
import { makeTinyVoice, tinyManifest } from './tiny-voice.ts';

/**
 * Plain numbers cast to the id type. The host needs two different ids here, one for each page that
 * acquires a port and releases it.
 */
const [ONE, TWO] = [1, 2] as PageId[] as [PageId, PageId];

let voicesDir: string;
let host: TtsEngineHost;
beforeAll(() => {
  // The engine takes a comma in a path for the end of it.
  voicesDir = mkdtempSync(path.join(tmpdir(), 'kovi 语音, '));
  makeTinyVoice(path.join(voicesDir, 'tiny'));
  makeTinyVoice(path.join(voicesDir, 'broken'));
  // Five bytes in place of one file of an otherwise complete voice. Loading this voice ends the
  // engine's process, which the test of the ended process relies on.
  writeFileSync(path.join(voicesDir, 'broken/voices.bin'), 'short');
  host = new TtsEngineHost({ folder: path.join(ROOT, 'dist'), voicesDir });
});
// The host is shared by the tests but its process is not, so each test acquires its own port and
// loads the voice again.
afterEach(() => host.kill());
afterAll(() => rmSync(voicesDir, { recursive: true }));

/** The next answer that is no other's. */
function ask(port: MessagePort, request: ToEngine): Promise<FromEngine> {
  // The listener is set before the request goes out and takes whatever message comes next, without
  // looking at its `ref`. One port can therefore have only one question open at a time: two at
  // once would both get the first answer.
  const answer = new Promise<FromEngine>((resolve) => port.once('message', resolve));
  port.postMessage(request);
  return answer;
}
const load = (manifest: VoiceManifest = tinyManifest('tiny')): ToEngine => ({
  type: 'load',
  manifest,
  numThreads: 2,
});
/**
 * The text serves as its own `ref`, so an answer shows which request it belongs to.
 */
const synth = (text: string, speed = 1, sid = 50): ToEngine => ({
  type: 'synth',
  ref: text,
  text,
  sid,
  speed,
});

it('speaks for several pages, and ends with the last one that listens', async () => {
  const ports = [host.acquire(ONE), host.acquire(TWO)] as const;
  expect(await ask(ports[0], synth('早'))).toMatchObject({
    type: 'error',
    ref: '早',
    message: '引擎尚未加载',
  });
  expect(await ask(ports[0], load())).toEqual({ type: 'loaded', ok: true, id: 'tiny', sampleRate: 24_000 });
  // The second page never loads anything: the voice that the first one loaded serves both.
  const answers = await Promise.all([ask(ports[0], synth('你好，世界。')), ask(ports[1], synth('早', 0.5))]);
  expect(answers).toMatchObject([
    { type: 'pcm', ref: '你好，世界。', sampleRate: 24_000 },
    { type: 'pcm', ref: '早' },
  ]);
  const samples = answers.map((answer) => (answer.type === 'pcm' ? answer.samples : null)!);
  // A character lasts 2400 samples, a tenth of a second at 24,000 Hz, and punctuation adds
  // nothing. Four characters make 9600; one at half speed takes twice its time, 4800.
  expect(samples.map(({ length }) => length)).toEqual([9600, 4800]);
  expect(samples[0]).toBeInstanceOf(Float32Array);
  expect(Math.max(...samples[0]!)).toBeCloseTo(0.5, 2);

  host.release(ONE);
  // A second release of the same page must not count as the release of the other, which still
  // listens.
  host.release(ONE);
  await expect.poll(() => host.running).toBe(true);
  // A closed port counts as a page that has gone, without a call of `release`.
  ports[1].close();
  await expect.poll(() => host.running).toBe(false);
});

it('survives every text', async () => {
  const port = host.acquire(ONE);
  await ask(port, load());
  // Texts with little or nothing to pronounce, up to a lone surrogate. Each must still be answered
  // with its own `ref`; how long the sound is doesn't matter here.
  const silent = [
    '',
    '😀🎉',
    '——',
    '，'.repeat(3000),
    ' '.repeat(3000),
    '…'.repeat(999),
    '2024',
    '\u0000\ud800',
  ];
  for (const text of silent) {
    expect(await ask(port, synth(text))).toMatchObject({ type: 'pcm', ref: text });
  }
  const long = await ask(port, synth('字'.repeat(1000)));
  // 1000 characters of 2400 samples each, 100 seconds of sound, come in one answer. An answer of
  // another type makes the expression false, which fails too.
  expect(long.type === 'pcm' && long.samples.length).toBe(2_400_000);
  const code = await ask(port, synth('const a = b[0] ?? c; // “the” book—is/good'));
  expect(code.type === 'pcm' && code.samples.length).toBeGreaterThanOrEqual(5 * 2400);
});

it('tells every page when its process ends, and starts anew', async () => {
  // This page asks for nothing. It gets the message only because it shares the process that the
  // other page's load brings down.
  const other = host.acquire(TWO);
  const ended = new Promise((resolve) => other.once('message', resolve));
  expect(await ask(host.acquire(ONE), load(tinyManifest('broken')))).toEqual({ type: 'ended' });
  expect(await ended).toEqual({ type: 'ended' });
  expect(host.running).toBe(false);
  // The page has to acquire a port again after the end; that is what brings up a new process.
  expect(await ask(host.acquire(ONE), load())).toMatchObject({ ok: true });
});

it('refuses what is no voice, and keeps the one it has', async () => {
  const port = host.acquire(ONE);
  await ask(port, load());
  // An id that points out of the folder is refused before the loaded voice is given up, so the
  // next request still gets sound.
  expect(await ask(port, load(tinyManifest('../tiny')))).toEqual({
    type: 'loaded',
    ok: false,
    error: '非法语音 id：../tiny',
  });
  expect(await ask(port, synth('好'))).toMatchObject({ type: 'pcm' });
  // A well-formed id whose folder is missing costs the loaded voice as well: the request after it
  // finds no voice in the engine.
  const gone = await ask(port, load(tinyManifest('gone')));
  expect(gone).toMatchObject({ ok: false, error: expect.stringContaining('重新下载') });
  expect(await ask(port, synth('好'))).toMatchObject({ message: '引擎尚未加载' });
});
