/**
 * Edits of a text as operations on its lines, as they were when editing began. A plan is a checked list of them; its
 * `newIndexOf` is the only place where inserted and deleted lines are counted, so that a line of the file and a line of a
 * stored reading place can never mean two.
 */

export type LineOp = WithWitness &
  (
    | { readonly kind: 'replace'; readonly base: number; readonly text: string }
    /** Before the line; at the number of lines, after the last one. */
    | { readonly kind: 'insert'; readonly base: number; readonly text: string }
    | { readonly kind: 'delete'; readonly base: number }
  );

interface WithWitness {
  /**
   * The `lineHash` of the line as it was read; of an inserted one, that of the line before it. A save that finds another
   * text there changes nothing. Absent where the line wasn't at hand.
   */
  readonly was?: number;
}

export interface EditPlan {
  readonly baseLineCount: number;
  readonly newLineCount: number;
  /** Never with a smaller line than the one before. */
  readonly ops: readonly LineOp[];
  readonly replaced: number;
  readonly deleted: number;
  readonly inserted: number;
  /** All changed lines lie from one on, up to another; `delta` is what the text has grown by. */
  readonly changed: { readonly from: number; readonly to: number; readonly delta: number };
  readonly empty: boolean;
  /** Where a line is now; for a deleted one, where it stood. */
  newIndexOf(base: number): number;
  replacedTextOf(base: number): string | undefined;
  isDeleted(base: number): boolean;
  insertTextsAt(base: number): readonly string[];
  /** Any line, within the new text. */
  clampNewLine(line: number): number;
}

export type Validation =
  { readonly ok: true; readonly plan: EditPlan } | { readonly ok: false; readonly error: string };

/** For lists that have crossed a boundary. */
export function validateOps(ops: unknown, baseLineCount: number): Validation {
  const refuse = (error: string): Validation => ({ ok: false, error });
  const isLine = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
  if (!isLine(baseLineCount)) return refuse('基准行数非法');
  if (!Array.isArray(ops)) return refuse('ops 必须是数组');
  const touched = new Set<number>();
  let previous = 0;
  for (const op of ops as readonly unknown[]) {
    if (typeof op !== 'object' || op === null) return refuse('op 形状非法');
    const { kind, base, text, was } = op as Readonly<Record<string, unknown>>;
    if (kind !== 'replace' && kind !== 'insert' && kind !== 'delete') return refuse(`未知 op：${kind}`);
    if (!isLine(base)) return refuse('base 必须是非负整数');
    if (base < previous) return refuse('ops 必须按 base 非递减');
    previous = base;
    const isInsert = kind === 'insert';
    if (base >= baseLineCount + Number(isInsert)) return refuse(`${kind} 的 base 越界：${base}`);
    if (!isInsert && touched.has(base)) return refuse(`同一基准行被改两次：${base}`);
    if (!isInsert) touched.add(base);
    if (kind !== 'delete' && typeof text !== 'string') return refuse(`${kind} 缺少 text`);
    if (was !== undefined && typeof was !== 'number') return refuse('was 必须是数字');
  }
  return { ok: true, plan: planOf(ops as readonly LineOp[], baseLineCount) };
}

function planOf(ops: readonly LineOp[], baseLineCount: number): EditPlan {
  const replaces = new Map<number, string>();
  const deletes = new Set<number>();
  const inserts = new Map<number, string[]>();
  let inserted = 0;
  let to = 0;
  for (const op of ops) {
    if (op.kind === 'replace') replaces.set(op.base, op.text);
    else if (op.kind === 'delete') deletes.add(op.base);
    else {
      const texts = inserts.get(op.base) ?? [];
      inserts.set(op.base, texts);
      texts.push(op.text);
      inserted++;
    }
    to = Math.max(to, op.base + (op.kind === 'insert' ? 0 : 1));
  }
  // The list is in order already.
  const deletedLines = Int32Array.from(deletes);
  const insertBases = Int32Array.from(inserts.keys());
  /** How many lines have been inserted up to each of them. */
  const insertedUpTo = new Int32Array(insertBases.length + 1);
  insertBases.forEach((base, at) => {
    insertedUpTo[at + 1] = insertedUpTo[at]! + inserts.get(base)!.length;
  });
  const newLineCount = baseLineCount - deletes.size + inserted;

  return Object.freeze<EditPlan>({
    baseLineCount,
    newLineCount,
    ops: [...ops],
    replaced: replaces.size,
    deleted: deletes.size,
    inserted,
    changed: { from: ops[0]?.base ?? 0, to, delta: inserted - deletes.size },
    empty: ops.length === 0,
    newIndexOf: (base) =>
      base - countBelow(deletedLines, base) + insertedUpTo[countBelow(insertBases, base + 1)]!,
    replacedTextOf: (base) => replaces.get(base),
    isDeleted: (base) => deletes.has(base),
    insertTextsAt: (base) => inserts.get(base) ?? [],
    clampNewLine: (line) => Math.max(0, Math.min(newLineCount - 1, Math.floor(line) || 0)),
  });
}

/** How many of these rising numbers are smaller than a limit. */
function countBelow(numbers: Int32Array, limit: number): number {
  let [low, high] = [0, numbers.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (numbers[middle]! < limit) low = middle + 1;
    else high = middle;
  }
  return low;
}
