/**
 * Lets the part of the file that is edited grow where a person comes near its edge, and give up its far side: the field
 * never holds more than typing can bear.
 */

import type { EditLoadFailure } from '../../bridge/families/edit.ts';
import { endOf, textOf } from '../../core/edit/draft.ts';
import type { EditField } from './field.ts';
import { type ReadLines, upToWeight, weightOf } from './lines.ts';

export interface Edges {
  readonly isReaching: boolean;
}

export interface EdgeEvents {
  /** Whether the part has to stay as it is for now. */
  isHeld(): boolean;
  read(line: number, side: 'after' | 'before'): Promise<ReadLines | EditLoadFailure>;
  /** Something could be undone until now. */
  onFolded(sentence: string): void;
}

type Direction = 'append' | 'prepend';

/** So near the edge, in px, more of the file is read. */
const EDIT_EDGE_PX = 240;
/** Beyond it the far side is given up, down to the second figure. */
const MOST_WEIGHT = 120_000;
const KEPT_WEIGHT = 90_000;

export function watchEdges(input: HTMLTextAreaElement, field: EditField, events: EdgeEvents): Edges {
  let isReaching = false;
  let pendingFrame = 0;

  async function loadEdge(direction: Direction): Promise<void> {
    const before = field.draft!;
    const end = endOf(before);
    const isAppend = direction === 'append';
    if (isReaching || (isAppend ? end >= before.baseLineCount : before.start === 0)) return;
    isReaching = true;
    try {
      const read = await (isAppend ? events.read(end, 'after') : events.read(before.start, 'before'));
      // Typing goes on meanwhile. Another part, or another file, makes this one useless.
      if (
        field.draft !== before ||
        events.isHeld() ||
        field.isComposing ||
        !read.ok ||
        read.lines.length === 0
      )
        return;
      const all = isAppend ? [...before.lines, ...read.lines] : [...read.lines, ...before.lines];
      const isTooMuch = weightOf(all) > MOST_WEIGHT;
      // At least one line of what the person sees stays.
      const seam = isAppend ? before.lines.slice(-1) : before.lines.slice(0, 1);
      const kept = Math.max(KEPT_WEIGHT, weightOf([...read.lines, ...seam]));
      const part = isTooMuch ? upToWeight(all, kept, isAppend ? 'last' : 'first') : all;
      const canUndo = input.value !== textOf(before);
      const start = isAppend ? end + read.lines.length - part.length : read.start;
      if (field.changePart({ ...read, start, lines: part }) && isTooMuch && canUndo) {
        const side = isAppend ? '上方较早' : '下方较远';
        events.onFolded(`内容较多：${side}部分已折叠（未保存改动仍会保存，撤销已重置）`);
      }
    } finally {
      isReaching = false;
    }
  }

  /** The person moves this way: what comes next shall be there before the edge is. */
  function reach(direction: Direction): void {
    cancelAnimationFrame(pendingFrame);
    pendingFrame = requestAnimationFrame(() => {
      if (!field.draft || events.isHeld() || field.isComposing) return;
      const { scrollTop, scrollHeight, clientHeight } = input;
      const left = direction === 'append' ? scrollHeight - clientHeight - scrollTop : scrollTop;
      if (left <= EDIT_EDGE_PX) void loadEdge(direction);
    });
  }

  const passive = { passive: true };
  field.onScrolled((pixels) => reach(pixels > 0 ? 'append' : 'prepend'));
  // A part that doesn't fill the field can't scroll.
  input.addEventListener(
    'wheel',
    ({ deltaY }) => deltaY && reach(deltaY > 0 ? 'append' : 'prepend'),
    passive,
  );
  input.addEventListener('keydown', ({ key }) => {
    if (key === 'ArrowDown' || key === 'PageDown') reach('append');
    if (key === 'ArrowUp' || key === 'PageUp') reach('prepend');
  });

  return {
    get isReaching() {
      return isReaching;
    },
  };
}
