/** What is told beside whatever is made of the file on the disk while the window shows more than that. */

import { isSameFilePath } from '../../core/project/identity.ts';
import type { PageState } from './state.ts';

/** A sentence about the unsaved edits that these files lack; none when they lack none. */
export function leftOutOf(
  { file, unsavedEdits }: Pick<PageState, 'file' | 'unsavedEdits'>,
  ...paths: readonly string[]
): readonly string[] {
  const isRead = paths.some((path) => isSameFilePath(path, file?.path));
  return isRead && unsavedEdits > 0 ? [`未包含 ${unsavedEdits} 处未保存的编辑`] : [];
}
