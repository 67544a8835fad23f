/** The keys while a text is edited. They come before all others, so each says where it counts. */

import { endOf } from '../../core/edit/draft.ts';
import {
  ctrl,
  type KeyRow,
  key,
  type Meant,
  withoutAlt,
  withoutShift,
  withShift,
} from '../shell/keys/press.ts';
import type { EditField } from './field.ts';

interface EditActions {
  save(): void;
  exit(): void;
  goToLine(): void;
  goToEnd(end: 'first' | 'last'): void;
  replace(): void;
  notify(sentence: string): void;
}

/** `arrow`: what macOS has for it, with Command. */
const toEnd =
  (name: string, arrow: string): Meant =>
  (press) =>
    ctrl(name)(press) || (press.metaKey && press.key === arrow);
const toFirst = toEnd('Home', 'ArrowUp');
const toLast = toEnd('End', 'ArrowDown');

export function editKeys(
  input: HTMLTextAreaElement,
  field: EditField,
  { save, exit, goToLine, goToEnd, replace, notify }: EditActions,
): readonly KeyRow[] {
  const possible = () => document.activeElement === input;

  /** The browser's own keys end where the part ends, and who writes there believes to be at the end of the file. */
  const lacks = (end: 'first' | 'last') => () => {
    const { draft } = field;
    if (!possible() || !draft) return false;
    return end === 'first' ? draft.start > 0 : endOf(draft) < draft.baseLineCount;
  };

  /** Whoever copies or deletes all of a long file learns that it is only a part of it. */
  function selectAll(): void {
    input.select();
    const { draft } = field;
    if (!draft || draft.lines.length === draft.baseLineCount) return;
    notify(`只选中了已载入的 ${input.value.split('\n').length} 行`);
  }

  const tellPart = () => notify('只选到已载入的部分');

  return [
    { meant: withoutAlt(ctrl('s', 'S')), act: save },
    { meant: withoutAlt(ctrl('e')), act: exit },
    { meant: withoutAlt(ctrl('g', 'G')), act: goToLine },
    { meant: withoutShift(toFirst), possible: lacks('first'), act: () => goToEnd('first') },
    { meant: withoutShift(toLast), possible: lacks('last'), act: () => goToEnd('last') },
    { meant: withShift(toFirst), possible: lacks('first'), isBrowsers: true, act: tellPart },
    { meant: withShift(toLast), possible: lacks('last'), isBrowsers: true, act: tellPart },
    { meant: ctrl('z'), possible, act: field.undo },
    { meant: ctrl('Z'), possible, act: field.redo },
    { meant: ctrl('y', 'Y'), possible, act: field.redo },
    { meant: ctrl('a', 'A'), possible, act: selectAll },
    { meant: ctrl('h', 'H'), act: replace },
    { meant: key('Escape'), act: exit },
    // The tab comes in as if it were typed, so that it can be undone.
    { meant: key('Tab'), possible, act: () => void document.execCommand('insertText', false, '\t') },
  ];
}
