/**
 * Random steps of two windows and another program on one file. After each the disk holds what the plain model says, or the
 * application has refused and kept the work.
 */

import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { ANCHOR_DENSITY } from '../../src/core/text/large-file-limits.ts';
import { SharedFile } from './shared-file.ts';
import { TableWindow, TextWindow, type WalkingWindow } from './window.ts';

export type FileKind = 'text' | 'table';

export interface Walk {
  readonly kind: FileKind;
  /** Of a large file the application looks only at parts, to know whether it is still the same. */
  readonly isLarge?: boolean;
  readonly folder: string;
  readonly pages: readonly [Page, Page];
  readonly steps: number;
  /** The same one leads through the same steps. */
  readonly seed: number;
}

const LONG_LINES = 1500;

/** Each has a length of its own. */
const longRows = (name: string) => [
  'id,name,place',
  ...Array.from({ length: LONG_LINES }, (_, n) => `${n},${name}${n % 7},`.padEnd(250 + ((n * 7) % 101), 'x')),
];

/** Equal and empty lines among the others, and many at the end, behind which a change far above them looks like growth. */
const rowsOf = (name: string) => [
  'id,name,place',
  ...Array.from({ length: 30 }, (_, n) => [',,', `${n},${name}${n % 7},x${n}`, `7,${name},x`][n % 3]!),
  ...Array<string>(1500).fill(',,'),
];

/** Numbers between 0 and 1. */
export function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * So many lines before one of which the application keeps the place, a line goes as far behind it. These are fewer than lie between two
 * parts by which a large file is known.
 */
const MOVED_BY = 10;

type Step = readonly [name: string, take: () => unknown];

export async function walk({ kind, isLarge = false, folder, pages, steps, seed }: Walk): Promise<void> {
  const random = randomFrom(seed);
  const name = `${seed}${isLarge ? ' large' : ''}.${kind === 'table' ? 'csv' : 'txt'}`;
  const newRows = isLarge ? longRows : rowsOf;
  const file = new SharedFile(path.join(folder, name), newRows('a'));
  const broken = path.join(folder, 'broken.pdf');
  writeFileSync(broken, '%PDF-1.4');
  const other = path.join(folder, 'other.txt');
  writeFileSync(other, 'another file\n');
  const Window = kind === 'table' ? TableWindow : TextWindow;
  const windows = [new Window(pages[0], file), new Window(pages[1], file)] as const;
  for (const window of windows) await window.open();

  const choose = stepsOf({ file, newRows, windows, broken, other, random });
  const taken: string[] = [];
  for (let n = 0; n < steps; n++) {
    const [name, take] = choose();
    taken.push(name);
    try {
      await take();
      file.check();
      for (const window of windows) await window.check();
    } catch (error) {
      const last = taken.slice(-25).join(', ');
      throw new Error(`Seed ${seed}, step ${n}: ${(error as Error).message}\nAfter: ${last}`, {
        cause: error,
      });
    }
  }
  for (const window of windows) await window.giveUp();
}

/** Answers what chooses the next step: mostly one of a window. */
function stepsOf({
  file,
  newRows,
  windows,
  broken,
  other,
  random,
}: {
  readonly file: SharedFile;
  readonly newRows: (name: string) => readonly string[];
  readonly windows: readonly [WalkingWindow, WalkingWindow];
  readonly broken: string;
  readonly other: string;
  readonly random: () => number;
}): () => Step {
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
  let tokens = 0;
  const token = () => `${pick(['t', '中文', '雪'])}${++tokens}`;
  /** As long as some of the equal lines together. */
  const line = () => `9,${++tokens},`.padEnd(11, 'z');
  const place = () => Math.floor(random() * 30) + 1;
  const givesUp = () => random() < 0.5;

  const ofProgram = (): readonly Step[] => [
    ['appends', () => file.append([line()])],
    ['inserts', () => file.insert(place(), line())],
    ['replaces', () => file.replace(place(), line())],
    ['rotates', () => file.rotate(newRows(`${++tokens}`))],
    ['touches', () => file.touch()],
    ['writes the same again', () => file.writeAgain()],
  ];

  const ofAll = (): readonly Step[] => [
    [
      'save at once',
      () => Promise.all(windows.map((window) => window.save({ isAlone: false, givesUp: givesUp() }))),
    ],
    [
      'save while the file grows',
      async () => {
        const saves = windows.map((window) => window.save({ isAlone: false, givesUp: givesUp() }));
        for (let left = 3 * random(); left > 0; left--) {
          await pause(30 * random());
          file.append([line()]);
        }
        await Promise.all(saves);
        // What came right behind a save is only told: the window asks whether to read it.
        file.isRead = false;
      },
    ],
    [
      'save into another file of the same bytes',
      async () => {
        for (const window of windows) {
          await window.change({ place: random(), token: token() });
          file.replaceByTheSame();
          await window.save({ isAlone: true, givesUp: givesUp() });
        }
      },
    ],
    [
      'save what stood below the new end',
      async () => {
        const [reader, writer] = windows;
        await reader.giveUp();
        await writer.change({ place: 0.9, token: token() });
        file.cut(1 + Math.floor(3 * random()));
        await reader.refresh();
        await writer.save({ isAlone: true, givesUp: true });
        file.rotate(newRows(`${++tokens}`));
      },
    ],
    [
      'come back to lines that have moved under the old time',
      async () => {
        for (const window of windows) await window.giveUp();
        file.touch(1e9);
        for (const window of windows) {
          await window.refresh();
          await window.openAnother(other);
        }
        const anchor = ANCHOR_DENSITY * Math.ceil((random() * file.lineCount) / ANCHOR_DENSITY);
        const from = Math.max(1, Math.min(anchor, file.lineCount) - MOVED_BY);
        file.move(from, Math.min(from + 2 * MOVED_BY, file.lineCount - 1));
        if (random() < 0.5) file.append([line()]);
        for (const window of windows) await window.open();
      },
    ],
  ];

  const ofWindow = (window: WalkingWindow): readonly Step[] => [
    ['types', () => window.change({ place: random(), token: token() })],
    ['types', () => window.change({ place: random(), token: token() })],
    ['saves', () => window.save({ isAlone: true, givesUp: givesUp() })],
    ['saves', () => window.save({ isAlone: true, givesUp: givesUp() })],
    ['reacts otherwise', () => window.react(pick(['auto', 'prompt']))],
    ...(window.hasWork ? withWork(window) : withoutWork(window)),
    ...(window instanceof TableWindow ? ofTable(window) : ofText(window as TextWindow)),
  ];
  const withWork = (window: WalkingWindow): readonly Step[] => [
    ['gives up', () => window.giveUp()],
    ['saves to leave', () => window.save({ isAlone: true, givesUp: givesUp(), leaves: true })],
  ];
  const withoutWork = (window: WalkingWindow): readonly Step[] => [
    ['refreshes', () => window.refresh()],
    ['reads otherwise', () => window.readOtherwise()],
    ['fails to open another file', () => window.openBroken(broken)],
  ];
  const ofTable = (window: TableWindow): readonly Step[] => [
    ['sorts', () => window.sort()],
    ['filters', () => window.filter(random())],
    ['hesitates', () => window.hasWork && window.hesitate()],
    ['takes back', () => window.hasWork && window.takeBack()],
  ];
  const ofText = (window: TextWindow): readonly Step[] => [
    ['filters', () => window.filter(pick(['1', '', 'a']))],
    ['adds a line', () => window.change({ place: random(), token: `${token()}\n` })],
    ['takes a line out', () => window.change({ place: random(), token: '' })],
  ];

  const actors = [
    ...windows.flatMap((window, at) =>
      Array<readonly [string, () => readonly Step[]]>(4).fill([['one', 'two'][at]!, () => ofWindow(window)]),
    ),
    ['both', ofAll],
    ['another program', ofProgram],
  ] as const;
  return () => {
    const [who, steps] = pick(actors);
    const [name, take] = pick(steps());
    return [`${who} ${name}`, take];
  };
}
