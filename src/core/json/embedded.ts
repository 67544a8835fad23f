/**
 * Finds standard JSON inside other text, as in the lines of a log. Every bracket may begin a fragment, one inside quotes
 * as well, yet the time grows with the length of the text alone: one reading settles all the containers it passes.
 */

import { MAX_PARSE_DEPTH, MIN_EMBEDDED_CHARS } from './json-limits.ts';

export interface JsonFragment {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** The offset after each container by the offset where it starts; `BROKEN` when no valid JSON starts there. */
type ContainerEnds = Map<number, number>;

const BROKEN = -1;

/** In text order, none inside another. */
export function findEmbeddedJson(
  line: string,
  { minChars = MIN_EMBEDDED_CHARS }: { readonly minChars?: number } = {},
): readonly JsonFragment[] {
  const fragments: JsonFragment[] = [];
  const ends: ContainerEnds = new Map();
  for (let start = nextBracket(line, 0); start !== -1; ) {
    if (!ends.has(start)) settleContainers(line, start, ends);
    const end = ends.get(start) ?? BROKEN;
    if (end !== BROKEN && end - start >= minChars) {
      fragments.push({ start, end, text: line.slice(start, end) });
      start = nextBracket(line, end);
    } else {
      start = nextBracket(line, start + 1);
    }
  }
  return fragments;
}

function nextBracket(text: string, from: number): number {
  for (let pos = from; pos < text.length; pos++) if (text[pos] === '{' || text[pos] === '[') return pos;
  return -1;
}

interface OpenContainer {
  readonly start: number;
  readonly isObject: boolean;
  /** Levels below it. */
  height: number;
}

/**
 * Reads the container at `from` and enters it with all containers inside it. A fault breaks those that are open: read on
 * its own, each would meet the same fault. Brackets inside strings stay unsettled, and each later reading that starts at
 * one sees strings where this one sees none, until one of the two meets a fault: no character is read more than twice.
 */
function settleContainers(text: string, from: number, ends: ContainerEnds): void {
  const open: OpenContainer[] = [];
  let pos = from;
  while (pos !== BROKEN) {
    const isObject = text[pos] === '{';
    if (isObject || text[pos] === '[') {
      open.push({ start: pos, isObject, height: 0 });
      pos = blanksEnd(text, pos + 1);
      if (text[pos] !== (isObject ? '}' : ']')) {
        if (isObject) pos = keyEnd(text, pos);
        continue;
      }
    } else {
      pos = blanksEnd(text, scalarEnd(text, pos));
      const parent = open.at(-1)!;
      parent.height = Math.max(parent.height, 1);
    }
    pos = closeContainers(text, pos, open, ends);
    const container = open.at(-1);
    if (container === undefined) return;
    pos = text[pos] === ',' ? blanksEnd(text, pos + 1) : BROKEN;
    if (container.isObject) pos = keyEnd(text, pos);
  }
  for (const { start } of open) ends.set(start, BROKEN);
}

/** Closes as many containers as end at `pos`, one after another; returns the next place that is not blank. */
function closeContainers(text: string, from: number, open: OpenContainer[], ends: ContainerEnds): number {
  let pos = from;
  for (let top = open.at(-1); top && text[pos] === (top.isObject ? '}' : ']'); top = open.at(-1)) {
    open.pop();
    ends.set(top.start, top.height > MAX_PARSE_DEPTH ? BROKEN : pos + 1);
    const parent = open.at(-1);
    if (parent) parent.height = Math.max(parent.height, top.height + 1);
    pos = blanksEnd(text, pos + 1);
  }
  return pos;
}

// Each of these returns the offset after what stands at `pos`, or `BROKEN`, which they also take and pass on.

const BLANKS = /[ \t\r\n]*/y;
const WORD_OR_NUMBER = /true|false|null|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y;
const ESCAPE = /\\(?:["'\\/bfnrt]|u[0-9a-fA-F]{4})/y;

function matchEnd(pattern: RegExp, text: string, pos: number): number {
  if (pos === BROKEN) return BROKEN;
  pattern.lastIndex = pos;
  return pattern.test(text) ? pattern.lastIndex : BROKEN;
}

const blanksEnd = (text: string, pos: number) => matchEnd(BLANKS, text, pos);

const scalarEnd = (text: string, pos: number) =>
  text[pos] === '"' ? stringEnd(text, pos) : matchEnd(WORD_OR_NUMBER, text, pos);

/** A key with its colon and the blanks around it. */
function keyEnd(text: string, pos: number): number {
  const colon = text[pos] === '"' ? blanksEnd(text, stringEnd(text, pos)) : BROKEN;
  return text[colon] === ':' ? blanksEnd(text, colon + 1) : BROKEN;
}

function stringEnd(text: string, start: number): number {
  let pos = start + 1;
  while (pos !== BROKEN && pos < text.length && text[pos] !== '\n') {
    if (text[pos] === '"') return pos + 1;
    pos = text[pos] === '\\' ? matchEnd(ESCAPE, text, pos) : pos + 1;
  }
  return BROKEN;
}
