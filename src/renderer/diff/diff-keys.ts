/** The keys of a comparison. They come before all others, so each says where it counts. */

import { ctrl, type KeyRow, key, type Meant, withShift } from '../shell/keys/press.ts';
import type { FindBar } from './find-bar.ts';
import type { DiffView } from './rows-view.ts';

/**
 * diffKeys takes this object apart and hands some of its functions over bare, as it does with
 * `open` and `close` of the find bar, so they have to work without `this`.
 */
export interface DiffActions {
  readonly view: DiffView;
  readonly findBar: FindBar;
  seekChange(dir: 1 | -1): void;
  reload(): void;
  /** Tells why that isn't possible here. */
  edit(): void;
  exit(): void;
}

/**
 * Checkboxes, radios and buttons take no text, so letters such as n and p still count while one of
 * them has the focus.
 */
const TEXT_ENTRY =
  'textarea, input:not([type="checkbox"], [type="radio"], [type="button"]), [contenteditable]';
/**
 * Wider than TEXT_ENTRY, since Space presses a button and the arrows move through a select:
 * scrolling has to leave them these keys.
 */
const FORM_CONTROL = 'input, select, textarea, button';

/**
 * Narrows a test of a press: it fails when the target or an element around it matches `controls`,
 * so a press deep inside an editable block is held back too.
 */
const outside =
  (controls: string, meant: Meant): Meant =>
  (press) =>
    meant(press) && !(press.target instanceof Element && press.target.closest(controls));

/** Alone, or with Shift, and not while a person types. */
const plain = (...names: readonly string[]) =>
  outside(
    TEXT_ENTRY,
    (press) => names.includes(press.key) && !(press.ctrlKey || press.metaKey || press.altKey),
  );

const scrolling = (...names: readonly string[]) => outside(FORM_CONTROL, key(...names));

/** Lines that an arrow key moves. */
const ARROW_LINES = 3;

export function diffKeys({ view, findBar, seekChange, reload, edit, exit }: DiffActions): readonly KeyRow[] {
  // A function, not a value, because the bar opens and closes while this list stays the same.
  const isFinding = () => findBar.isOpen;
  return [
    { meant: ctrl('d'), act: exit },
    { meant: key('Escape'), possible: isFinding, act: findBar.close },
    { meant: plain('n', 'N'), act: () => seekChange(1) },
    { meant: plain('p', 'P'), act: () => seekChange(-1) },
    { meant: plain('F3'), possible: isFinding, act: ({ shiftKey }) => void findBar.seek(shiftKey ? -1 : 1) },
    { meant: ctrl('f', 'F'), act: findBar.open },
    { meant: ctrl('r'), act: reload },
    { meant: key('F5'), act: reload },
    { meant: ctrl('e'), act: edit },
    { meant: key('F2'), act: edit },
    { meant: withShift(scrolling(' ')), act: () => view.pageBy(-1) },
    { meant: scrolling(' ', 'PageDown'), act: () => view.pageBy(1) },
    { meant: scrolling('PageUp'), act: () => view.pageBy(-1) },
    { meant: scrolling('ArrowDown'), act: () => view.nudge(ARROW_LINES) },
    { meant: scrolling('ArrowUp'), act: () => view.nudge(-ARROW_LINES) },
    { meant: scrolling('Home'), act: () => view.scrollToEdge('top') },
    { meant: scrolling('End'), act: () => view.scrollToEdge('bottom') },
  ];
}
