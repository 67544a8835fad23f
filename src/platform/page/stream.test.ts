/*
 * Plays the page's part by hand: the session's call returns a promise that stays open until the
 * test resolves it. The resolvers gather in answers, oldest first, and the loops alternate one
 * answer with a setImmediate, in which the stream's promise chain runs and sends the next piece.
 * Without answers a stream stops at eight open calls, so the tests can look at it halfway.
 */
import { describe, expect, it } from 'vitest';
import type { Session } from '../browser/connection.ts';
import { SlicedText } from '../sliced-text.ts';
import { createPageStream } from './stream.ts';

describe('the stream to a page', () => {
  it('says when the page is behind, until it has caught up or is gone', async () => {
    const answers: (() => void)[] = [];
    const call = () => new Promise<void>((resolve) => answers.push(resolve));
    const stream = createPageStream({ call } as unknown as Session, 1);
    const message = (length: number) =>
      ({ is: 'push', channel: 'prefs:changed', payload: 'x'.repeat(length) }) as const;
    // Less than 1024 * 1024 units stand in the queue, so there is nothing to wait for.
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
    // Caught up means at most 1,048,576 units left, not an empty queue: of 3,100,000 sent, some
    // 2,050,000 have gone and calls are still open.
    expect(answers.length).toBeGreaterThan(0);

    const last = stream.send(message(3_000_000));
    // The end must resolve the second promise, since its queue will never drain; otherwise the
    // next line would hang.
    stream.end();
    await Promise.all([backlog, last]);
  });

  it('makes the slices of a long text one by one, as the page takes them', async () => {
    let made = 0;
    function* slices() {
      // Counts a slice only when the one after it is asked for.
      for (; made < 50; made++) yield `${made};`.repeat(20_000);
    }
    const taken: string[] = [];
    const answers: (() => void)[] = [];
    const call = (_: string, { expression }: { expression: string }) => {
      const piece = /board\(1,(.*)\)$/.exec(expression)?.[1];
      if (piece) taken.push(JSON.parse(piece));
      return new Promise<void>((resolve) => answers.push(resolve));
    };
    const stream = createPageStream({ call } as unknown as Session, 1);
    stream.send({ is: 'reply', id: 1, value: { text: new SlicedText(slices()) } });
    // Eight calls are open and each slice fills at least one, so at most seven slices are done
    // with.
    expect(made).toBeLessThan(10);
    while (answers.length > 0) {
      answers.shift()!();
      await new Promise(setImmediate);
    }
    expect(taken.join('')).toBe(Array.from({ length: 50 }, (_, n) => `${n};`.repeat(20_000)).join(''));
  });

  it('lets a long text that can wait be overtaken, and brings it whole', async () => {
    const sent: string[] = [];
    const answers: (() => void)[] = [];
    const call = (_: string, { expression }: { expression: string }) => {
      sent.push(expression);
      return new Promise<void>((resolve) => answers.push(resolve));
    };
    const stream = createPageStream({ call } as unknown as Session, 1);
    const slices = Array.from({ length: 3 }, (_, n) => `${n};`.repeat(500_000));
    const text = new SlicedText(slices, { canWait: true });
    // The message itself has several pieces, too.
    stream.send({ is: 'reply', id: 1, value: { text, lines: Array(100_000).fill('line') } });
    let taken = 0;
    while (answers.length > 0) {
      // In the midst of a slice, and now and then later on.
      if (taken++ % 11 === 0) stream.send({ is: 'reply', id: 2, value: 'short' });
      answers.shift()!();
      await new Promise(setImmediate);
    }
    const received = sent.filter((each) => each.includes('.receive('));
    const isShort = received.map((each) => each.includes('short'));
    // At least three short replies came before the long message's first piece.
    expect(isShort.indexOf(false)).toBeGreaterThan(2);
    // No short reply stands between the message's pieces: with pieces at 3 to 6, 6 - 3 equals 4 -
    // 1.
    expect(isShort.lastIndexOf(false) - isShort.indexOf(false)).toBe(
      isShort.filter((short) => !short).length - 1,
    );
    expect(sent.findIndex((each) => each.includes('short'))).toBeLessThan(20);
    const boarded = sent.flatMap((each) => /board\(1,(.*)\)$/.exec(each)?.[1] ?? []);
    expect(boarded.map((piece) => JSON.parse(piece)).join('')).toBe(slices.join(''));
  });
});
