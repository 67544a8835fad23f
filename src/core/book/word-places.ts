/**
 * Finds many words in a long text. The text is gone through once, whatever is looked for (the algorithm of Aho and Corasick):
 * the time grows with the text and with the words, and not with one times the other.
 */

/** The only place of a word: in which of the texts, and how many of its UTF-16 units stand before it. */
export interface WordPlace {
  readonly text: number;
  readonly start: number;
}

/** So many units of words are looked for at once, which takes some 50 MB. */
const MOST_AT_ONCE = 2 ** 21;

/** Null for a word that stands there several times. One that stands nowhere isn't among them. */
export function findWords(
  words: ReadonlySet<string>,
  texts: readonly string[],
): ReadonlyMap<string, WordPlace | null> {
  const found = new Map<string, WordPlace | null>();
  let waiting: string[] = [];
  let units = 0;
  const look = () => {
    new WordTree(waiting, units).find(texts, found);
    [waiting, units] = [[], 0];
  };
  for (const word of words) {
    if (units > 0 && units + word.length > MOST_AT_ONCE) look();
    waiting.push(word);
    units += word.length;
  }
  if (units > 0) look();
  return found;
}

/** Each beginning of a word is a node, and the empty one is node 0. What several words begin with is there once. */
class WordTree {
  /** By word. */
  readonly #ends: readonly (readonly [word: string, node: number])[];
  /** How a node is reached: from which one, and by which unit. Longer beginnings of a word come later. */
  readonly #from: Int32Array;
  readonly #unit: Uint16Array;
  #count = 1;
  /** The nodes by the hash of how they are reached, 0 where there is none. Half of the places at least are free. */
  readonly #table: Int32Array;
  /** The longest node with which each one ends, apart from itself. */
  readonly #shorter: Int32Array;
  /** All nodes but the first, by their length. */
  readonly #byLength: Int32Array;

  constructor(words: readonly string[], units: number) {
    this.#from = new Int32Array(units + 1);
    this.#unit = new Uint16Array(units + 1);
    this.#table = new Int32Array(2 ** Math.ceil(Math.log2(2 * (units + 1))));
    this.#ends = words.map((word) => [word, this.#add(word)]);
    this.#byLength = this.#sorted();
    this.#shorter = new Int32Array(this.#count);
    for (const node of this.#byLength) {
      const from = this.#from[node]!;
      if (from > 0) this.#shorter[node] = this.#step(this.#shorter[from]!, this.#unit[node]!);
    }
  }

  find(texts: readonly string[], found: Map<string, WordPlace | null>): void {
    /** How often each node was met; 2 stands for more as well. */
    const times = new Uint8Array(this.#count);
    /** Where the last one ends. */
    const [inText, ends] = [new Int32Array(this.#count), new Int32Array(this.#count)];
    for (const [index, text] of texts.entries()) {
      let node = 0;
      for (let at = 0; at < text.length; at++) {
        node = this.#step(node, text.charCodeAt(at));
        if (times[node]! > 1) continue;
        times[node]! += 1;
        inText[node] = index;
        ends[node] = at + 1;
      }
    }
    // Wherever a node was met, the shorter ones with which it ends were met as well.
    for (const node of this.#byLength.toReversed()) {
      const shorter = this.#shorter[node]!;
      if (times[node] === 0) continue;
      times[shorter] = Math.min(2, times[shorter]! + times[node]!);
      inText[shorter] = inText[node]!;
      ends[shorter] = ends[node]!;
    }
    for (const [word, node] of this.#ends) {
      if (times[node] === 1) found.set(word, { text: inText[node]!, start: ends[node]! - word.length });
      else if (times[node]! > 1) found.set(word, null);
    }
  }

  #add(word: string): number {
    let node = 0;
    for (let at = 0; at < word.length; at++) {
      const unit = word.charCodeAt(at);
      const place = this.#placeOf(node, unit);
      if (this.#table[place] === 0) {
        this.#from[this.#count] = node;
        this.#unit[this.#count] = unit;
        this.#table[place] = this.#count++;
      }
      node = this.#table[place]!;
    }
    return node;
  }

  /** The longest node with which the text ends that goes on from a node by this unit. */
  #step(from: number, unit: number): number {
    for (let node = from; ; node = this.#shorter[node]!) {
      const next = this.#table[this.#placeOf(node, unit)]!;
      if (next > 0 || node === 0) return next;
    }
  }

  /** Where in the table the node stands that is reached like this, or would stand. */
  #placeOf(from: number, unit: number): number {
    const last = this.#table.length - 1;
    let place = (Math.imul(from, 0x9e3779b1) ^ Math.imul(unit, 0x85ebca6b)) >>> 0;
    for (place = (place ^ (place >>> 15)) & last; ; place = (place + 1) & last) {
      const node = this.#table[place]!;
      if (node === 0 || (this.#from[node] === from && this.#unit[node] === unit)) return place;
    }
  }

  #sorted(): Int32Array {
    const lengths = new Int32Array(this.#count);
    for (let node = 1; node < this.#count; node++) lengths[node] = lengths[this.#from[node]!]! + 1;
    return Int32Array.from({ length: this.#count - 1 }, (_, at) => at + 1).sort(
      (a, b) => lengths[a]! - lengths[b]!,
    );
  }
}
