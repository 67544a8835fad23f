/**
 * What can be wrong or noteworthy in JSON text, in the words a person reads. A code never changes its meaning; a text
 * says what is wrong and how to mend it.
 */

import { MAX_PARSE_DEPTH, MAX_VIEW_LINES_PER_SOURCE } from './json-limits.ts';

/** The first fault ends a parse: what follows an unclosed bracket would only repeat the damage. */
export class JsonSyntaxError extends Error {
  override readonly name = 'JsonSyntaxError';

  constructor(
    message: string,
    readonly code: JsonErrorCode,
    readonly pos: number,
    readonly line: number,
    readonly col: number,
  ) {
    super(message);
  }
}

/** An observation that does not stop the parse. Line and column count from 1 within the parsed text. */
export interface JsonNote {
  readonly line: number;
  readonly col: number;
  readonly message: string;
  readonly code: JsonNoteCode;
  readonly pos: number;
}

export type JsonErrorCode = keyof typeof ERROR_TEXT;
export type JsonNoteCode = keyof typeof NOTE_TEXT;
/** Faults of standard JSON that the tolerant dialect reads and notes. */
export type DialectCode = JsonErrorCode & JsonNoteCode;

const quoted = (char: string) => JSON.stringify(char);

/** `what` is the offending piece of the text, or the container it happened in. */
export const ERROR_TEXT = {
  comment: () => '标准 JSON 不允许注释（这是 JSONC / JSON5 的写法）',
  'unclosed-comment': () => '块注释没有闭合（缺少 */）',
  'single-quote': () => '标准 JSON 的字符串必须用双引号，这里是单引号（JSON5 写法）',
  'unclosed-string': () => '字符串没有闭合（缺少结尾的引号）',
  'newline-in-string': () => '字符串里不能直接换行（需要写成 \\n）',
  'bad-unicode-escape': () => '\\u 转义后面需要 4 位十六进制数字',
  'dangling-escape': () => '字符串以反斜杠结尾，转义不完整',
  'bad-escape': (what: string) => `\\${what} 不是合法的转义序列`,
  'leading-plus': () => '标准 JSON 的数字不允许前导 +',
  'leading-zero': (what: string) => `数字不允许前导零（${what}）—— 若这是编号，应写成字符串 "${what}"`,
  'trailing-dot': () => '小数点后面缺少数字',
  'bad-exponent': () => '指数部分缺少数字',
  'bad-number': (what: string) => `${what} 不是一个合法的数字`,
  'too-deep': () => `嵌套层级超过 ${MAX_PARSE_DEPTH} 层，已停止解析`,
  'unexpected-end': () => '内容意外结束，这里应该有一个值',
  'unclosed-object': () => '对象没有闭合（缺少 }）',
  'trailing-comma': (what: string) => `${what}最后一项后面多了逗号`,
  'unquoted-key': (what: string) => `键 ${what} 没有加引号（标准 JSON 要求 "${what}"）`,
  'expect-key': () => '这里应该是一个用双引号括起来的键名',
  'expect-colon': (what: string) => `键 "${what}" 后面缺少冒号`,
  'expect-comma-or-brace': (what: string) => `这里应该是逗号或 }，实际是 ${quoted(what)}`,
  'unclosed-array': () => '数组没有闭合（缺少 ]）',
  'expect-comma-or-bracket': (what: string) => `这里应该是逗号或 ]，实际是 ${quoted(what)}`,
  'undefined-literal': () => 'JSON 没有 undefined（用 null 表示空值）',
  'nan-literal': () => 'JSON 不允许 NaN（它通常来自一次失败的数值计算）',
  'infinity-literal': () => 'JSON 不允许 Infinity',
  'python-bool': (what: string) => `JSON 的布尔值是小写的 true / false（这里是 ${what}，像是 Python 写法）`,
  'python-none': () => 'JSON 用 null 表示空值（None 是 Python 写法）',
  'unexpected-char': (what: string) => `这里出现了不该有的字符 ${quoted(what)}`,
  'trailing-content': () => '一个 JSON 结束后还有内容。若这是每行一个对象的 JSON Lines，请用「逐行」口径',
  'too-many-view-lines': (what: string) =>
    `展开后有 ${what} 行，超过 ${MAX_VIEW_LINES_PER_SOURCE} 行的预算，已保持原样显示`,
} satisfies Record<string, (what: string) => string>;

export const NOTE_TEXT = {
  comment: () => '注释：标准 JSON 不允许，已按 JSONC 口径忽略',
  'single-quote': () => '单引号字符串：标准 JSON 要求双引号',
  'bad-escape': (what: string) => `\\${what} 不是标准转义序列`,
  'leading-plus': () => '数字前导 +：标准 JSON 不允许',
  'leading-zero': (what: string) => `数字有前导零（${what}）`,
  'trailing-comma': (what: string) => `${what}尾随逗号`,
  'unquoted-key': (what: string) => `键 ${what} 没有加引号`,
  'unsafe-integer': (what: string) =>
    `整数 ${what} 超出 JS 安全范围，按数值处理会丢精度（本应用按原文显示，不受影响）`,
  'duplicate-key': (what: string, firstLine: number) =>
    `键 "${what}" 重复出现（第一次在第 ${firstLine} 行），按 JSON 解析后只会保留一个`,
} satisfies Record<string, (what: string, firstLine: number) => string>;
