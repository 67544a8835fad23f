/**
 * Compares stretches that are too long to compare each line with every other one: in blocks of lines first, and line by line
 * only where two blocks differ, as far as the limit allows.
 */

import { type AlignSide, alignSides, type LineAlignment } from './align.ts';
import { BLOCK_ALIGN_LINES, MAX_BLOCK_DETAIL_ROWS } from './budget.ts';
import { type RunWriter, readRuns, totalOf } from './runs.ts';

export interface BlockLimits {
  readonly blockLines?: number;
  readonly maxDetailRows?: number;
}

/** Writes the rows of both sides, `from` being the number of their first lines in the files. */
export function alignBlocks(
  a: AlignSide,
  b: AlignSide,
  write: RunWriter,
  from: number,
  { blockLines = BLOCK_ALIGN_LINES, maxDetailRows = MAX_BLOCK_DETAIL_ROWS }: BlockLimits = {},
): { readonly truncated: boolean } {
  const blocks = new BlockNumbers(blockLines);
  const asLines = (side: AlignSide): AlignSide => ({
    numbers: blocks.of(side.numbers),
    isBlank: () => false,
    keyOf: () => '',
  });
  const [blocksOfA, blocksOfB] = [asLines(a), asLines(b)];
  const { runs, truncated } = alignSides(blocksOfA, blocksOfB, blocks.count, {
    blankLines: 'content',
    pairing: 'position',
  });

  let left = maxDetailRows;
  let isCut = truncated;
  for (const block of readRuns(runs, 0, totalOf(runs))) {
    const inA = linesOfBlock(block.a, blockLines, a);
    const inB = linesOfBlock(block.b, blockLines, b);
    if (block.status === 'equal') write.equal(from + inA.start, from + inB.start, inA.count);
    else if (block.status === 'changed' && inA.count + inB.count <= left) {
      const detail = alignParts(partOf(a, inA), partOf(b, inB));
      write.append(detail.runs, from + inA.start, from + inB.start);
      left -= totalOf(detail.runs);
      isCut ||= detail.truncated;
    } else {
      write.removed(from + inA.start, inA.count);
      write.added(from + inB.start, inB.count);
      isCut ||= block.status === 'changed';
    }
  }
  return { truncated: isCut };
}

/** With few numbers, since aligning takes room for each. */
function alignParts(a: AlignSide, b: AlignSide): LineAlignment {
  const known = new Map<number, number>();
  const renumbered = (side: AlignSide): AlignSide => ({
    ...side,
    numbers: side.numbers.map((line) => {
      const number = known.get(line) ?? known.size;
      known.set(line, number);
      return number;
    }),
  });
  const sides = [renumbered(a), renumbered(b)] as const;
  return alignSides(...sides, known.size);
}

interface Part {
  readonly start: number;
  readonly count: number;
}

function linesOfBlock(block: number | null, blockLines: number, { numbers }: AlignSide): Part {
  if (block === null) return { start: 0, count: 0 };
  const start = block * blockLines;
  return { start, count: Math.min(blockLines, numbers.length - start) };
}

function partOf(side: AlignSide, { start, count }: Part): AlignSide {
  return {
    numbers: side.numbers.subarray(start, start + count),
    isBlank: (line) => side.isBlank(start + line),
    keyOf: (line) => side.keyOf(start + line),
  };
}

/** Gives blocks of the same lines the same number. */
class BlockNumbers {
  readonly #blockLines: number;
  /** By hash, the blocks that have it. */
  readonly #known = new Map<number, { readonly lines: Int32Array; readonly number: number }[]>();
  count = 0;

  constructor(blockLines: number) {
    this.#blockLines = blockLines;
  }

  of(lines: Int32Array): Int32Array {
    const blocks = new Int32Array(Math.ceil(lines.length / this.#blockLines));
    return blocks.map((_, block) =>
      this.#numberOf(lines.subarray(block * this.#blockLines, (block + 1) * this.#blockLines)),
    );
  }

  #numberOf(lines: Int32Array): number {
    let hash = lines.length;
    for (const line of lines) hash = Math.imul(hash ^ line, 0x01000193) ^ (hash >>> 15);
    const alike = this.#known.get(hash) ?? [];
    this.#known.set(hash, alike);
    const same = alike.find(
      (each) => each.lines.length === lines.length && each.lines.every((line, i) => line === lines[i]),
    );
    if (same) return same.number;
    alike.push({ lines, number: this.count });
    return this.count++;
  }
}
