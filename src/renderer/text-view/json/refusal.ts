/** Why a person doesn't get the view or the check that was asked for: sentences with the reason and the next step. */

import type { FormatError } from '../../../core/json/format.ts';
import { MAX_VIEW_LINES_PER_SOURCE, MAX_WHOLE_EXPAND_BYTES } from '../../../core/json/json-limits.ts';
import { fmtNum } from '../../../core/text/format-numbers.ts';

/** Its message is shown as it stands; whatever else goes wrong is a fault of the program. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
}

const MIB = 1024 * 1024;
const size = (bytes: number) => `${fmtNum(Math.round(bytes / MIB))} MB`;
const tooLarge = (bytes: number, limited: string) =>
  `这个文件约 ${size(bytes)}，超过${limited}上限 ${size(MAX_WHOLE_EXPAND_BYTES)}`;

export const REASON = {
  notMarkdown: '仅 Markdown 文件可使用此视图',
  filteredMarkdown: '请先取消原文过滤，再查看完整 Markdown 文档',
  filteredJson: '请先取消原文过滤，再查看完整 JSON',
  filteredLint: '请先取消过滤，再校验完整 JSON',
  noJson: '这个文件里没有找到 JSON',
  noRows: '这个文件没有可展开的行',
  indexing: '文件仍在建立索引，请稍后再试',
  otherLines: '文件刚刚换过，请再试一次',
  broken: ({ line, col, message }: FormatError) =>
    `第 ${line} 行第 ${col} 列：${message} —— 先处理这个错误再展开`,
  tooLargeToExpand: (bytes: number) =>
    `${tooLarge(bytes, ' JSON 整体展开')}；整体展开要把全文读进内存，已保持原文显示`,
  tooManyLines: `展开后超过 ${fmtNum(MAX_VIEW_LINES_PER_SOURCE)} 行的预算，已保持原文显示`,
  tooLargeToLint: (bytes: number) => `${tooLarge(bytes, '整体校验')}；整体校验要把全文读成一份文本，已取消`,
  shortRead: (read: number, total: number) =>
    `只读取到 ${fmtNum(read)} / ${fmtNum(total)} 行，已取消以避免显示不完整内容`,
  unreadable: (rows: number) => `索引说有 ${fmtNum(rows)} 行，但一行都读不到；已保持原文显示`,
} as const;
