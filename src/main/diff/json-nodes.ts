/** The objects and arrays of compared JSON: which row opens one, and which rows are folded with it. */

import { unpackTexts } from '../../bigfile/scan/packed-texts.ts';
import type { DiffJsonFold, DiffJsonNode, DiffSide } from '../../bridge/families/diff.ts';
import type { AlignedRow } from '../../core/diff/rows.ts';
import { runsFrom } from '../../core/diff/runs.ts';
import type { Both, DiffResult, JsonNodes } from './work/job.ts';

interface NodePlace {
  readonly start: number;
  readonly end: number;
  readonly depth: number;
}

function placeOf({ places }: JsonNodes, node: number): NodePlace {
  return { start: places[3 * node]!, end: places[3 * node + 1]!, depth: places[3 * node + 2]! };
}

/** By the line of its opening bracket, each node's number. Made at the first look at a result. */
const openings = new WeakMap<JsonNodes, ReadonlyMap<number, number>>();

function openingsOf(nodes: JsonNodes): ReadonlyMap<number, number> {
  const known = openings.get(nodes);
  if (known) return known;
  const found = new Map<number, number>();
  for (let node = 0; 3 * node < nodes.places.length; node++) found.set(nodes.places[3 * node]!, node);
  openings.set(nodes, found);
  return found;
}

/** The node whose first line a row shows; that of A, where both sides open one. */
export function nodeOpenedBy(json: Both<JsonNodes>, lines: Pick<AlignedRow, 'a' | 'b'>): DiffJsonNode | null {
  for (const [nodes, side] of [
    [json[0], 'a'],
    [json[1], 'b'],
  ] as const) {
    const line = lines[side];
    const node = line === null ? undefined : openingsOf(nodes).get(line);
    if (node === undefined) continue;
    return { key: unpackTexts(nodes.paths)(node), side, depth: placeOf(nodes, node).depth };
  }
  return null;
}

/** The rows between the brackets of a node, on both sides where both have one at this path. Null for none. */
export function foldJson({ runs, json }: DiffResult, key: string, side: DiffSide): DiffJsonFold | null {
  if (!json) return null;
  const [inA, inB] = json.map((nodes) => placeAt(nodes, key)) as [NodePlace | null, NodePlace | null];
  if ((side === 'b' ? inB : inA) === null) return null;
  const isInside = (node: NodePlace | null, first: number, at: number) =>
    node !== null && first >= 0 && first + at > node.start && first + at < node.end;

  const counts = { equal: 0, changed: 0, added: 0, removed: 0 };
  const ranges: [number, number][] = [];
  for (const { status, row, count, a, b } of runsFrom(runs)) {
    for (let at = 0; at < count; at++) {
      if (!isInside(inA, a, at) && !isInside(inB, b, at)) continue;
      counts[status]++;
      const last = ranges.at(-1);
      if (last?.[1] === row + at - 1) last[1] = row + at;
      else ranges.push([row + at, row + at]);
    }
  }
  const { equal, ...others } = counts;
  const hidden = equal + others.changed + others.added + others.removed;
  return hidden === 0 ? null : { key, ranges, hidden, ...others };
}

/** Where a key stands; the last one counts where it is repeated. */
function placeAt(nodes: JsonNodes, key: string): NodePlace | null {
  const pathAt = unpackTexts(nodes.paths);
  for (let node = nodes.paths.ends.length - 1; node >= 0; node--) {
    if (pathAt(node) === key) return placeOf(nodes, node);
  }
  return null;
}
