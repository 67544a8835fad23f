/*
 * Pins the stored names and digests to literal results, since files already on disk depend on
 * them, and checks which texts count as document keys. Digests are tested apart from the names
 * that embed them.
 */
import { describe, expect, it } from 'vitest';
import { fnv1a, payloadDigest } from './digest.ts';
import { annotationFileName, isImportRelSafe, isPlausibleRelKey, looseKey } from './file-keys.ts';

describe('names of stored files', () => {
  it.each([
    ['docs/intro.md', 'docs_intro.md__3373260e.json'],
    ['a/b.md', 'a_b.md__111b2efc.json'],
    ['a_b.md', 'a_b.md__4c4ce98c.json'],
    ['notes/书.txt', 'notes_书.txt__11b50add.json'],
  ])('%s is annotated in %s', (key, name) => expect(annotationFileName(key)).toBe(name));

  it('keeps a readable part of at most 80 characters, and "file" when nothing is readable', () => {
    // The readable part is cut to 80 characters, but the fingerprint is taken from the whole key.
    expect(annotationFileName('书'.repeat(300))).toMatch(/^书{80}__[0-9a-f]{8}\.json$/);
    // Slash, emoji and accented letter become `___`, which collapses to `_` and is then trimmed to
    // nothing, so `file` steps in.
    expect(annotationFileName('😀/é')).toMatch(/^file__/);
  });

  it('names a document outside every workspace', () => {
    expect(looseKey('C:\\Books\\My Notes (1).txt')).toBe('My_Notes_1_.txt__1d7268fd');
  });
});

describe('digests', () => {
  it.each([
    ['', '811c9dc5'],
    ['abc', '1a47e90b'],
    ['é', '6c0b6c44'],
  ])('fnv1a of "%s"', (text, hash) => expect(fnv1a(text)).toBe(hash));

  it('depends on the content, not on the order of members', () => {
    const cyclic: Record<string, unknown> = {};
    cyclic.self = cyclic;
    // The text `{}` has codes 123 and 125: 123 * 31 + 125 = 3938, which is `f62`.
    expect(payloadDigest({})).toBe('f62');
    expect(payloadDigest({ a: 1 })).toBe('aa0a79fe');
    expect(payloadDigest({ b: [{ d: 1, c: 2 }], 10: 0, 9: 0 })).toBe(
      payloadDigest({ 9: 0, 10: 0, b: [{ c: 2, d: 1 }] }),
    );
    // `JSON.parse` makes `__proto__` an own member. Copied into an ordinary object it would
    // vanish, and the digest would equal that of `{}`.
    expect(payloadDigest(JSON.parse('{"__proto__":1}'))).not.toBe('f62');
    // The endless recursion overflows the stack, and the catch turns that into "0".
    expect(payloadDigest(cyclic)).toBe('0');
  });
});

it('tells the keys of documents from other texts', () => {
  const keys = ['a.txt', 'a/b.txt', 'Q: 问答.txt', '..a/b...txt', '__proto__'];
  const others = ['', '/a', 'C:/a', 'C:', 'a\\b', 'a//b', 'a/', './a', 'a/../b'];
  expect(keys.filter((key) => !isPlausibleRelKey(key))).toEqual([]);
  expect(others.filter(isPlausibleRelKey)).toEqual([]);
  expect(keys.filter((key) => !isImportRelSafe(key))).toEqual([]);
  expect(['', '.', '..', '/a', '\\a', 'C:\\a', 'C:/a', 'a/', 'a\\..\\..\\b'].filter(isImportRelSafe)).toEqual(
    [],
  );
});
