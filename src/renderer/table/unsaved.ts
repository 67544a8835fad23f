/** What a person is reminded of while cells are unsaved. It follows from the edits alone. */

import type { TableEdits } from '../../table/edits.ts';
import { withKeys } from '../shell/keys/names.ts';

type Unsaved = Pick<TableEdits, 'dirtyCount' | 'canUndo'>;

/** What is unsaved, and the keys for it; nothing when nothing is. */
const reminderOf = ({ dirtyCount, canUndo }: Unsaved): readonly string[] =>
  dirtyCount === 0
    ? []
    : [withKeys(`${dirtyCount} 处未保存 · Ctrl+S 保存${canUndo ? ' · Ctrl+Z 撤销' : ''}`)];

/** The parts of a sentence of the status line, and the reminder behind them. */
export const withReminder = (parts: readonly string[], edits: Unsaved): string =>
  [...parts, ...reminderOf(edits)].join(' · ');
