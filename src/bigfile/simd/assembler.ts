/**
 * Turns WebAssembly text into a module's bytes. It knows the part of the language that this folder writes: functions
 * in folded form over one memory. Short for `(local.get $name)` and `(i32.const 1)` stand `$name` and `1`.
 */

type Expression = string | readonly Expression[];

const VALUE_TYPES: Readonly<Record<string, number>> = { i32: 0x7f, v128: 0x7b };
const END = 0x0b;
/**
 * Used for every block, loop and `if`: none leaves a value on the stack, so results must go
 * through a local, memory or `return`.
 */
const NO_RESULT = 0x40;

/** Instructions that take what they need from their operands. */
const PLAIN: Readonly<Record<string, readonly number[]>> = {
  return: [0x0f],
  'i32.eq': [0x46],
  'i32.ne': [0x47],
  'i32.lt_s': [0x48],
  'i32.gt_s': [0x4a],
  'i32.ge_s': [0x4e],
  'i32.ctz': [0x68],
  'i32.popcnt': [0x69],
  'i32.add': [0x6a],
  'i32.sub': [0x6b],
  'i32.and': [0x71],
  'i32.or': [0x72],
  'i32.shl': [0x74],
  'i32.shr_u': [0x76],
  'i8x16.splat': [0xfd, 0x0f],
  'i8x16.eq': [0xfd, 0x23],
  'i8x16.bitmask': [0xfd, 0x64],
  'v128.and': [0xfd, 0x4e],
  'v128.or': [0xfd, 0x50],
};

/** Followed by an alignment and an offset, both 0. */
const MEMORY: Readonly<Record<string, readonly number[]>> = {
  'i32.store': [0x36],
  'i32.load8_u': [0x2d],
  'i32.load': [0x28],
  'v128.load': [0xfd, 0x00],
};

const LOCALS: Readonly<Record<string, number>> = { 'local.set': 0x21, 'local.tee': 0x22 };
const BRANCHES: Readonly<Record<string, number>> = { br: 0x0c, br_if: 0x0d };
const BLOCKS: Readonly<Record<string, number>> = { block: 0x02, loop: 0x03 };

/** A module with one exported memory "memory" and the functions of the source, exported by their names. */
export function assemble(source: string, memoryPages: number): Uint8Array<ArrayBuffer> {
  const parsed = parse(source);
  // Collected before any body is assembled, so a function may call one that stands later in the
  // source. The position in this list is the function's index in the module.
  const names = parsed.map((each) => each[1] as string);
  const functions = parsed.map((each) => assembleFunction(each, names));
  const exports = [
    [...name('memory'), 0x02, 0],
    ...functions.map((each, index) => [...name(each.name), 0x00, index]),
  ];
  // Sections have to come in ascending order of their ids: types, functions, memory, exports,
  // code. Function n uses type n, so equal signatures are simply written again. The memory's
  // minimum and maximum are the same, so it cannot grow.
  return Uint8Array.from([
    ...[0x00, 0x61, 0x73, 0x6d, 0x01, 0x00, 0x00, 0x00],
    ...section(
      1,
      functions.map((each) => each.type),
    ),
    ...section(
      3,
      functions.map((_, index) => [index]),
    ),
    ...section(5, [[0x01, ...unsigned(memoryPages), ...unsigned(memoryPages)]]),
    ...section(7, exports),
    ...section(
      10,
      functions.map((each) => [...unsigned(each.body.length), ...each.body]),
    ),
  ]);
}

/**
 * Keeps a stack of open lists; a closing bracket adds the finished list to the one around it. `(a
 * (b 1))` becomes `['a', ['b', '1']]`, with numbers still as text.
 */
function parse(source: string): Expression[] {
  const tokens = source.replace(/;;.*/g, '').match(/[()]|[^\s()]+/g) ?? [];
  const open: Expression[][] = [[]];
  for (const token of tokens) {
    if (token === '(') open.push([]);
    else if (token === ')') {
      const closed = open.pop()!;
      open.at(-1)!.push(closed);
    } else open.at(-1)!.push(token);
  }
  return open[0]!;
}

/** `(func $name (param $a i32)… (result i32) (local $b v128)… instruction…)` */
function assembleFunction(source: Expression, functions: readonly string[]) {
  const [, ownName, ...parts] = source as readonly [string, string, ...(readonly Expression[])[]];
  const declared = (kind: string) => parts.filter((part) => part[0] === kind);
  // Parameters and locals share one numbering in WebAssembly, with the parameters first, so this
  // order decides each index.
  const variables = [...declared('param'), ...declared('local')];
  const scope = { variables: variables.map((variable) => variable[1] as string), functions };
  const typeOf = (variable: readonly Expression[]) => VALUE_TYPES[variable.at(-1) as string]!;

  const code = parts
    .filter((part) => !['param', 'result', 'local'].includes(part[0] as string))
    .flatMap((part) => instruction(part, scope, []));
  // Each local forms a group of its own, a count of 1 and its type.
  const locals = declared('local').map((variable) => [1, typeOf(variable)]);
  return {
    name: ownName.slice(1),
    type: [
      0x60,
      ...vector(declared('param').map((each) => [typeOf(each)])),
      ...vector(declared('result').map((each) => [typeOf(each)])),
    ],
    body: [...vector(locals), ...code, END],
  };
}

/**
 * In both lists a name's position is the index that goes into the code, and names keep their `$`.
 * An index is written as a single byte, so it has to stay below 128.
 */
interface Scope {
  readonly variables: readonly string[];
  readonly functions: readonly string[];
}

/** `labels`: the names of the blocks around the instruction, outermost first; "" for an `if`. */
function instruction(source: Expression, scope: Scope, labels: readonly string[]): number[] {
  if (typeof source === 'string') {
    return source.startsWith('$')
      ? [0x20, scope.variables.indexOf(source)]
      : [0x41, ...signed(Number(source))];
  }
  const [operation, ...rest] = source as [string, ...Expression[]];
  // Operands come before their instruction, as the stack machine needs them. `(i32.add $a 1)` with
  // `$a` as first variable gives 0x20 0, 0x41 1, 0x6a.
  const all = (operands: readonly Expression[], inside = labels) =>
    operands.flatMap((operand) => instruction(operand, scope, inside));
  const [first, ...others] = rest as [string, ...Expression[]];

  if (operation in LOCALS) return [...all(others), LOCALS[operation]!, scope.variables.indexOf(first)];
  if (operation === 'call') return [...all(others), 0x10, scope.functions.indexOf(first)];
  if (operation in BRANCHES) {
    // Branches count outwards from the innermost block. Inside `['$out', '$loop']`, `$loop` is 0
    // and `$out` is 2 - 1 - 0 = 1. Of two equal names the inner one wins.
    return [...all(others), BRANCHES[operation]!, labels.length - 1 - labels.lastIndexOf(first)];
  }
  if (operation in BLOCKS) {
    // The first item is taken as the label, so each block and loop needs a name.
    return [BLOCKS[operation]!, NO_RESULT, ...all(others, [...labels, first]), END];
  }
  if (operation === 'if') {
    const [then] = others as unknown as [readonly Expression[]];
    // The condition is computed outside the `if` and keeps the outer labels. Inside `then` the
    // empty label takes up a level, so branches to outer blocks count one more.
    return [...all([first]), 0x04, NO_RESULT, ...all(then.slice(1), [...labels, '']), END];
  }
  // An operation found in no table fails here with a TypeError, as undefined cannot be spread.
  const code = PLAIN[operation] ?? [...MEMORY[operation]!, 0, 0];
  return [...all(rest), ...code];
}

function section(id: number, items: readonly (readonly number[])[]): number[] {
  // The content is built first because its length in bytes stands before it.
  const content = vector(items);
  return [id, ...unsigned(content.length), ...content];
}

function vector(items: readonly (readonly number[])[]): number[] {
  return [...unsigned(items.length), ...items.flat()];
}

function name(text: string): number[] {
  return [text.length, ...Buffer.from(text, 'latin1')];
}

/**
 * LEB128: seven bits per byte, lowest first, the top bit set while more follow. 300 becomes 0xac
 * 0x02.
 */
function unsigned(value: number): number[] {
  return value < 0x80 ? [value] : [(value & 0x7f) | 0x80, ...unsigned(value >>> 7)];
}

function signed(value: number): number[] {
  // Bit 6 of the last byte is the sign, so one byte holds only -64 to 63. 64 needs two, 0xc0 0x00,
  // while -1 is 0x7f.
  const last = value >= -0x40 && value < 0x40;
  return last ? [value & 0x7f] : [(value & 0x7f) | 0x80, ...signed(value >> 7)];
}
