import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import type { HiddenPage } from '../../platform/types.ts';
import { createDrawings } from './drawings.ts';

const NEVER = /endless|slow/;

/** Pages that take what a drawing is called for what it does. */
function hiddenPages({ are = 'there' } = {}) {
  const drawn: string[][] = [];
  const openHiddenPage = async (): Promise<HiddenPage | null> => {
    if (are === 'missing') return null;
    const names: string[] = [];
    drawn.push(names);
    let memory = 0;
    let last: Promise<unknown> = Promise.resolve();
    let end = () => {};
    const ended = new Promise<never>((_, reject) => {
      end = () => reject(new Error('ended'));
    });
    ended.catch(() => {});
    return {
      memory: async () => memory,
      end: () => end(),
      ask(expression) {
        const name = Buffer.from(/'(.*)'/.exec(expression)![1]!, 'base64').toString();
        last = last.then(async () => {
          names.push(name);
          if (name === 'large') memory += 2 ** 30;
          if (name === 'slow' && drawn.length > 1) await sleep(60);
          else if (NEVER.test(name) || name === 'large') await ended;
          memory += 2 ** 21;
          return name === 'broken' ? null : { width: 1, height: 1 };
        });
        return Promise.race([last, ended]);
      },
    };
  };
  const drawings = createDrawings({ openHiddenPage }, { quick: 50, longest: 500 });
  return { drawn, ask: (name: string) => drawings.try(Buffer.from(name)) };
}

it('draws the quick ones first, in a new page after each that had to be ended, and none twice', async () => {
  const { drawn, ask } = hiddenPages();
  const names = ['a', 'slow', 'b', 'large', 'broken', 'endless', 'c', 'a'];
  const isShown = async () => (await Promise.all(names.map(ask))).map((memory) => memory !== null);
  const expected = [true, true, true, false, false, false, true, true];
  expect(await isShown()).toEqual(expected);
  const pages = drawn.length;
  expect(await isShown()).toEqual(expected);
  expect(drawn.length).toBe(pages);
  expect([drawn[0], drawn.at(-1)]).toEqual([['a', 'slow'], ['endless']]);
});

it('shows none where the browser has no such page, and asks again', async () => {
  const { ask } = hiddenPages({ are: 'missing' });
  expect([await ask('a'), await ask('a')]).toEqual([null, null]);
});
