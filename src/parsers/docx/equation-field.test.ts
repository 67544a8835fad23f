/*
 * Checks what `drawnBy` makes of the code of EQ fields, given here without the leading name.
 * Tables of examples fix the wording, also for codes that stay as they are. Two broader tests then
 * hold that a generated set of codes gives no text twice, and that the time keeps in step with the
 * length.
 */
import { expect, it } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { drawnBy } from './equation-field.ts';

// Both orders of a sign and its frame are tried, so `\o(×,□)` gives ☒ just as `\o\ac(□,√)` gives
// ☑.
it.each([
  ['\\o\\ac(□,√)', '☑'],
  ['\\o(×,□)', '☒'],
  ['\\o\\ac(○,12)', '⑫'],
  ['\\o\\ac(○,1)、\\o\\ac(○,2)', '①、②'],
  ['\\o\\ac(△,!)', '△!'],
  ['\\o\\al(\\s\\up 9(zū),租)', 'zū租'],
  ['\\o(\\s\\up 5(有限),\\s\\do 2(公司))', '有限公司'],
  ['\\o(→,\\s\\up7(点燃))', '→点燃'],
  ['\\o(Draft,Final)', 'DraftFinal'],
  ['\\x\\to\\bo(重要)', '重要'],
  ['\\a(甲方,乙方)', '甲方乙方'],
])('reads signs and words over each other: %s', (code, text) => {
  expect(drawnBy(code).text).toBe(text);
});

// In `v\o\al(2,0)` the first number becomes the upper and the second the lower one, and the lower
// is written first: v_0^2.
it.each([
  ['\\f(1,2)', '1/2'],
  ['2\\f(1,2)', '2 1/2'],
  ['经过\\f(1,2)小时', '经过1/2小时'],
  ['\\f(1,2)mv\\s\\up6(2)', '1/2 mv^2'],
  ['\\f(1,2)\\r(3)cos\\s\\up6(2)\\f(α,2)', '1/2 √3 cos^2 α/2'],
  ['\\f(1,2mv\\s\\up6(2))', '1/(2mv^2)'],
  ['\\f(a+b,\\f(路程,f(t)))', '(a+b)/(路程/(f(t)))'],
  ['\\f(\\a(M E P,M A S),S O P)', '(M E P; M A S)/(S O P)'],
  ['\\f(\\r(3),2)', '√3/2'],
  ['\\r(3,8)', '^3√8'],
  ['x\\s(3)\\r(8)+x\\r(3,8)', 'x^3 √8+x ^3√8'],
  ['10\\s\\up6(6)', '10^6'],
  ['2\\s\\up 6(n+1)', '2^(n+1)'],
  ['H\\s\\do5(2)O', 'H_2O'],
  ['v\\o\\al(2,0)', 'v_0^2'],
  ['SO\\o(\\s\\up5(2-),\\s\\do5(4))', 'SO_4^(2-)'],
  ['\\o(lim,\\s\\do6(n→∞))\\f(1,n)', 'lim_(n→∞)1/n'],
  ['A\\o(=,\\s\\up6(def))B', 'A=^def B'],
  ['\\o(S,\\s\\up6(－2))O\\o\\al(2－,4)', 'S^^(－2)O_4^(2－)'],
  ['\\o(AB,\\s\\up6(→))=2\\o(a,\\s\\up6(→))', 'AB→=2a→'],
  ['\\o(A,\\s\\up6(→))B', 'A→ B'],
  ['\\o(x,\\s\\up6(-))=0.\\o(3,\\s\\up6(·))', 'x¯=0.3˙'],
  ['\\x\\to(AB)\\x\\le\\ri(x)', 'AB¯|x|'],
  ['\\b \\lc\\{ \\rc\\ (\\a \\vs4\\al\\co1(x\\s(2)+y=1,x-y=0))', '{x^2+y=1; x-y=0'],
  ['\\b\\lc\\{(\\a\\al(x＋y＝1，,x－y＝0.))', '{x＋y＝1；x－y＝0.'],
  ['\\b\\bc\\[(\\a\\co2(1,0,0,1))', '[1, 0; 0, 1]'],
  ['\\i\\su(i=1,n,i)+\\i(0,1,x)', '∑_(i=1)^n i+∫_0^1 x'],
  ['A \\d\\fo30\\li() B', 'A ____ B'],
])('says a formula in one line: %s', (code, text) => {
  expect(drawnBy(code).text).toBe(text);
});

// In order: an open bracket, an unknown function, an argument too many, two texts of a formula on
// the same level, and brackets deeper than the limit of 40.
it.each(['\\o(□', '\\q(3)', '\\f(1,2,3)', '\\o(x,y)', '('.repeat(1000) + ')'.repeat(1000)])(
  'leaves the code where it has no better text: %.20s',
  (code) => {
    expect(drawnBy(code).text).toBe(code);
  },
);

it('has different texts for different formulas', () => {
  const alone = ['r', 's\\up6', 's\\do6', 'b', 'b\\lc\\{', 'x\\to'];
  const pairs = ['f', 'r', 'a', 'i(1,2,x)\\f'];
  const around = (inner: readonly string[]) => [
    ...inner.flatMap((one) => alone.map((name) => `\\${name}(${one})`)),
    ...inner.flatMap((one) => inner.flatMap((other) => pairs.map((name) => `\\${name}(${one},${other})`))),
  ];
  const texts = ['2', 'x', 'x+1'];
  const functions = around(texts);
  const pieces = [...texts, ...functions];
  // Three texts make 54 functions, and these make 15,294 codes. No code may occur twice here,
  // since it would be reported as a clash with itself.
  const codes = [
    ...pieces,
    ...pieces.flatMap((one) => pieces.map((other) => one + other)),
    ...around(functions),
  ];
  const read = new Map<string, string>();
  const twice = codes.flatMap((code) => {
    const { text } = drawnBy(code);
    const other = read.get(text);
    read.set(text, code);
    return other === undefined ? [] : [`${text}: ${other} and ${code}`];
  });
  expect(twice).toEqual([]);
});

it('reads any code in a time that grows with its length', () => {
  const timeOf = (code: string) => processorMs(() => drawnBy(code));
  // The yardstick has 140,000 characters, about as many as each code below, so the limit is a
  // ratio and not a time that depends on the machine.
  const plain = timeOf('\\f(1,2)'.repeat(20_000));
  // The first two lack the bracket that a function needs after its options; the third stays below
  // the depth limit, so its long text is gone through at 30 levels.
  const codes = [
    `\\a${'\\al'.repeat(50_000)}`,
    `\\s${'\\up    '.repeat(20_000)}`,
    `${'\\r('.repeat(30)}${'x+1'.repeat(50_000)}${')'.repeat(30)}`,
    `\\f(${'1'.repeat(150_000)}!,2)`,
  ];
  for (const code of codes) expect(timeOf(code)).toBeLessThan(10 * plain);
});
