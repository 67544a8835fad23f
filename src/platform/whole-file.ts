/**
 * A file on disk as a value in a reply, a push or a port's message: the page gets a real `File` over it and reads
 * what it needs, without the bytes passing through the bridge. The caller makes sure that the file exists; after any
 * later change on disk the page's reads fail, and the file has to be sent again.
 */
export class WholeFile {
  readonly path: string;
  constructor(path: string) {
    this.path = path;
  }
}
