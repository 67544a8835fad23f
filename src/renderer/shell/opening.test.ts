/*
 * Checks what the window shows, says and asks when files are opened one over another. The page
 * built here puts the replies of `reopen` and `prefetch` into one queue, and a test sends them in
 * the order it wants, calling `settle` in between so that waiting code can go on. An open by path
 * therefore takes two replies, first the answer and then the prefetch, while one that brings its
 * own answer waits only for the second. Results are read from the store's state and from the lists
 * of alerts, questions and closed files.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { IndexedOpen } from '../../bridge/families/files.ts';
import { createLeaving, type LeaveAnswer } from './leaving.ts';
import type { PdfFile, TextFile } from './open-file.ts';
import { type OpeningContext, wireOpening } from './opening.ts';
import { createStateStore, type StateStore } from './state.ts';

/**
 * One request still unanswered: `of` is the path it was made for, and `send` resolves its promise
 * with a value fixed when it was made.
 */
interface Reply {
  readonly of: string;
  send(): void;
}

/** A page whose main process answers only when told to. */
function openingPage(failing: readonly string[] = []) {
  const store = createStateStore();
  const waiting: Reply[] = [];
  const alerts: string[] = [];
  const questions: string[] = [];
  let answer: LeaveAnswer = 'cancel';
  const reply = <T>(of: string, value: T) =>
    new Promise<T>((resolve) => waiting.push({ of, send: () => resolve(value) }));
  // The answer is read when the question comes up, so a test can change it between two opens.
  // Until then each question is answered with cancel.
  const leaving = createLeaving(async (title) => {
    questions.push(title);
    return answer;
  });
  const page: OpeningContext & StateStore = {
    ...store,
    koviReader: {
      // A missing file is an answer with an error in it, not a rejected promise. Otherwise the
      // path serves as the name too, which is why names in `closed` look like paths.
      reopen: (path) =>
        reply(
          path,
          failing.includes(path)
            ? { error: '文件已不在原位置' }
            : ({ channel: 'indexed', kind: 'text', name: path, path } as IndexedOpen),
        ),
      fileShown: async () => {},
      project: { closeFile: async () => true as never },
    },
    dialogs: {
      // An alert leaves the list again when its `outdated` signal aborts, so `alerts` holds what a
      // person would still see, not all that was ever said.
      async showAlert(message, { outdated } = {}) {
        alerts.push(message);
        outdated?.addEventListener('abort', () => alerts.splice(alerts.indexOf(message), 1));
      },
    },
    leaving,
    options: {
      prefetch: (path) => reply(path, undefined),
      resolveOptions: () => ({ opts: {}, preset: 'plain' }),
    },
    positions: { stopTracking() {}, restore: async () => {} },
  };
  const opening = wireOpening(page);
  const closed: string[] = [];
  // The simplest kind of file: it has nothing to fetch, hands back its enter function at once, and
  // notes its name when it is closed.
  opening.add({
    takes: ({ channel }) => channel === 'indexed',
    prepare:
      ({ path, name }) =>
      ({ closed: signal }) =>
        ({ kind: 'text', path, name, closed: signal, close: () => void closed.push(name) }) as TextFile,
  });
  return {
    state: store.state,
    page,
    opening,
    leaving,
    closed,
    waiting,
    alerts,
    questions,
    answerQuestionsWith: (next: LeaveAnswer) => {
      answer = next;
    },
  };
}

/**
 * Promise callbacks that are ready run before the next immediate, so a whole chain of awaits gets
 * as far as it can without another reply.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

/** Every order in which the answers to these opens can arrive, each open having two to wait for. */
function* orders(left: Readonly<Record<string, number>>): Generator<readonly string[]> {
  // Takes each path that still has replies left as the first one, then joins it to every order of
  // the rest. One reply each for a and b gives a, b and b, a; two each for three paths give 6! /
  // (2! · 2! · 2!) = 90 orders.
  const open = Object.keys(left).filter((path) => left[path]! > 0);
  if (open.length === 0) yield [];
  for (const path of open) {
    for (const rest of orders({ ...left, [path]: left[path]! - 1 })) yield [path, ...rest];
  }
}

describe('opening by path', () => {
  // The outer array holds one row for each run, and a row holds the arguments. The first run has
  // no missing file, the second misses both that are overtaken, whose failures must then stay
  // untold.
  it.each([[[]], [['/a.txt', '/b.txt']]])(
    'shows the last choice, whatever order the answers come in (missing: %j)',
    async (missing) => {
      for (const order of orders({ '/a.txt': 2, '/b.txt': 2, '/c.txt': 2 })) {
        const { opening, state, waiting, alerts } = openingPage(missing);
        const results = ['/a.txt', '/b.txt', '/c.txt'].map((path) => opening.openByPath(path));
        await settle();
        for (const path of order) {
          const next = waiting.findIndex(({ of }) => of === path);
          // An open that has failed or been overtaken may never ask for its second reply, so a
          // turn without a waiting request is passed over.
          if (next >= 0) waiting.splice(next, 1)[0]!.send();
          await settle();
        }
        expect(state.file?.path, order.join()).toBe('/c.txt');
        expect((await Promise.all(results)).map((meta) => meta?.path)).toEqual([
          undefined,
          undefined,
          '/c.txt',
        ]);
        expect(alerts).toEqual([]);
      }
    },
  );

  it('goes on with no open once something else was chosen', async () => {
    const { opening, state, waiting } = openingPage();
    const result = opening.openByPath('/a.txt');
    await settle();
    // Closing counts as a later choice: the reply sent after it must neither show the file nor
    // give the caller one.
    opening.close();
    waiting[0]!.send();
    expect(await result).toBeNull();
    expect(state.file).toBeNull();
  });

  it('lets go of what was fetched for a file that something else has overtaken, and of nothing that shows', async () => {
    const { opening, state, closed } = openingPage();
    const given: AbortSignal[] = [];
    let fetched = () => {};
    opening.add({
      takes: ({ channel }) => channel === 'pdf',
      async prepare({ path, name }, signal) {
        given.push(signal);
        // Each call overwrites `fetched`, so calling it later finishes only the second file. The
        // first promise stays pending for good, which is why its result is never awaited.
        await new Promise<void>((resolve) => (fetched = resolve));
        return ({ closed }) => ({ kind: 'pdf', path, name, closed, close() {} }) as PdfFile;
      },
    });
    const open = (name: string) =>
      opening.openAnswer({ channel: 'pdf', kind: 'pdf', name, path: `/${name}`, bytes: 1 });
    const first = open('a.pdf');
    const second = open('b.pdf');
    // Nothing is awaited before this, so both calls must have reached `prepare` already, and the
    // second must have aborted the signal of the first.
    expect(given.map(({ aborted }) => aborted)).toEqual([true, false]);
    fetched();
    await second;
    expect(state.file?.path).toBe('/b.pdf');
    const text = { channel: 'indexed', kind: 'text', name: 'c.txt', path: '/c.txt' } as IndexedOpen;
    await opening.openAnswer(text);
    // The signal for fetching stays unaborted even after the PDF has given way to the text: it
    // tells only of being overtaken before showing. The end of a file that has shown is told by
    // `closed` of its entry.
    expect([given[1]!.aborted, state.file?.path, closed]).toEqual([false, '/c.txt', []]);
    void first;
  });

  it.each(['prepare', 'enter', 'draw'])('tells of a file that fails to %s, and shows none', async (step) => {
    const { opening, page, state, alerts, waiting } = openingPage();
    let left: AbortSignal | undefined;
    const drawn: unknown[] = [];
    vi.stubGlobal('reportError', () => {});
    onTestFinished(() => void vi.unstubAllGlobals());
    const failAt = (name: string) => {
      if (step === name) throw new Error('太深');
    };
    opening.add({
      takes: ({ channel }) => channel === 'pdf',
      async prepare({ path, name }) {
        failAt('prepare');
        return ({ closed }) => {
          left = closed;
          failAt('enter');
          return { kind: 'pdf', path, name, closed, close() {} } as PdfFile;
        };
      },
    });
    // Throws only while there is a file, so the change back to none goes through. The listener
    // after it still hears both changes, which gives the path and then undefined for the draw
    // step.
    page.onChange(['file'], () => state.file && failAt('draw'));
    page.onChange(['file'], () => void drawn.push(state.file?.path));
    const answer = { channel: 'pdf', kind: 'pdf', name: 'a.pdf', path: '/a.pdf', bytes: 1 } as const;
    const opened = opening.open(async () => answer);
    await settle();
    waiting.pop()!.send();
    expect(await opened).toBeNull();
    expect(state.file).toBeNull();
    // When `prepare` fails, the enter function is never reached and no signal was handed out. In
    // the two later steps the file already holds one, which has to be aborted.
    expect(left?.aborted).toBe(step === 'prepare' ? undefined : true);
    expect(drawn).toEqual(step === 'draw' ? ['/a.pdf', undefined] : []);
    expect(alerts).toEqual([`无法打开《a.pdf》：${step === 'prepare' ? '太深' : '显示它时出了错'}`]);
  });

  it('says that opening takes its time, until the last choice is there', async () => {
    const { opening, state, waiting } = openingPage();
    const first = opening.openByPath('/a.txt');
    await settle();
    const second = opening.openByPath('/b.txt');
    // The name comes up only after a while, so it is polled for instead of being read at once.
    await expect.poll(() => state.awaited).toBe('b.txt');
    waiting.shift()!.send();
    await first;
    expect(state.awaited).toBe('b.txt');
    // The overtaken open has left no request behind, so the two replies still needed are both for
    // b: its answer and its prefetch.
    for (let n = 0; n < 2; n++) {
      waiting.shift()!.send();
      await settle();
    }
    await second;
    expect(state.awaited).toBeNull();
  });

  it('tells of a file that is gone', async () => {
    const { opening, waiting, alerts } = openingPage(['/gone.txt']);
    const gone = opening.openByPath('/gone.txt');
    await settle();
    waiting.pop()!.send();
    expect(await gone).toBeNull();
    expect(alerts).toEqual(['无法打开这个文件：文件已不在原位置']);
  });

  it('tells only of the last choice, and goes on with the file that shows when that one fails', async () => {
    const { opening, state, waiting, alerts } = openingPage(['/gone.txt']);
    let turnsOutDamaged = () => {};
    opening.add({
      takes: ({ channel }) => channel === 'pdf',
      // Keeps the rejection in hand, so the file can turn out damaged after the next choice has
      // been made.
      prepare: () => new Promise((_, fail) => (turnsOutDamaged = () => fail(new Error('文件已损坏')))),
    });
    const answerNext = async () => {
      await settle();
      waiting.shift()!.send();
      await settle();
    };
    const shown = opening.openByPath('/shown.txt');
    await answerNext();
    await answerNext();
    await shown;
    const pdf = { channel: 'pdf', kind: 'pdf', name: 'a.pdf', path: '/a.pdf', bytes: 1 } as const;
    const clicked = opening.open(async () => pdf);
    await answerNext();
    const gone = opening.openByPath('/gone.txt');
    turnsOutDamaged();
    expect([await clicked, alerts]).toEqual([null, []]);
    await answerNext();
    expect([await gone, alerts]).toEqual([null, ['无法打开这个文件：文件已不在原位置']]);
    // The main process has taken the damaged one for the window's.
    expect(waiting.map(({ of }) => of)).toEqual(['/shown.txt']);
    // A new choice takes the last alert away before any reply has come, while the file on the
    // screen stays.
    void opening.openByPath('/next.txt');
    await settle();
    expect([state.file?.path, alerts]).toEqual(['/shown.txt', []]);
  });

  it('asks before it drops unsaved work, also where it reads the same file again', async () => {
    const { opening, leaving, state, waiting, questions, answerQuestionsWith } = openingPage();
    const open = async (path: string) => {
      const result = opening.openByPath(path);
      // Four rounds are more than an open needs; `pop` takes the newest request, and a round with
      // none waiting does nothing.
      for (let n = 0; n < 4; n++) {
        await settle();
        waiting.pop()?.send();
      }
      return (await result)?.path ?? null;
    };
    expect(await open('/a.txt')).toBe('/a.txt');
    let edits = ['3 处表格编辑未保存'];
    // `reasons` reads the variable anew each time, so discarding empties it for later opens.
    // Saving reports failure, so the answer to save must leave the old file in place just as
    // cancel does.
    leaving.guard({
      reasons: () => edits,
      save: async () => false,
      discard: () => {
        edits = [];
      },
    });
    expect([await open('/b.txt'), await open('/a.txt')]).toEqual([null, null]);
    answerQuestionsWith('save');
    expect(await open('/b.txt')).toBeNull();
    expect(state.file?.path).toBe('/a.txt');
    answerQuestionsWith('discard');
    expect(await open('/b.txt')).toBe('/b.txt');
    // Four opens met unsaved edits: two were cancelled, one failed to save and one discarded. The
    // fifth finds none left and asks nothing.
    expect(questions).toEqual(Array(4).fill('切换文件：有未保存的更改'));
    expect(await open('/a.txt')).toBe('/a.txt');
    expect(questions).toHaveLength(4);
  });

  it.each([
    [true, []],
    [false, ['切换文件：有未保存的更改']],
  ])('drops nothing that was changed while a file was on its way: %s', async (givesWay, asked) => {
    const { opening, page, leaving, state, waiting, questions } = openingPage();
    const edits: string[] = [];
    leaving.guard({ reasons: () => edits, save: async () => false, discard() {} });
    const arrive = async (opened: Promise<unknown>) => {
      for (let n = 0; n < 4; n++) {
        await settle();
        waiting.pop()?.send();
      }
      return opened;
    };
    await arrive(opening.openByPath('/a.txt'));
    const opened = opening.open(() => page.koviReader.reopen('/b.txt'), { givesWay });
    // The edit comes after the open has begun but before its first reply, so a check made only at
    // the start would miss it. An open that gives way then yields without a question; the other
    // asks and is cancelled.
    edits.push('1 处表格编辑未保存');
    expect(await arrive(opened)).toBeNull();
    expect([state.file?.path, questions]).toEqual(['/a.txt', asked]);
  });

  it('tells that a chosen file is awaited until it is there or has failed, and nothing of what gives way', async () => {
    const { opening, page, waiting } = openingPage();
    const arrive = async (opened: Promise<unknown>) => {
      // Read before any reply is sent, so the pair tells whether the open was awaited on its way
      // and whether it still is at its end.
      const before = opening.isAwaited;
      for (let n = 0; n < 4; n++) {
        await settle();
        waiting.pop()?.send();
      }
      await opened;
      return [before, opening.isAwaited];
    };
    const open = (path: string, givesWay = false) =>
      opening.open(() => page.koviReader.reopen(path), { givesWay });
    expect(await arrive(open('/a.txt'))).toEqual([true, false]);
    expect(await arrive(opening.open(async () => ({ error: '' })))).toEqual([true, false]);
    expect(await arrive(open('/a.txt', true))).toEqual([false, false]);
  });

  it('ends the old file before the new one enters, and keeps what lies over it only for a refresh', async () => {
    const { opening, page, state, closed, waiting } = openingPage();
    const open = async (path: string) => {
      const opened = opening.openByPath(path);
      for (let n = 0; n < 4; n++) {
        await settle();
        waiting.pop()?.send();
      }
      return (await opened)!;
    };
    const first = await open('/a.txt');
    let overIsOpen = true;
    page.change({ over: { title: '', keys: [], close: () => void (overIsOpen = false) } });
    const again = await open('/a.txt');
    // Reading the same path again closes the first object once and gives a new one with a live
    // signal, while what lies over it stays open. Going to another path ends both.
    expect([first.closed.aborted, again.closed.aborted, closed, overIsOpen]).toEqual([
      true,
      false,
      ['/a.txt'],
      true,
    ]);
    await open('/b.txt');
    expect([again.closed.aborted, overIsOpen, state.over]).toEqual([true, false, null]);
  });
});
