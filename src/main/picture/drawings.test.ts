import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import type { HiddenPage } from '../../platform/types.ts';
import { createDrawings } from './drawings.ts';

const MB = 2 ** 20;
const PATIENCE = { processorMs: 200, whileOthersWaitMs: 50, clockMs: 500 };

/** Pages that take what a drawing is called for what it does, and for the megabytes that it needs. */
function hiddenPages({ are = 'there' } = {}) {
  const drawn: string[] = [];
  let opened = 0;
  const openHiddenPage = async (): Promise<HiddenPage | null> => {
    if (are === 'missing') return null;
    opened++;
    let memory = 0;
    let garbage = 0;
    let busySince = Number.POSITIVE_INFINITY;
    let end = () => {};
    const ended = new Promise<never>((_, reject) => {
      end = () => reject(new Error('ended'));
    });
    ended.catch(() => {});

    async function draw(name: string): Promise<unknown> {
      drawn.push(name);
      const needs = (Number.parseInt(name, 10) || 0.15) * MB;
      memory += needs;
      garbage += needs;
      if (name === 'endless') busySince = performance.now();
      const isFirst = drawn.indexOf(name) === drawn.length - 1;
      const crashes = name === 'crashing' || (name === 'crashed once' && isFirst);
      if (crashes) end();
      if (crashes || ['endless', 'held up for ever'].includes(name)) await ended;
      if (name === 'held up') await sleep(250);
      return name === 'broken' ? null : { width: 1, height: 1 };
    }
    return {
      memory: async () => memory + garbage,
      objects: async () => {
        garbage = 0;
        return memory / 1.75;
      },
      processorTime: async () => Math.max(0, performance.now() - busySince),
      end: () => end(),
      ask(expression) {
        const drawing = /'(.*)'/.exec(expression);
        if (!drawing) return Promise.resolve(false);
        const name = Buffer.from(drawing[1]!, 'base64').toString();
        return Promise.race([name.startsWith('<svg') ? { width: 1, height: 1 } : draw(name), ended]);
      },
    };
  };
  const drawings = createDrawings({ openHiddenPage }, PATIENCE);
  return {
    drawn,
    opened: () => opened,
    bytesOf: (names: readonly string[]) =>
      Promise.all(names.map(async (name) => (await drawings.try(Buffer.from(name)))?.bytes ?? null)),
  };
}

it('refuses for good what takes too much of its own, and what the machine holds up only for now', async () => {
  const { drawn, bytesOf } = hiddenPages();
  const shown = ['a', 'held up', 'b', 'c', 'a', 'crashed once'];
  const refused = ['endless', '999 MB', 'broken'];
  const undecided = ['held up for ever', 'crashing'];
  const all = [...refused, ...undecided, ...shown];
  const isShown = async () => (await bytesOf(all)).map((bytes) => bytes !== null);
  const expected = all.map((name) => shown.includes(name));
  expect(await isShown()).toEqual(expected);
  // Those that take long come after all others.
  expect(drawn.indexOf('c')).toBeLessThan(drawn.lastIndexOf('endless'));
  drawn.length = 0;
  expect(await isShown()).toEqual(expected);
  expect(new Set(drawn)).toEqual(new Set(undecided));
});

it('counts for each drawing what it keeps itself, and goes on in a fresh page before one keeps too much', async () => {
  const { opened, bytesOf } = hiddenPages();
  const signs = Array.from({ length: 50 }, (_, i) => `sign ${i}`);
  const names = [...signs, '20 MB', 'check mark', '30 MB', '100 MB', '90 MB', '80 MB', 'another'];
  const bytes = await bytesOf(names);
  expect(bytes.map((each) => Math.round(each! / MB))).toEqual(
    names.map((name) => Number.parseInt(name, 10) || 0),
  );
  expect(opened()).toBe(2);
});

it('shows none where the browser has no such page, and asks again', async () => {
  const { bytesOf } = hiddenPages({ are: 'missing' });
  expect([await bytesOf(['a']), await bytesOf(['a'])]).toEqual([[null], [null]]);
});
