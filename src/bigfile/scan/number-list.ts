/** Numbers in a typed array that grows by doubling: a list of plain numbers takes several times the memory and time. */

type Numbers = Uint32Array<ArrayBuffer> | Float64Array<ArrayBuffer>;

export interface NumberList<Kind extends Numbers> {
  readonly count: number;
  push(value: number): void;
  /** The values, without a copy. */
  take(): Kind;
}

export const lineNumbers = () => numberList((size) => new Uint32Array(size));

export const fileOffsets = () => numberList((size) => new Float64Array(size));

const FIRST_CAPACITY = 1024;

function numberList<Kind extends Numbers>(make: (size: number) => Kind): NumberList<Kind> {
  let values = make(FIRST_CAPACITY);
  let count = 0;
  return {
    get count() {
      return count;
    },
    push(value) {
      if (count === values.length) {
        const grown = make(count * 2);
        grown.set(values);
        values = grown;
      }
      values[count++] = value;
    },
    take: () => values.subarray(0, count) as Kind,
  };
}
