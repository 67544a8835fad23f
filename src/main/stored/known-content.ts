/**
 * What a stored file holds, made of its bytes once for each state of the file, whoever has written it. Until then a question
 * costs one look at the file's stamp.
 */

import type { FileRead } from './io.ts';
import type { StoredFile } from './stored-folder.ts';

export class KnownContent<Content> {
  readonly #file: StoredFile;
  readonly #make: (read: FileRead<Buffer>) => Content | Promise<Content>;
  /** Null while there is no file, and after one that could not be read. */
  #stamp: string | null = null;
  #content: Promise<Content> | null = null;

  constructor(file: StoredFile, make: (read: FileRead<Buffer>) => Content | Promise<Content>) {
    this.#file = file;
    this.#make = make;
  }

  read(): Promise<Content> {
    // Taken before the bytes: should the file change in between, the stamp is the older one and is not trusted again.
    const stamp = this.#file.stamp();
    if (this.#content === null || stamp === null || stamp !== this.#stamp) {
      this.#stamp = stamp;
      this.#content = this.#read(stamp);
    }
    return this.#content;
  }

  async #read(stamp: string | null): Promise<Content> {
    const read = await this.#file.read();
    // The right to read it may come back without a change of the file.
    if (!read.found && this.#stamp === stamp) this.#stamp = null;
    return this.#make(read);
  }

  /** The application has written this itself. */
  written(stamp: string, content: Content): void {
    this.#stamp = stamp;
    this.#content = Promise.resolve(content);
  }
}
