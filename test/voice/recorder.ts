/** Hears what a window plays, and can make its speech engine slow. To be called before the first sentence is asked for. */
import type { Page } from 'playwright-core';

interface Ears {
  /** What went to the loudspeaker, in order. */
  readonly heard: Float32Array[];
  rate: number;
  /** When the first of these samples was played, on the clock of `performance.now()`. */
  since: number;
  /** Line numbers as they were marked, with the time. */
  readonly marked: { readonly line: number; readonly at: number }[];
}

type EarsWindow = Window & { __ears: Ears };

export interface Sound {
  /** Both in seconds; the beginning counts from the first sample recorded. */
  readonly start: number;
  readonly length: number;
}

/** Answers come that many ms late. Each sentence has another loudness than its neighbours, by which they are told apart. */
export async function listen(page: Page, delays: { readonly first: number; readonly others: number }) {
  await page.evaluate((delays) => {
    const ears: Ears = { heard: [], rate: 0, since: Number.POSITIVE_INFINITY, marked: [] };
    Object.assign(window, { __ears: ears });

    const connect = AudioNode.prototype.connect as (this: AudioNode, target: AudioNode) => AudioNode;
    AudioNode.prototype.connect = function (this: AudioNode, target: AudioNode) {
      if (target !== this.context.destination) return connect.call(this, target);
      const context = this.context as AudioContext;
      // It runs beside everything else in the page: what comes late is lost, unless it has much room.
      const recorder = context.createScriptProcessor(16_384, 1, 1);
      ears.rate = context.sampleRate;
      recorder.onaudioprocess = ({ inputBuffer, outputBuffer }) => {
        const samples = inputBuffer.getChannelData(0).slice();
        ears.heard.push(samples);
        const recorded = (1000 * samples.length * ears.heard.length) / ears.rate;
        ears.since = Math.min(ears.since, performance.now() - recorded);
        outputBuffer.copyToChannel(samples, 0);
      };
      connect.call(this, recorder);
      return connect.call(recorder, target);
    } as typeof AudioNode.prototype.connect;

    // It hears the last words a moment after they were played.
    const { close } = AudioContext.prototype;
    AudioContext.prototype.close = function () {
      return new Promise((resolve) => setTimeout(() => resolve(close.call(this)), 1000));
    };

    let sentence = 0;
    addEventListener(
      'message',
      (event) => {
        if (!event.data?.__koviTtsPort || event.data.late) return;
        event.stopImmediatePropagation();
        const [engine] = event.ports as unknown as [MessagePort];
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = ({ data }) => engine.postMessage(data);
        engine.onmessage = ({ data }) => {
          if (data.type !== 'pcm') return port1.postMessage(data);
          const loudness = [0.2, 0.5, 1][sentence % 3]!;
          const samples = data.samples.map((sample: number) => sample * loudness);
          setTimeout(
            () => port1.postMessage({ ...data, samples }),
            sentence++ === 0 ? delays.first : delays.others,
          );
        };
        window.postMessage({ __koviTtsPort: true, late: true }, location.origin, [port2]);
      },
      { capture: true },
    );

    new MutationObserver(() => {
      const line = Number(document.querySelector<HTMLElement>('.line.narrating')?.dataset.line ?? 0);
      if (line !== ears.marked.at(-1)?.line) ears.marked.push({ line, at: performance.now() });
    }).observe(document.body, { subtree: true, attributeFilter: ['class'] });
  }, delays);
}

/** The sentences heard so far, and the lines as they were marked, on the same clock. */
export async function whatWasHeard(page: Page) {
  const { samples, rate, marked } = await page.evaluate(() => {
    const { heard, rate, since, marked } = (window as unknown as EarsWindow).__ears;
    // The loudest of every 5 ms is enough to tell sentences apart.
    const whole = heard.flatMap((chunk) => [...chunk]);
    const step = Math.round(rate / 200);
    const samples: number[] = [];
    for (let at = 0; at < whole.length; at += step) {
      samples.push(
        whole.slice(at, at + step).reduce((loudest, each) => Math.max(loudest, Math.abs(each)), 0),
      );
    }
    return {
      samples,
      rate: rate / step,
      marked: marked.map(({ line, at }) => ({ line, at: (at - since) / 1000 })),
    };
  });
  const sounds: Sound[] = [];
  let start = 0;
  const levelOf = (sample = 0) => (sample < 0.02 ? 0 : sample < 0.17 ? 1 : sample < 0.37 ? 2 : 3);
  for (let at = 1; at <= samples.length; at++) {
    if (at < samples.length && levelOf(samples[at]) === levelOf(samples[at - 1])) continue;
    // A step between two levels is cut in two by its border.
    if (levelOf(samples[at - 1]) > 0 && at - start > 4) {
      sounds.push({ start: start / rate, length: (at - start) / rate });
    }
    start = at;
  }
  return { sounds, marked };
}
