/*
 * Checks editing a table in place, from the single cell up to whole histories of edits. The first
 * tests cut lines into raw pieces and write or refuse a value in one of them; the later ones drive
 * `createEdits` through apply, undo, redo, save and outdate. What they compare is mostly
 * `pending`, the full text of each unsaved line by row, so a lost quote shows as well as a wrong
 * value.
 */
import { expect, it } from 'vitest';
import { editableCells, pieceOf, refusalOf, splitPieces, splitRow } from './cells.ts';
import { createEdits, type EditStep, UNDO_LIMIT } from './edits.ts';

it.each(['a,"b, c",d', '"12"" rack",,x', 'open,"quote, here', 'ab"c,d"e,f', ''])(
  'cuts %s into pieces that are the line again',
  (line) => {
    // Pieces keep their quotes, while `splitRow` reads the value. Each piece read alone must give
    // the cell it gives within the line.
    const pieces = splitPieces(line, ',');
    expect(pieces.join(',')).toBe(line);
    expect(pieces.map((piece) => splitRow(piece, ',')[0])).toEqual(splitRow(line, ','));
  },
);

// Quotes stay where the old piece had them, unless the new value is empty, and are added where the
// value needs them. A quote within a value is left bare only if the old bare piece had one too.
it.each([
  ['c', 'b', 'c'],
  ['c', '"b"', '"c"'],
  ['', '"b"', ''],
  ['Smith, Ann', '"Smith, John"', '"Smith, Ann"'],
  ['12" rack', 'b', '"12"" rack"'],
  ['a\rc', '"a\rb"', '"a\rc"'],
  ['6" rack', '5" rack', '6" rack'],
  ['"6"', '5" rack', '"""6"""'],
])('writes %s in place of %s as %s', (value, old, piece) => {
  // `refusalIn` is declared further down, which works because the tests run after the module has
  // loaded.
  expect([pieceOf(value, old, ','), refusalIn(old, 0, value)]).toEqual([piece, null]);
});

const refusalIn = (line: string, col: number, value: string, isQuotedLine = false) =>
  refusalOf(value, editableCells(line, ',', isQuotedLine)[col]!);

// A return is refused in "x", which had none, though the table above accepts one in a quoted cell
// that already held one. The last line opens a quote that it doesn't close, so its cell goes on
// below.
it.each<[string, number, string, RegExp]>([
  ['x', 0, 'a,b', /分隔符「,」/],
  ['"x"', 0, 'a\rb', /换行/],
  ['a\rb', 0, 'a\r', /换行/],
  ['1,"first line of a remark', 1, 'a', /闭合/],
])('refuses what would break other cells or lines: %s', (line, col, value, reason) => {
  expect(refusalIn(line, col, value)).toMatch(reason);
});

// Such a line carries on a cell from the line above, so one quote more or less would shift where
// the quoted text ends.
it('writes and removes no quote in a line that begins within quotes', () => {
  expect(refusalIn('call him, urgent', 1, 'later', true)).toBeNull();
  expect(refusalIn('call him, urgent', 1, '5" later', true)).toMatch(/接着上面的引号/);
  expect(refusalIn('the ""old"" one, urgent', 0, 'later', true)).toMatch(/接着上面的引号/);
});

/**
 * One name is quoted and one is bare, so that the tests see whether each keeps its form.
 */
const FILE = ['id,name', '1,"a"', '2,b'];
const textOf = (row: number) => FILE[row]!;
/**
 * A step is a list: it may change several cells, and is undone as one.
 */
const change = (row: number, col: number, before: string, after: string): EditStep => [
  { row, col, before, after },
];

it('keeps every change until it is saved, undone or made good', () => {
  const edits = createEdits(',');
  edits.apply(change(1, 1, 'a', 'x'), textOf);
  edits.apply(change(1, 0, '1', '9'), textOf);
  edits.apply(change(2, 1, 'b', 'c'), textOf);
  expect([...edits.pending]).toEqual([
    [1, '9,"x"'],
    [2, '2,c'],
  ]);
  // Back at the value in the file, row 2 is no longer pending. The two dirty cells left are both
  // in row 1.
  edits.apply(change(2, 1, 'c', 'b'), textOf);
  expect([edits.dirtyCount, edits.pending.get(2)]).toEqual([2, undefined]);
  edits.undo();
  expect(edits.pending.get(2)).toBe('2,c');
  expect(edits.redo()).toEqual(change(2, 1, 'c', 'b'));
  expect(edits.redo()).toBe(null);

  // These steps fill the whole history and push the earlier ones out. Undoing them all ends at
  // their first `before`, which is 0 and not the 2 of the file.
  for (let n = 0; n < UNDO_LIMIT; n++) edits.apply(change(2, 0, String(n), String(n + 1)), textOf);
  while (edits.undo());
  // What can't be undone any more is still there.
  expect([...edits.pending]).toEqual([
    [1, '9,"x"'],
    [2, '0,b'],
  ]);
});

// Rows 1 and 2 part ways here: row 1 is unsaved when the lines are outdated and keeps its steps,
// row 2 is saved by then and loses them.
it('forgets what is no longer unsaved when the lines may say something else', () => {
  const edits = createEdits(',');
  edits.apply(change(1, 1, 'a', 'old'), textOf);
  edits.undo();
  edits.outdate();
  expect(edits.redo()).toBeNull();
  const both = [...change(1, 0, '1', '8'), ...change(2, 0, '2', '9')];
  edits.apply(both, textOf);
  edits.saved(new Map(edits.pending));
  edits.apply(change(1, 1, 'a', 'x'), textOf);
  const sent = new Map(edits.pending);
  edits.outdate();
  // Row 2 is read anew, so the edit lands on the 5 that stands there now.
  edits.apply(change(2, 1, 'theirs', 'mine'), () => '5,theirs');
  expect([...edits.pending]).toEqual([
    [1, '8,"x"'],
    [2, '5,mine'],
  ]);
  // The step that changed both rows is undone for row 1 alone: its part in row 2 is forgotten.
  while (edits.undo());
  expect([...edits.pending]).toEqual([[1, '1,"a"']]);
  while (edits.redo());
  edits.undo();
  edits.outdate();
  // The save also names row 2, whose edit was undone before the lines were outdated. That must not
  // make it pending again.
  edits.saved(new Map([...sent, [2, '5,mine']]));
  expect(edits.pending.size).toBe(0);
});

it('keeps each step of the lines that others have not changed', () => {
  const edits = createEdits(',');
  for (const row of [1, 2, 3]) edits.apply(change(row, 1, 'a', 'x'), () => '1,a');
  edits.saved(new Map(edits.pending));
  // The end isn't included: the step in row 2 goes, the one in row 3 stays.
  edits.outdate(2, 3);
  expect([edits.undo(), edits.undo(), edits.undo()]).toEqual([
    change(3, 1, 'a', 'x'),
    change(1, 1, 'a', 'x'),
    null,
  ]);
  expect(edits.isOutdated).toBe(false);
  // Undoing after the save made row 3 unsaved again, so this time the range meets a pending line.
  edits.outdate(3, 4);
  expect(edits.isOutdated).toBe(true);
});

it('brings a cell back as it stood in the file, also after the save that took it away', () => {
  const edits = createEdits(',');
  // Emptying the cell drops its quotes, and a bare return would break the line. Undo therefore has
  // to bring back the old piece itself, not write the value anew.
  const step = change(0, 0, 'a\rb', '');
  edits.apply(step, () => '"a\rb","c"');
  edits.saved(new Map(edits.pending));
  edits.apply(change(0, 1, 'c', 'd'), () => '');
  edits.undo();
  edits.undo();
  expect([...edits.pending]).toEqual([[0, '"a\rb","c"']]);
});

it('keeps what was changed while a save ran, and can undo across it', () => {
  const edits = createEdits(',');
  edits.apply(change(1, 1, 'a', 'x'), textOf);
  // A copy, as `pending` goes on changing while the save runs.
  const sent = new Map(edits.pending);
  edits.apply(change(1, 0, '1', '9'), textOf);
  edits.saved(sent);
  expect([...edits.pending]).toEqual([[1, '9,"x"']]);
  // The line is now what was sent, so nothing is pending. The next undo goes behind the save and
  // makes the line unsaved again.
  edits.undo();
  expect(edits.pending.size).toBe(0);
  edits.undo();
  expect([...edits.pending]).toEqual([[1, '1,"a"']]);
});

it('gives back the very bytes once all is undone and saved, whatever was done before', () => {
  // Five cells in each line, with quotes that writing the values afresh would not reproduce, such
  // as "x"y or the lone one at the end.
  const file = ['1,"a","",,"x"y', '"","b, c",5" rack,"",""', ' 2 ,"say ""no""", "z",,"'];
  const values = ['', 'a', 'b, c', '5" rack', 'x', '"'];
  // As random as needed, and the same in each run.
  let seed = 1;
  const upTo = (count: number) => {
    // The product stays below 2^53, so the remainder is exact and the same on each machine.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % count;
  };
  for (let run = 0; run < 300; run++) {
    const edits = createEdits(',');
    const onDisk = [...file];
    const save = () => {
      const sent = new Map(edits.pending);
      for (const [row, text] of sent) onDisk[row] = text;
      edits.saved(sent);
    };
    // `before` has to be what the cell reads at this moment, pending or on disk.
    const shown = (row: number) => splitRow(edits.pending.get(row) ?? onDisk[row]!, ',');
    for (let step = 0; step < 12; step++) {
      const [row, col] = [upTo(3), upTo(5)];
      const [before, after] = [shown(row)[col]!, values[upTo(values.length)]!];
      // Half of the steps are edits: 3, 4 and 5 of the six.
      const todo = upTo(6);
      if (todo === 0) save();
      else if (todo === 1) edits.undo();
      else if (todo === 2) edits.redo();
      else edits.apply(change(row, col, before, after), (row) => onDisk[row]!);
    }
    // Twelve steps have to fit within `UNDO_LIMIT`, or the undoing would stop short of the file.
    while (edits.undo());
    save();
    // The seed runs on from one run to the next, so a failing run can only be repeated together
    // with those before it.
    expect(onDisk, `run ${run}`).toEqual(file);
  }
});
