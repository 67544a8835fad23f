/**
 * Bytes of a file that the browser can't read, as where it came as a snap: they come through the main process, one part after
 * another. Like those of a `File` they can't be read any more once the file has changed.
 */

import type { FileBytes } from '../../bridge/families/files.ts';
import type { FileStamp } from '../../core/app/file-version.ts';
import type { FilePage } from './file-page.ts';

interface Range {
  readonly from: number;
  readonly to: number;
}

export class SentBytes implements FileBytes {
  readonly #koviReader: FilePage['koviReader'];
  readonly #path: string;
  readonly #stamp: FileStamp;
  readonly #range: Range;

  constructor(
    koviReader: FilePage['koviReader'],
    path: string,
    stamp: FileStamp,
    range = { from: 0, to: stamp.size },
  ) {
    this.#koviReader = koviReader;
    this.#path = path;
    this.#stamp = stamp;
    this.#range = range;
  }

  get size(): number {
    return this.#range.to - this.#range.from;
  }

  slice(start = 0, end = this.size): SentBytes {
    const { from, to } = this.#range;
    const range = { from: Math.min(from + start, to), to: Math.min(from + Math.max(start, end), to) };
    return new SentBytes(this.#koviReader, this.#path, this.#stamp, range);
  }

  async arrayBuffer(): Promise<ArrayBuffer> {
    const all = new Uint8Array(this.size);
    for (let length = 0; length < all.length; ) {
      const from = this.#range.from + length;
      const part = await this.#koviReader.binaryPart(this.#path, this.#stamp, from, this.#range.to);
      if (part.error !== undefined) throw new Error(part.error);
      all.set(part.bytes, length);
      length += part.bytes.length;
    }
    return all.buffer;
  }
}

/**
 * Answers what `read` makes of the file's bytes. Null or a failure may only mean that the browser isn't let in: then the
 * bytes come another way. Fails with a sentence for the person.
 */
export async function readBytes<Result>(
  { koviReader }: Pick<FilePage, 'koviReader'>,
  path: string,
  read: (bytes: FileBytes) => Promise<Result>,
): Promise<Result> {
  const reply = await koviReader.binaryBytes(path);
  if (reply.error !== undefined) throw new Error(reply.error);
  const { bytes, stamp } = reply;
  try {
    const result = await read(bytes);
    if (result !== null || (await canRead(bytes, stamp))) return result;
  } catch (error) {
    if (await canRead(bytes, stamp)) throw error;
  }
  return read(new SentBytes(koviReader, path, stamp));
}

/** Whether the browser reads the file itself. It may see its size and yet not be let in. */
const canRead = async (file: FileBytes, { size }: FileStamp): Promise<boolean> =>
  file.size === size && isReadable(file);

export function isReadable(file: FileBytes): Promise<boolean> {
  return file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    );
}
