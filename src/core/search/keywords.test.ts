/*
 * Follows a list of kept queries through adding, using, sorting, removing and reading back from
 * storage. Identity is the id built from mode, case and text, so most cases come down to which
 * entry an id selects and which of its fields change.
 */
import { expect, it } from 'vitest';
import {
  addKeyword,
  fromJSON,
  type Keywords,
  keywordLabel,
  MAX_KEYWORDS,
  markUsed,
  queryIdOf,
  removeKeyword,
  sortKeywords,
  updateNote,
} from './keywords.ts';

/**
 * Creation times run 1, 2, 3 and so on, which makes the sort order predictable.
 */
const kept = (...texts: string[]): Keywords =>
  texts.reduce<Keywords>((list, text, index) => addKeyword(list, text, '', index + 1).list, []);

const textsOf = (list: Keywords) => list.map(({ text }) => text);

it('takes the same text for another query when mode or case differ', () => {
  expect([
    queryIdOf('a.b'),
    queryIdOf({ text: 'a.b', mode: 'regex' }),
    queryIdOf({ text: 'ERROR', ignoreCase: true }),
  ]).toEqual(['plain:s:a.b', 'regex:s:a.b', 'plain:i:ERROR']);
});

it('keeps a query once, with the note it was given last', () => {
  // The note is trimmed before it is cut to 80 characters, so the leading blank takes no room.
  const first = addKeyword([], 'ERROR', ` ${'慢'.repeat(100)} `, 1);
  expect(first).toMatchObject({ added: true, reason: '', list: [{ note: '慢'.repeat(80), usedAt: 0 }] });
  // A blank note on a repeated add keeps the old one, and `usedAt` still moves to 5. `updateNote`
  // below does clear the note, and the label falls back to the text.
  const again = addKeyword(first.list, 'ERROR', ' ', 5);
  expect(again).toMatchObject({ added: false, reason: '已存在，已更新备注', list: [{ usedAt: 5 }] });
  expect(again.list[0]!.note).toBe('慢'.repeat(80));
  expect(keywordLabel(updateNote(again.list, 'plain:s:ERROR', '')[0]!)).toBe('ERROR');
});

it('refuses what it has no room for', () => {
  const full = kept(...Array.from({ length: MAX_KEYWORDS }, (_, index) => `q${index}`));
  expect(addKeyword(full, 'one more')).toEqual({
    list: full,
    added: false,
    reason: '最多收藏 60 条，请先删掉不用的',
  });
  // Emptiness is tested before room, so a full list still gives this reason.
  expect(addKeyword(full, '').reason).toBe('空关键词不能收藏');
  expect(textsOf(removeKeyword(full, 'plain:s:q0'))).not.toContain('q0');
});

it('shows those in use before those kept for later', () => {
  let list = kept('old', 'used long ago', 'used lately', 'new');
  list = markUsed(markUsed(list, 'plain:s:used long ago', 10), 'plain:s:used lately', 20);
  // The used ones go by `usedAt`, 20 before 10; the unused ones by `createdAt`, 4 before 1.
  expect(textsOf(sortKeywords(list))).toEqual(['used lately', 'used long ago', 'new', 'old']);
});

it('reads what is stored as far as it makes sense', () => {
  expect([fromJSON({}), fromJSON(3), fromJSON(null)]).toEqual([[], [], []]);
  // The stored id is ignored and computed again, so the second plain 'a' is a duplicate and the
  // first wins. The count '7' becomes 7, while 'never' and an object become 0.
  const stored = [
    { id: 'wrong', text: 'a', mode: 'other', note: 3, useCount: '7' },
    { text: 'a', note: 'a second one' },
    { text: '' },
    { text: 5 },
    null,
    { text: 'a', mode: 'regex', createdAt: 'never', usedAt: {} },
  ];
  const none = { note: '', createdAt: 0, usedAt: 0, ignoreCase: false };
  expect(fromJSON(stored)).toEqual([
    { ...none, id: 'plain:s:a', text: 'a', mode: 'plain', useCount: 7 },
    { ...none, id: 'regex:s:a', text: 'a', mode: 'regex', useCount: 0 },
  ]);
  expect(fromJSON(Array.from({ length: 70 }, (_, index) => ({ text: `q${index}` })))).toHaveLength(60);
});
