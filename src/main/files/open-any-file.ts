/**
 * How a file reaches the page, decided by its name alone: text and tables line by line whatever their size, all others
 * by their size only. Fails as the file system fails.
 */

import { stat } from 'node:fs/promises';
import { inFolderTurn } from '../../bigfile/disk-turns.ts';
import { mustBeOrdinary } from '../../bigfile/opened-file.ts';
import type {
  BinaryOpen,
  BookOpen,
  OpenResult,
  ReloadOptions,
  WholeOpen,
} from '../../bridge/families/files.ts';
import type { PageId } from '../../bridge/transport.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { detectKind } from '../../core/text/domains.ts';
import { canReadWholeAsString } from '../../core/text/large-file-limits.ts';
import { BookRefusal, EMPTY_BOOK, unsupportedReason } from '../../parsers/kind.ts';
import { readOrdinary } from '../ordinary-file.ts';
import type { BookPictures } from './book-pictures.ts';
import { fileNameOf } from './names.ts';
import type { FileRegistry } from './open-files.ts';
import { OVERTAKEN } from './read-ahead.ts';

export interface OpeningContext {
  readonly registry: Pick<FileRegistry, 'readAhead' | 'openBigFile'>;
  readonly pictures: Pick<BookPictures, 'retain'>;
  readonly warn: (message: string) => void;
}

export interface ReadHow {
  /** False once the page waits for another file. */
  readonly isWanted?: () => boolean;
  /** The file is read again for everybody, though it may be open. */
  readonly again?: ReloadOptions;
}

/** Without a page nobody gets a view of the file. */
export async function openAnyFile(
  reader: OpeningContext,
  path: string,
  page?: PageId,
  { isWanted = () => true, again }: ReadHow = {},
): Promise<OpenResult> {
  const name = fileNameOf(path);
  const kind = detectKind(name);
  const reason = unsupportedReason(kind);
  if (reason !== null) return { error: reason };
  if (!isWanted()) return { error: OVERTAKEN };
  switch (kind) {
    case 'pdf':
    case 'image': {
      const open: BinaryOpen = { channel: kind, kind, name, path, bytes: await sizeOf(path, isWanted) };
      return open;
    }
    case 'epub':
    case 'docx': {
      const open: BookOpen = { kind, name, path, bytes: await sizeOf(path, isWanted) };
      if (open.bytes === 0) throw new BookRefusal(EMPTY_BOOK);
      if (kind === 'epub' && page !== undefined && isWanted()) reader.pictures.retain(page, open);
      return open;
    }
    default:
      try {
        const { registry } = reader;
        return await registry.readAhead(path, (file) => registry.openBigFile(path, page, file, again), {
          isWanted,
          isAnew: again !== undefined,
        });
      } catch (error) {
        if (!isWanted()) return { error: OVERTAKEN };
        // A moment later another program may have written it anew, and its index can be built.
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') throw error;
        return await readWhole(
          reader,
          { kind: kind === 'table' ? kind : 'text', name, path },
          sentenceOf(error),
        );
      }
  }
}

async function readWhole(
  { warn }: OpeningContext,
  file: Pick<WholeOpen, 'kind' | 'name' | 'path'>,
  failure: string,
): Promise<WholeOpen> {
  const size = await sizeOf(file.path);
  if (!canReadWholeAsString(size)) {
    throw new Error(`无法建立索引且文件过大，不能整体读入：${failure}`);
  }
  warn(`[bigfile] 索引通道不可用，退回整体读入：${failure}`);
  return { channel: 'whole', ...file, content: (await readOrdinary(file.path, size)).toString() };
}

/** The size of a regular file, in bytes: opening anything else might wait for ever. */
export async function sizeOf(path: string, isWanted = () => true): Promise<number> {
  const status = await inFolderTurn(path, () => {
    if (!isWanted()) throw new Error(OVERTAKEN);
    return stat(path);
  });
  mustBeOrdinary(status);
  return status.size;
}
