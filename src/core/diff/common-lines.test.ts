/*
 * Turns texts into numbers and compares them with commonLines. Random small texts check that the
 * pairs are equal, rising and as many as mostInCommon counts; two large pairs check when a search
 * counts as truncated.
 */
import { expect, it } from 'vitest';
import { commonLines } from './common-lines.ts';
import { Numbering } from './matching.ts';
import { mostInCommon, randomFrom } from './test-support.ts';

const common = (a: readonly string[], b: readonly string[]) => {
  const numbering = new Numbering();
  // Both sides share one numbering, so equal texts get equal numbers. Arguments are evaluated from
  // left to right: the count is read last, when it covers both sides.
  return commonLines(numbering.of(a), numbering.of(b), numbering.count);
};

it('finds all that two texts have in common, among whatever lines only one of them has', () => {
  const random = randomFrom(5);
  for (let run = 0; run < 300; run++) {
    // Each shared line stands twice at least, so that none is an anchor, and the ends differ.
    const textOf = (side: string) => {
      const shared = ['x', 'y', 'z'].flatMap((line) => new Array(2 + random(4)).fill(line));
      const own = Array.from({ length: random(30) }, (_, n) => `${side}${n % 7}`);
      const all = [...shared, ...own].map((line) => [random(1e6), line] as const);
      return [`${side} begins`, ...all.sort(([i], [j]) => i - j).map(([, line]) => line), `${side} ends`];
    };
    const [a, b] = [textOf('a'), textOf('b')];
    const found = common(a, b);
    expect(Array.from(found.a, (i) => a[i])).toEqual(Array.from(found.b, (j) => b[j]));
    // A set drops repeated places and a typed array sorts by number, so this holds only if the
    // places rise strictly.
    for (const places of [found.a, found.b]) expect(places).toEqual(Int32Array.from(new Set(places)).sort());
    expect([found.a.length, found.truncated]).toEqual([mostInCommon(a, b), false]);
  }
});

it('gives up only where too much of what both texts have stands elsewhere', () => {
  const linesOf = (count: number, line: (n: number) => string) =>
    Array.from({ length: count }, (_, n) => line(n));
  // Each side has 4,000 lines of its own, which would make 8,000 edits. Only the 2,000 braces are
  // shared, and they repeat, so none can anchor.
  const versionOf = (word: string) => linesOf(6000, (n) => (n % 3 === 2 ? '}' : `${word} ${n}`));
  const changed = common(versionOf('old'), versionOf('new'));
  expect([changed.a.length, changed.truncated]).toEqual([2000, false]);
  const random = randomFrom(9);
  // Here the few different lines stand on both sides, so leaving out unshared ones hardly shortens
  // the search. It ends without a result, and the default giveUp adds no pairs.
  const [a, b] = [linesOf(3000, () => `${random(9)}`), linesOf(3000, () => `${random(9)}`)];
  expect(common(a, b).truncated).toBe(true);
});
