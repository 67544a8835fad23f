/**
 * What was typed, step by step. The browser forgets its own steps whenever a field gets another text, and here that happens
 * while a person scrolls: more of the file comes in above or below.
 */

import { changedPart } from '../../core/edit/changed-part.ts';

interface Change {
  /** The place in the text of the field, in UTF-16 units. */
  readonly at: number;
  readonly removed: string;
  readonly inserted: string;
}

export interface History {
  /** A text that has nothing to do with the last one. */
  begin(text: string): void;
  /** The field says something else, by the person's hand. */
  record(text: string): void;
  /** Another part of the same file, which has lost or gained so many characters at the top. Steps made in both stay. */
  move(text: string, lost: number, gained: number): void;
  /** Takes one step back, or forth again: where it was made, `inserted` gives way to `removed`. Null when there is none. */
  undo(): Change | null;
  redo(): Change | null;
}

/** Typing without a longer pause is one step, up to the end of a line. */
const PAUSE_MS = 1000;

export function createHistory(now: () => number): History {
  let text = '';
  let past: Change[] = [];
  let future: Change[] = [];
  let lastAt = Number.NEGATIVE_INFINITY;

  function step(from: Change[], to: Change[]): Change | null {
    const change = from.pop();
    if (!change) return null;
    const { at, removed, inserted } = change;
    text = text.slice(0, at) + removed + text.slice(at + inserted.length);
    to.push({ at, removed: inserted, inserted: removed });
    lastAt = Number.NEGATIVE_INFINITY;
    return change;
  }

  function begin(first: string): void {
    text = first;
    past = [];
    future = [];
  }

  return {
    begin,
    record(next) {
      if (next === text) return;
      const change = changeBetween(text, next);
      const last = past.at(-1);
      const joined = last && now() - lastAt < PAUSE_MS ? join(last, change) : null;
      if (joined) past[past.length - 1] = joined;
      else past.push(change);
      future = [];
      text = next;
      lastAt = now();
    },
    move(next, lost, gained) {
      const kept = Math.min(text.length - lost, next.length - gained);
      // Nothing between two ends is still a line that both have.
      if (kept < 0 || text.slice(lost, lost + kept) !== next.slice(gained, gained + kept)) {
        begin(next);
        return;
      }
      const lostBelow = text.length - lost - kept;
      const { length } = text;
      const stay = (steps: readonly Change[]) => {
        const staying: Change[] = [];
        // Each counts in the text that the ones after it leave.
        let end = length - lostBelow;
        for (const change of steps.toReversed()) {
          const { at, removed, inserted } = change;
          if (at < lost || at + inserted.length > end) break;
          staying.push({ ...change, at: at - lost + gained });
          end += removed.length - inserted.length;
        }
        return staying.reverse();
      };
      past = stay(past);
      future = stay(future);
      text = next;
    },
    undo: () => step(past, future),
    redo: () => step(future, past),
  };
}

function changeBetween(before: string, now: string): Change {
  const { from: at, after } = changedPart(before, now);
  return {
    at,
    removed: before.slice(at, before.length - after),
    inserted: now.slice(at, now.length - after),
  };
}

/** Null when the second doesn't go on where the first ended. */
function join(first: Change, second: Change): Change | null {
  const isTyping = first.inserted !== '' && !first.inserted.endsWith('\n') && second.removed === '';
  if (isTyping && second.at === first.at + first.inserted.length) {
    return { ...first, inserted: first.inserted + second.inserted };
  }
  const isDeleting = first.inserted === '' && second.inserted === '';
  if (isDeleting && second.at + second.removed.length === first.at) {
    return { ...second, removed: second.removed + first.removed };
  }
  return null;
}
