import { expect, it } from 'vitest';
import { signOfField } from './equation-field.ts';

it.each([
  [' eq \\o\\ac(□,√) ', '☑'],
  ['EQ \\o(×,□)', '☒'],
  ['eq \\o\\ac(○,12)', '⑫'],
  ['eq \\o\\ac(△,!)', '△!'],
  ['eq \\f(1,2)', '1/2'],
  ['eq 2\\f(1,2)', '2 1/2'],
  ['eq \\f(a+b,\\f(路程,f(t)))', '(a+b)/(路程/(f(t)))'],
  ['eq \\r(3)', ''],
  ['eq \\f(\\r(3),2)', ''],
  ['eq 10\\s\\up6(6)', ''],
  ['eq v\\o\\al(2,0)', ''],
  ['eq \\o(\\s\\up5(2-),\\s\\do5(4))', ''],
  ['eq \\o(x,\\s\\up6(-))', ''],
  ['eq \\a\\al\\co1(x+y=1,x-y=2)', ''],
  ['eq \\b\\lc\\{(\\a(1,2))', ''],
  ['eq \\b(5)', ''],
  ['eq \\o\\ac(○,1)、\\o\\ac(○,2)', '①、②'],
  ['EQ \\* jc2 \\* "Font:宋体" \\* hps10 \\o\\ad(\\s\\up 9(zū),租)', 'zū租'],
  ['eq \\o\\al(\\s\\up 9(zū),租)', 'zū租'],
  ['eq \\o(\\s\\up 5(有限),\\s\\do 2(公司))', '有限公司'],
  ['eq \\x\\to\\bo(重要)', '重要'],
  ['eq \\a(甲方,乙方)', '甲方乙方'],
  ['eq \\o(□', ''],
  [' PAGE ', ''],
])('reads what the field %s draws', (code, sign) => {
  expect(signOfField(code)).toBe(sign);
});
