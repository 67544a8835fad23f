/** What went wrong, as a sentence for the person: the system's own errors come as codes and English words. */

import { messageOf } from './faults.ts';

const GONE = '文件已不在原位置';
const FORBIDDEN = '没有权限，请检查文件和文件夹的权限后再试';
const FULL = '磁盘空间不足，请腾出空间后再试';
const IN_USE = '文件正被其他程序使用，请稍后再试';
const TOO_MANY = '打开的文件太多，请关闭一些窗口后再试';
const UNREACHABLE = '读写时磁盘或网络位置没有响应，请检查连接后再试';

const SENTENCES: Readonly<Record<string, string>> = {
  ENOENT: GONE,
  ENOTDIR: GONE,
  EACCES: FORBIDDEN,
  EPERM: FORBIDDEN,
  EROFS: '这个位置是只读的，请换一个位置',
  ENOSPC: FULL,
  EDQUOT: FULL,
  EFBIG: '这个磁盘放不下这么大的文件，请换一个位置',
  EISDIR: '这是一个文件夹，不是文件',
  EBUSY: IN_USE,
  ETXTBSY: IN_USE,
  EMFILE: TOO_MANY,
  ENFILE: TOO_MANY,
  ENAMETOOLONG: '文件名太长，请换一个短一些的名字',
  ELOOP: '这个链接指向它自己，找不到文件',
  EIO: UNREACHABLE,
  ENXIO: UNREACHABLE,
  ESTALE: UNREACHABLE,
  ETIMEDOUT: UNREACHABLE,
  EHOSTDOWN: UNREACHABLE,
};

/** Stands in a path for what is no UTF-8, as in names out of old archives: by it the file is never found. */
const UNREADABLE = '\uFFFD';

interface SystemError {
  readonly syscall?: unknown;
  readonly code?: string;
  readonly path?: string;
}

/** The message of an error of our own, which is such a sentence already. */
export function sentenceOf(error: unknown): string {
  const { syscall, code = '', path } = (error ?? {}) as SystemError;
  if (syscall === undefined) return messageOf(error);
  if (code === 'ENOENT' && path?.includes(UNREADABLE)) {
    return '它的名字不是 UTF-8 编码，无法按名字打开；请先在文件管理器里重命名，再打开它';
  }
  return SENTENCES[code] ?? `系统没有完成操作（${code}），请稍后再试`;
}
