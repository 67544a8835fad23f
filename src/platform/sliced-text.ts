/**
 * A very long text as a value in a reply, a push or a port's message: the page gets one string. To join the slices here
 * would hold up every other window.
 */
export class SlicedText {
  readonly slices: readonly string[];
  constructor(slices: readonly string[]) {
    this.slices = slices;
  }

  toString(): string {
    return this.slices.join('');
  }
}
