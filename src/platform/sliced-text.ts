/**
 * A very long text as a value in a reply, a push or a port's message: the page gets one string. To join the slices here
 * would hold up every other window. They may be made one by one as the page takes them, so that the text is never in
 * memory as a whole. `canWait`: the message that names it lets those pass that are sent after it.
 */
export class SlicedText {
  readonly slices: Iterable<string>;
  readonly canWait: boolean;
  constructor(slices: Iterable<string>, { canWait = false } = {}) {
    this.slices = slices;
    this.canWait = canWait;
  }

  toString(): string {
    return [...this.slices].join('');
  }
}
