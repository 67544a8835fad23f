/** The keys while a text is edited. They come before all others, so each says where it counts. */

import { ctrl, type KeyRow, key, withoutAlt, withoutShift, withShift } from '../shell/keys/press.ts';
import type { EditField } from './field.ts';

interface EditActions {
  save(): void;
  exit(): void;
  goToLine(): void;
  replace(): void;
  notify(sentence: string): void;
}

export function editKeys(
  input: HTMLTextAreaElement,
  field: EditField,
  { save, exit, goToLine, replace, notify }: EditActions,
): readonly KeyRow[] {
  const possible = () => document.activeElement === input;

  /** Whoever copies or deletes all of a long file learns that it is only a part of it. */
  function selectAll(): void {
    input.select();
    const { draft } = field;
    if (!draft || draft.lines.length === draft.baseLineCount) return;
    notify(`只选中了已载入的 ${input.value.split('\n').length} 行`);
  }

  return [
    { meant: withoutAlt(ctrl('s', 'S')), act: save },
    { meant: withoutShift(withoutAlt(ctrl('e', 'E'))), act: exit },
    { meant: withoutAlt(ctrl('g', 'G')), act: goToLine },
    { meant: withoutShift(ctrl('z', 'Z')), possible, act: field.undo },
    { meant: withShift(ctrl('z', 'Z')), possible, act: field.redo },
    { meant: ctrl('y', 'Y'), possible, act: field.redo },
    { meant: ctrl('a', 'A'), possible, act: selectAll },
    { meant: ctrl('h', 'H'), act: replace },
    { meant: key('Escape'), act: exit },
    // As typing does: it can be undone.
    { meant: key('Tab'), possible, act: () => void document.execCommand('insertText', false, '\t') },
  ];
}
