/**
 * A very long text as a value in a reply, a push or a port's message: the page gets one string. To join the slices here
 * would hold up every other window. They may be made one by one as the page takes them, so that the text is never in
 * memory as a whole.
 */
export class SlicedText {
  readonly slices: Iterable<string>;
  constructor(slices: Iterable<string>) {
    this.slices = slices;
  }

  toString(): string {
    return [...this.slices].join('');
  }
}
