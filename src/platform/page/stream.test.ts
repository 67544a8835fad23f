import { describe, expect, it } from 'vitest';
import type { Session } from '../browser/connection.ts';
import { createPageStream } from './stream.ts';

describe('the stream to a page', () => {
  it('says when the page is behind, until it has caught up or is gone', async () => {
    const answers: (() => void)[] = [];
    const call = () => new Promise<void>((resolve) => answers.push(resolve));
    const stream = createPageStream({ call } as unknown as Session, 1);
    const message = (length: number) =>
      ({ is: 'push', channel: 'prefs:changed', payload: 'x'.repeat(length) }) as const;
    expect(stream.send(message(100_000))).toBeUndefined();

    let caughtUp = false;
    const backlog = stream.send(message(3_000_000))!.then(() => {
      caughtUp = true;
    });
    for (let taken = 0; taken < 30; taken++) {
      await new Promise(setImmediate);
      answers.shift()!();
    }
    expect(caughtUp).toBe(false);
    while (!caughtUp) {
      answers.shift()!();
      await new Promise(setImmediate);
    }
    expect(answers.length).toBeGreaterThan(0);

    const last = stream.send(message(3_000_000));
    stream.end();
    await Promise.all([backlog, last]);
  });
});
