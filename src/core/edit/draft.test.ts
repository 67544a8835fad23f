/*
 * Drives a draft through typing, moving, growing and saving, and holds it against a plain array
 * that gets the same edits. Each step turns the field's text into a plan first, since moving and
 * saving both take the edits from that plan. Fixed cases follow for empty fields, a final line
 * break and lone carriage returns.
 */
import { describe, expect, it } from 'vitest';
import { randomNumbers } from '../../bigfile/test-support.ts';
import {
  type Draft,
  draftOf,
  editsOf,
  grownTo,
  hasEdits,
  movedTo,
  returnsIn,
  savedAs,
  textOf,
} from './draft.ts';
import type { EditPlan } from './operations.ts';

function planOf(draft: Draft, text = textOf(draft)): EditPlan {
  const edits = editsOf(draft, text);
  if (!edits.ok) throw new Error(edits.error);
  return edits.plan;
}

/** The whole file with all edits, the plain way. */
function saved(file: readonly string[], plan: EditPlan): string[] {
  // Insertions at a line come before it and are kept even where that line is deleted; those at the
  // file's length follow the last line.
  return file
    .flatMap((line, at) => [
      ...plan.insertTextsAt(at),
      ...(plan.isDeleted(at) ? [] : [plan.replacedTextOf(at) ?? line]),
    ])
    .concat(plan.insertTextsAt(file.length));
}

describe('a part of a file that is edited while it moves', () => {
  it('writes each edit once, wherever it has been', () => {
    for (let seed = 1; seed <= 150; seed++) {
      const next = randomNumbers(seed);
      let file = Array.from({ length: next(40) }, () => `${next(6)}`);
      const part = () => {
        // The start may equal the file's length, which gives a part without lines.
        const start = next(file.length + 1);
        return [start, file.slice(start, start + next(file.length - start + 1))] as const;
      };
      let draft = draftOf(file.length, ...part());
      /** What a person expects to find in the file. */
      const expected = [...file];
      for (let turn = 0; turn < 12; turn++) {
        if (next(4) === 0) {
          file = [...file, `appended ${turn}`];
          expected.push(`appended ${turn}`);
          draft = grownTo(draft, file.length);
        }
        const lines = [...draft.shown];
        // A field can't tell an empty line from none: there, nothing is changed.
        if (lines.length > 0) {
          const at = next(lines.length);
          const removed = Math.min(next(3), lines.length - 1);
          lines.splice(at, removed, ...Array.from({ length: 1 + next(2) }, () => `new ${next(9)}`));
        }
        // `newStart` already counts the edits before the part, so it is an index into the edited
        // file and not into the one on the disk.
        expected.splice(draft.newStart, draft.shown.length, ...lines);
        const plan = planOf(draft, lines.join('\n'));
        expect(saved(file, plan), `seed ${seed}, turn ${turn}`).toEqual(expected);
        if (next(4) > 0) {
          draft = movedTo(draft, plan, ...part());
        } else {
          // After a save the file holds every edit, so the draft's own lines must match it too;
          // after a move only what is shown does.
          draft = savedAs(draft, plan, plan.newLineCount, lines.join('\n'));
          file = [...expected];
          expect(draft.lines).toEqual(file.slice(draft.start, draft.start + draft.lines.length));
        }
        expect(draft.shown).toEqual(expected.slice(draft.newStart, draft.newStart + draft.shown.length));
      }
    }
  });

  it('knows no line from an empty one', () => {
    const all = draftOf(3, 0, ['a', 'b', 'c']);
    // The deletion of "c" is now elsewhere and that of "b" leaves the field empty. Read as one
    // empty line, the field would turn "b" into a blank and the count into 2.
    const gone = movedTo(all, planOf(all, 'a'), 1, ['b']);
    expect([gone.shown, textOf(gone), hasEdits(gone, '')]).toEqual([[], '', true]);
    expect(planOf(gone).newLineCount).toBe(1);
    const empty = draftOf(1, 0, ['']);
    expect([hasEdits(empty, ''), planOf(empty, '').empty]).toEqual([false, true]);
    // Whoever deletes everything leaves a file of no bytes.
    expect(planOf(all, '').newLineCount).toBe(0);
  });

  it('goes on behind a line break that was saved at the end of the file', () => {
    const unended = draftOf(1, 0, ['a']);
    // The file still counts one line while the field shows two, so the empty last one is open:
    // typing "b" there inserts at 1 without a blank line between.
    const ended = savedAs(unended, planOf(unended, 'a\n'), 1, 'a\n');
    for (const text of ['a\n', 'a']) {
      expect([hasEdits(ended, text), planOf(ended, text).empty]).toEqual([false, true]);
    }
    expect(planOf(ended, 'a\nb').ops).toMatchObject([{ kind: 'insert', base: 1, text: 'b' }]);
    expect(planOf(ended, 'a\n\n').ops).toMatchObject([{ kind: 'insert', base: 1, text: '' }]);
  });
});

it('shows carriage returns that belong to the text, and writes none of them otherwise', () => {
  const draft = draftOf(2, 0, ['a\rb', 'c']);
  expect(textOf(draft)).toBe('a␍b\nc');
  expect(returnsIn(draft, planOf(draft, 'a␍b\nd'))).toBeUndefined();
  expect(savedAs(draft, planOf(draft, 'a␍b\nd'), 2, 'a␍b\nd').lines).toEqual(['a\rb', 'd']);
  expect(returnsIn(draft, planOf(draft, 'a␍\nc'))).toMatch('第 1 行');
  expect(returnsIn(draft, planOf(draft, 'ab\nc'))).toBeUndefined();
  // No line of this file has a carriage return, so the sign is ordinary text and may be typed.
  expect(returnsIn(draftOf(1, 0, ['␍']), planOf(draftOf(1, 0, ['␍']), '␍␍'))).toBeUndefined();
});
