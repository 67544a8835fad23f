/**
 * A record of very many texts, such as the documents of a book, as a value in a reply. The texts travel as one; the page gets
 * an ordinary record.
 */

export class TextRecord {
  readonly names: readonly string[];
  /** In UTF-16 units. */
  readonly lengths: readonly number[];
  /** All texts, one behind the other: as one, or as what the transport makes one of. */
  readonly text: unknown;

  constructor(names: readonly string[], lengths: readonly number[], text: unknown) {
    this.names = names;
    this.lengths = lengths;
    this.text = text;
  }

  /** `text`: as it has arrived. */
  static unpack(names: readonly string[], lengths: readonly number[], text: string): Record<string, string> {
    let end = 0;
    return Object.fromEntries(
      names.map((name, index) => {
        const start = end;
        end += lengths[index]!;
        return [name, text.slice(start, end)];
      }),
    );
  }
}
