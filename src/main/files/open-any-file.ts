/**
 * How a file reaches the page, decided by its name alone: text and tables line by line whatever their size, PDF files
 * and pictures by their size only, books as the texts of their archive. Fails as the file system or the archive fails.
 */

import { stat } from 'node:fs/promises';
import type { BinaryOpen, BookOpen, OpenResult, WholeOpen } from '../../bridge/families/files.ts';
import type { PageId } from '../../bridge/transport.ts';
import { TextRecord } from '../../bridge/wire/text-record.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { canReadWholeAsString } from '../../core/text/budgets.ts';
import { detectKind } from '../../core/text/domains.ts';
import { BookRefusal, EMPTY_BOOK, unsupportedReason } from '../../parsers/kind.ts';
import { SlicedText } from '../../platform/sliced-text.ts';
import { readOrdinary } from '../ordinary-file.ts';
import { type BookPictures, EPUB_ARCHIVE_MAX_BYTES } from './book-pictures.ts';
import type { RunFileWork } from './file-work.ts';
import { fileNameOf, NO_FILE } from './names.ts';
import type { FileRegistry } from './registry.ts';

export interface OpeningContext {
  readonly registry: Pick<FileRegistry, 'openBigFile'>;
  readonly pictures: Pick<BookPictures, 'forget' | 'retainEpubArchive'>;
  readonly fileWork: RunFileWork;
  isPageAlive(page: PageId): boolean;
  readonly warn: (message: string) => void;
}

/** Without a page nobody gets a view of the file. */
export async function openAnyFile(reader: OpeningContext, path: string, page?: PageId): Promise<OpenResult> {
  const name = fileNameOf(path);
  const kind = detectKind(name);
  const reason = unsupportedReason(kind);
  if (reason !== null) return { error: reason };
  switch (kind) {
    case 'pdf':
    case 'image': {
      const open: BinaryOpen = { channel: kind, kind, name, path, bytes: await sizeOf(path) };
      return open;
    }
    case 'epub':
    case 'docx':
      return { kind, name, path, files: await readTexts(reader, kind, path, page) };
    default:
      try {
        return reader.registry.openBigFile(path, page);
      } catch (error) {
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

async function readTexts(
  { pictures, fileWork, isPageAlive }: OpeningContext,
  kind: BookOpen['kind'],
  path: string,
  page: PageId | undefined,
): Promise<BookOpen['files']> {
  pictures.forget(path);
  const size = await sizeOf(path);
  if (size === 0) throw new BookRefusal(EMPTY_BOOK);
  // Only the archives that are kept for their pictures are read whole.
  const isKept = kind === 'epub' && page !== undefined && size <= EPUB_ARCHIVE_MAX_BYTES;
  const { names, lengths, slices, archive } = await fileWork(
    'texts',
    path,
    isKept ? EPUB_ARCHIVE_MAX_BYTES : null,
  );
  if (archive && isPageAlive(page!)) pictures.retainEpubArchive(page!, path, archive);
  // What leaves here as many texts in one arrives in the page as a record of them.
  return new TextRecord(names, lengths, new SlicedText(textsOf(slices))) as unknown as BookOpen['files'];
}

/** Gives the memory of each slice back as it is taken: the garbage collector would wait until the process is busy again. */
function* textsOf(slices: readonly Uint8Array[]): Generator<string> {
  const nowhere = new MessageChannel().port1;
  nowhere.close();
  for (const { buffer, byteOffset, length } of slices) {
    const text = Buffer.from(buffer, byteOffset, length).toString('utf16le');
    nowhere.postMessage(null, [buffer as ArrayBuffer]);
    yield text;
  }
}

/** Of a regular file: opening anything else might wait for ever. */
export async function sizeOf(path: string): Promise<number> {
  const status = await stat(path);
  if (!status.isFile()) throw new Error(NO_FILE);
  return status.size;
}
