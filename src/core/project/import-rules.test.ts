/*
 * Imports one source list twice, at different times, and expects the second run to change nothing.
 */
import { expect, it } from 'vitest';
import type { Annotation } from './annotations.ts';
import { importList } from './import-rules.ts';

it('adds what is new, keeps both versions of a conflict, and adds nothing the second time', () => {
  const target = [
    { id: 'a', note: 'mine' },
    { id: 'b', note: 'same' },
  ];
  const nameless = { note: 'no id' } as unknown as Annotation;
  const source = [{ id: 'a', note: 'theirs' }, { id: 'b', note: 'same' }, { id: 'c', note: '' }, nameless];
  // The time 36 is written in base 36, hence the suffix `10`.
  const first = importList(target, source, 36);
  expect(first).toEqual({
    merged: [
      ...target,
      { id: 'a_imported_conflict_10', note: 'theirs', _conflictOf: 'a', _conflictSource: 'import' },
      { id: 'c', note: '' },
      nameless,
    ],
    conflicts: 1,
  });
  // At time 72 the copy's suffix would be `20`. It is still recognised, because copies are
  // compared with their ids blanked.
  expect(importList(first.merged, source, 72)).toEqual({ merged: first.merged, conflicts: 0 });
});
