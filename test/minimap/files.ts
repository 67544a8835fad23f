// Files whose miniature can be told at a glance: source code has a shape, and a log of a few hundred lines fits a strip.
import { type GeneratedFile, log } from '../text-view/files.ts';

const FUNCTION = [
  '/** 按行号取出一段文字，读不到时留空。 */',
  'export function readLines(start: number, count: number): string[] {',
  '  const found: string[] = [];',
  '  for (let line = start; line < start + count; line++) {',
  '    const text = cache.get(line);',
  "    if (text === undefined) throw new RangeError('第 ' + (line + 1) + ' 行不在缓存里');",
  '    found.push(text);',
  '  }',
  '  return found;',
  '}',
  '',
  '// 测试',
  'const limits = {',
  '\tfirst: 400,',
  '\tcache: 4_000,',
  '};',
  '',
];

export const code: GeneratedFile = {
  path: '/lines.ts',
  lines: 3000,
  lineAt: (line) => FUNCTION[(line + Math.floor(line / 60) * 3) % FUNCTION.length]!,
};

export const shortLog = log(200);
