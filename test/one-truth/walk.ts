/**
 * Random steps of two windows and another program on one file. After each the disk holds what the plain model says, or the
 * application has refused and kept the work.
 */

import path from 'node:path';
import type { Page } from 'playwright-core';
import { SharedFile } from './shared-file.ts';
import { TableWindow, TextWindow, type WalkingWindow } from './window.ts';

export type FileKind = 'text' | 'table';

export interface Walk {
  readonly kind: FileKind;
  readonly folder: string;
  readonly pages: readonly [Page, Page];
  readonly steps: number;
  /** The same one leads through the same steps. */
  readonly seed: number;
}

/** Many equal lines at the end, behind which a change far above them looks like growth. */
const rowsOf = (name: string) => [
  'id,name,place',
  ...Array.from({ length: 30 }, (_, n) => `${n},${name}${n % 7},x${n}`),
  ...Array<string>(1500).fill(',,'),
];

/** Numbers between 0 and 1. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

type Step = readonly [name: string, take: () => unknown];

export async function walk({ kind, folder, pages, steps, seed }: Walk): Promise<void> {
  const random = randomFrom(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
  const file = new SharedFile(path.join(folder, `${seed}.${kind === 'table' ? 'csv' : 'txt'}`), rowsOf('a'));
  const Window = kind === 'table' ? TableWindow : TextWindow;
  const [one, two] = [new Window(pages[0], file), new Window(pages[1], file)];
  const windows: readonly WalkingWindow[] = [one, two];
  for (const window of windows) await window.open();

  let tokens = 0;
  const token = () => `${pick(['t', '中文', '雪'])}${++tokens}`;
  /** As long as some of the equal lines together. */
  const line = () => `9,${++tokens},`.padEnd(11, 'z');
  const place = () => Math.floor(random() * 30) + 1;

  const program: readonly Step[] = [
    ['appends', () => file.append([line()])],
    ['inserts', () => file.insert(place(), line())],
    ['replaces', () => file.replace(place(), line())],
    ['rotates', () => file.rotate(rowsOf(`${++tokens}`))],
  ];
  const ofWindow = (window: WalkingWindow): readonly Step[] => [
    ['types', () => window.change({ place: random(), token: token() })],
    ['types', () => window.change({ place: random(), token: token() })],
    ['saves', () => window.save({ isAlone: true, givesUp: random() < 0.5 })],
    ['saves', () => window.save({ isAlone: true, givesUp: random() < 0.5 })],
    ...(window.hasWork
      ? ([['gives up', () => window.giveUp()]] as const)
      : ([
          ['refreshes', () => window.refresh()],
          ['reads otherwise', () => window.readOtherwise()],
        ] as const)),
    ...(window instanceof TableWindow
      ? ([
          ['sorts', () => window.sort()],
          ['hesitates', () => window.hasWork && window.hesitate()],
        ] as const)
      : []),
    ...(window instanceof TextWindow
      ? ([
          ['filters', () => window.filter(pick(['1', '', 'a']))],
          ['adds a line', () => window.change({ place: random(), token: `${token()}\n` })],
        ] as const)
      : []),
  ];

  const together: readonly Step[] = [
    [
      'save',
      () => Promise.all(windows.map((window) => window.save({ isAlone: false, givesUp: random() < 0.5 }))),
    ],
  ];
  const actors: readonly (readonly [who: string, actions: () => readonly Step[]])[] = [
    ...Array<[string, () => readonly Step[]]>(4).fill(['one', () => ofWindow(one)]),
    ...Array<[string, () => readonly Step[]]>(4).fill(['two', () => ofWindow(two)]),
    ['both', () => together],
    ['another program', () => program],
  ];

  const taken: string[] = [];
  for (let n = 0; n < steps; n++) {
    const [who, actions] = pick(actors);
    const [name, take] = pick(actions());
    taken.push(`${who} ${name}`);
    try {
      await take();
      file.check();
      for (const each of windows) await each.check();
    } catch (error) {
      const last = taken.slice(-25).join(', ');
      throw new Error(`Seed ${seed}, step ${n}: ${(error as Error).message}\nAfter: ${last}`, {
        cause: error,
      });
    }
  }
  for (const window of windows) await window.giveUp();
}
