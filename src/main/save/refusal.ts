/** Why a save changes nothing: a code for the page, a sentence for the person. */

import { RewriteError } from '../../bigfile/edited-lines.ts';
import { NotReplaceableError } from '../../bigfile/new-file.ts';
import type { SaveFailure, SaveFailureCode } from '../../bridge/families/edit.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';

/** What keeps a file from being written, in front of what can't be done therefore. */
export const OBSTACLES = {
  'no-file': '这不是普通文件',
  'read-only': '这个文件是只读的',
  'closed-folder': '这个文件所在的文件夹不允许写入',
} as const;

export class Refusal extends Error {
  constructor(
    readonly code: SaveFailureCode,
    message: string,
    readonly details: Partial<SaveFailure> = {},
  ) {
    super(message);
  }
}

export const changedMeanwhile = () =>
  new Refusal('stamp-mismatch', '文件已被其他程序修改 —— 为避免覆盖对方的改动，本次未保存');

export function failure(
  code: SaveFailureCode,
  error: string,
  details: Partial<SaveFailure> = {},
): SaveFailure {
  return { ok: false, code, error, ...details };
}

export function failureOf(error: unknown): SaveFailure {
  if (error instanceof Refusal) return failure(error.code, error.message, error.details);
  if (error instanceof RewriteError) {
    const { code, message, details, line } = error;
    return failure(code, message, { ...details, ...(line !== undefined && { line }) });
  }
  if (error instanceof NotReplaceableError) {
    return failure('write-failed', `${OBSTACLES[error.obstacle]}，不能保存修改`);
  }
  return failure('write-failed', sentenceOf(error));
}
