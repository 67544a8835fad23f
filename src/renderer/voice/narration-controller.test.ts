/*
 * Drives the controller with a false engine and a false audio output, so that no sound or real
 * time is needed. `reading` builds both around a list of texts and writes what the controller does
 * to one log, in order. A test starts it, lets pending promises run with `settled`, then tells it
 * through `hear` how many samples have been heard. That count is a total since the last start or
 * step, not an addition to the call before.
 */
import { describe, expect, test } from 'vitest';
import type { SpeechUnit } from '../../core/voice/source.ts';
import type { AudioListener } from './audio-output.ts';
import { NarrationController } from './narration-controller.ts';
import { EngineEnded } from './speech-engine.ts';

/**
 * A timer fires after the promise callbacks already waiting, so the controller has gone as far as
 * it can without being told more.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

const sourceFrom = (start: number) => {
  let index = start;
  return { nextUnit: (): SpeechUnit => ({ text: String(index), index: index++ }) };
};

/** Every sentence has ten samples, an empty one none; one that is a fault fails with it. */
function reading(texts: readonly (string | Error)[], load: () => Promise<number> = async () => 24_000) {
  const log: string[] = [];
  const spoken: string[] = [];
  let listener: AudioListener;
  const sourceAt = (start: number) => {
    let index = start;
    return {
      nextUnit: (): SpeechUnit | null =>
        index < texts.length ? { text: String(index), index: index++ } : null,
    };
  };
  const controller: NarrationController = new NarrationController({
    engine: {
      load,
      // A unit's text is its index in `texts`, which finds the sentence or fault here. It is noted
      // before the fault is thrown, so `spoken` holds failed attempts too.
      async speak({ text }) {
        spoken.push(text);
        const sentence = texts[Number(text)]!;
        if (sentence instanceof Error) throw sentence;
        return new Float32Array(sentence === '' ? 0 : 10);
      },
      release: () => log.push('released'),
    },
    // Each start or step makes another output, and `listener` is then the one of the latest
    // stretch.
    makeAudio: () => ({
      async start(_rate, next) {
        listener = next;
      },
      enqueue: () => {},
      drain: () => log.push('drained'),
      suspend: () => log.push('suspended'),
      resume: () => log.push('resumed'),
      close: () => {},
    }),
    sid: 0,
    speed: 1,
    sourceFrom: ({ index }) => sourceAt(index),
    sourceAfter: ({ index }) => sourceAt(index + 1),
    onUnit: (unit) => log.push(`unit ${unit?.text ?? null}`),
    // The controller sets `unit` before it asks for the share, so this looks at the sentence just
    // begun.
    shareOnPage: () => (texts[controller.unit!.index] === 'goes on overleaf' ? 0.5 : 1),
    onPageEnd: () => log.push('turned'),
    onState: (state, error) => log.push(error ? `${state}: ${error}` : state),
  });
  return {
    controller,
    log,
    spoken,
    start: () => controller.start(sourceAt(0)),
    async hear(samples: number) {
      listener.onHeard(samples);
      await settled();
    },
    end: () => listener.onEnd(),
  };
}

describe('reading aloud', () => {
  test('the current sentence is the one heard, and a few wait ahead of it', async () => {
    const { start, hear, end, spoken, log } = reading(['a', '', 'b', 'c', 'd', 'e']);
    void start();
    await settled();
    // The empty sentence takes no place in the queue, so three with sound wait, and the fifth text
    // has to wait for room.
    expect(spoken).toEqual(['0', '1', '2', '3']);
    await hear(1);
    expect([log.at(-1), spoken.length]).toEqual(['unit 0', 5]);
    await hear(10);
    expect(log.at(-1)).toBe('unit 0');
    // The second one has no sound.
    await hear(11);
    expect(log.slice(-2)).toEqual(['unit 2', 'drained']);
    // The sounding sentences start at 0, 10, 20, 30 and 40. At 49 three have begun since the last
    // report, and only the latest is told.
    await hear(49);
    expect(log.at(-1)).toBe('unit 5');
    end();
    expect(log.slice(-3)).toEqual(['released', 'done', 'unit null']);
  });

  test('the page is turned where the voice comes to its end', async () => {
    const { start, hear, log } = reading(['a', 'goes on overleaf', 'b']);
    void start();
    await settled();
    // The second sentence covers samples 10 to 20 and half of it is on the page, so the page ends
    // at 15. Exactly 15 is not past it; 16 is, and 17 must not turn again.
    for (const samples of [1, 9, 11, 15]) await hear(samples);
    expect(log.at(-1)).toBe('unit 1');
    for (const samples of [16, 17]) await hear(samples);
    expect(log.slice(-2)).toEqual(['unit 1', 'turned']);
  });

  test('nothing more is spoken in a pause', async () => {
    const { controller, start, hear, spoken, log } = reading(['a', 'b', 'c', 'd', 'e', 'f']);
    void start();
    await settled();
    controller.pause();
    // Hearing 15 samples leaves one sentence waiting and wakes the loop, which goes back to
    // waiting because of the pause. After `resume` two more fill the queue to three.
    await hear(15);
    expect([log.includes('suspended'), spoken.length]).toEqual([true, 3]);
    controller.resume();
    await settled();
    expect(spoken.length).toBe(5);
  });

  test('steps begin anew, and the last one counts', async () => {
    const { controller, start, hear, spoken } = reading(['a', 'b', 'c', 'd', 'e']);
    void start();
    await settled();
    await hear(11);
    spoken.length = 0;
    // `next` has not fetched its sentence when `prev` comes, so `prev` still starts from the one
    // heard, index 1.
    controller.next();
    controller.prev();
    await settled();
    expect(spoken[0]).toBe('1');
    await hear(1);
    expect([controller.unit?.index, controller.state]).toEqual([1, 'playing']);
  });

  test('a stop while the voice loads is final', async () => {
    let loaded = (_rate: number) => {};
    const { controller, start, log, spoken } = reading(
      ['a'],
      () => new Promise((resolve) => (loaded = resolve)),
    );
    void start();
    controller.stop();
    loaded(24_000);
    await settled();
    expect([controller.state, spoken]).toEqual(['idle', []]);
    // The engine is released before the state is told, and the empty unit comes last.
    expect(log).toEqual(['loading', 'released', 'idle', 'unit null']);
  });

  test('steps before the first word is heard go on from where reading began', async () => {
    let loaded = (_rate: number) => {};
    const loading = new Promise<number>((resolve) => (loaded = resolve));
    const { controller, spoken } = reading(['a', 'b', 'c', 'd', 'e', 'f', 'g'], () => loading);
    void controller.start(sourceFrom(3));
    // The wait lets the first sentence be fetched and become the awaited one. Without it a step
    // would have no sentence to start from, as none has been heard.
    await settled();
    controller.next();
    await settled();
    controller.next();
    loaded(24_000);
    await settled();
    expect(spoken[0]).toBe('5');
  });

  test('a pause right after a step is one', async () => {
    const { controller, start, hear, log } = reading(['a', 'b', 'c']);
    void start();
    await settled();
    await hear(1);
    log.length = 0;
    controller.next();
    controller.pause();
    await settled();
    // The step has closed the old output, so `pause` finds none to suspend; the new one is
    // suspended as soon as it has started.
    expect([controller.state, log]).toEqual(['paused', ['paused', 'suspended']]);
  });

  test('what waits ahead is soon heard, but one sentence always waits', async () => {
    const { start, hear, spoken } = reading(['a', 'b', 'c', 'd', 'e'], async () => 2);
    void start();
    // At 2 samples a second ten seconds are 20 samples. Less the 10 expected for the next
    // sentence, 10 may lie before it: the second fits, the third would have 20 before it.
    await settled();
    // Five seconds each: two may wait, behind the one heard.
    expect(spoken).toHaveLength(2);
    await hear(1);
    expect(spoken).toHaveLength(3);
    // Here ten seconds are a single sample, less than any sentence, so one is spoken ahead only
    // when the queue is empty.
    const slow = reading(['a', 'b', 'c', 'd', 'e'], async () => 0.1);
    void slow.start();
    await settled();
    expect(slow.spoken).toHaveLength(1);
    await slow.hear(1);
    expect(slow.spoken).toHaveLength(2);
  });

  test('a sentence that ends the engine is passed over, two in a row are told', async () => {
    const fault = new EngineEnded();
    // The sentence between the two faults sets the count of engine ends back to zero.
    const survives = reading(['a', fault, 'b', fault, 'c']);
    void survives.start();
    await settled();
    expect([survives.controller.state, survives.spoken]).toEqual(['playing', ['0', '1', '2', '3', '4']]);
    const fails = reading(['a', fault, fault, 'b']);
    void fails.start();
    await settled();
    expect(fails.log.slice(-3)).toEqual(['released', `error: ${fault.message}`, 'unit null']);
  });
});
