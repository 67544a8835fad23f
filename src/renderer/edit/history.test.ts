/*
 * Checks that the steps a history hands out rebuild earlier texts. The history returns a change
 * and not a text, so `taken` applies it the way the field does, and the tests compare the result.
 * The last test adds random edits and moves of the visible part, with fixed seeds.
 */
import { expect, it } from 'vitest';
import { randomNumbers } from '../../bigfile/test-support.ts';
import { createHistory, type History } from './history.ts';

/** The text after a step, as the field makes it. */
function taken(text: string, change: ReturnType<History['undo']>): string {
  if (!change) return text;
  const { at, removed, inserted } = change;
  // Without this a wrongly shifted `at` would silently overwrite other characters of the same
  // length.
  expect(text.slice(at, at + inserted.length)).toBe(inserted);
  return text.slice(0, at) + removed + text.slice(at + inserted.length);
}

it('takes typing back in steps, and forth again', () => {
  let time = 0;
  const history = createHistory(() => time);
  history.begin('a');
  for (const text of ['ab', 'abc', 'abc\n', 'abc\nd']) history.record(text);
  time = 5000;
  history.record('abc\n');
  let text = 'abc\n';
  const seen: string[] = [];
  for (const move of ['undo', 'undo', 'undo', 'undo', 'redo', 'redo', 'redo', 'redo'] as const) {
    text = taken(text, history[move]());
    seen.push(text);
  }
  // Three steps: "bc\n" joined into one, "d" apart because a line end closes a step, then its
  // deletion. The fourth undo and redo get null, so the text repeats.
  expect(seen).toEqual(['abc\nd', 'abc\n', 'a', 'a', 'abc\n', 'abc\nd', 'abc\n', 'abc\n']);
});

it('brings back everything that was deleted, though more has come in above', () => {
  const history = createHistory(() => 0);
  history.begin('b\nc');
  history.record('');
  // The deletion at 0 moves to 2, behind the two characters gained.
  history.move('a\n', 0, 2);
  expect(taken('a\n', history.undo())).toBe('a\nb\nc');
});

it('never touches another line, whatever part of the file the field shows', () => {
  for (let seed = 1; seed <= 300; seed++) {
    const next = randomNumbers(seed);
    const history = createHistory(() => next(2) * 2000 * seed);
    /** The whole file as it was after each step, and the part that shows. */
    let file = Array.from({ length: 30 }, (_, line) => `${line}`);
    let [start, end] = [10, 20];
    const shown = () => file.slice(start, end).join('\n');
    const states = [file.join('\n')];
    history.begin(shown());
    for (let turn = 0; turn < 20; turn++) {
      if (next(3) > 0) {
        const line = start + next(end - start);
        file = file.with(line, `${file[line]}${'xy'[next(2)]}`);
        history.record(shown());
        states.push(file.join('\n'));
      } else {
        const from = next(15);
        const to = from + 5 + next(10);
        // Counts the newline that parts these lines from the rest: "10" and "11" make 6. No lines
        // make 0.
        const length = (lines: readonly string[]) => lines.join('\n').length + Number(lines.length > 0);
        const lost = length(file.slice(start, Math.max(start, from)));
        const gained = length(file.slice(from, Math.max(start, from)));
        [start, end] = [from, to];
        history.move(shown(), lost, gained);
      }
    }
    for (let change = history.undo(); change; change = history.undo()) {
      file = [...file.slice(0, start), ...taken(shown(), change).split('\n'), ...file.slice(end)];
      // Membership, not order: joined steps skip states, and a move can drop older steps.
      expect(states).toContain(file.join('\n'));
    }
  }
});
