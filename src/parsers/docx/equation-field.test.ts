import { expect, it } from 'vitest';
import { signOfField } from './equation-field.ts';

it.each([
  [' eq \\o\\ac(□,√) ', '☑'],
  ['EQ \\o(×,□)', '☒'],
  ['eq \\o\\ac(○,12)', '⑫'],
  ['eq \\o\\ac(△,!)', '△!'],
  ['eq \\f(1,2)', '1/2'],
  ['EQ \\* jc2 \\* "Font:宋体" \\* hps10 \\o\\ad(\\s\\up 9(zū),租)', 'zū租'],
  ['eq \\o(□', ''],
  [' PAGE ', ''],
])('reads what the field %s draws', (code, sign) => {
  expect(signOfField(code)).toBe(sign);
});
