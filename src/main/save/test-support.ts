/** Editing and saving behind the page's own object, without a window between them. */

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { EditWindow } from '../../bridge/families/edit.ts';
import type { LineOp } from '../../core/edit/operations.ts';
import { testFiles } from '../files/test-support.ts';
import { createWorkspaces } from '../project/workspaces.ts';
import { type EditContext, registerEditChannels } from './channels.ts';

export function setUp(options: Partial<EditContext> = {}) {
  const test = testFiles();
  const workspaces = createWorkspaces({ userDataDir: join(test.folder, '.user') });
  const rebaseWatch = vi.fn();
  const end = registerEditChannels({ ...test.ctx, workspaces, rebaseWatch, ...options }, test.files.registry);
  const page = test.window();

  /** As the page does: loads some lines, and saves edits of them. */
  async function begin(path: string, from = 0): Promise<EditWindow> {
    await page.reopen(path);
    await test.files.registry.sessionFor(path).buildIndex();
    const window = await page.editLoad(path, from);
    if (!window.ok) throw new Error(window.error);
    return window;
  }
  const save = ({ path, stamp, totalLines }: EditWindow, ops: readonly LineOp[]) =>
    page.saveInPlace(path, ops, stamp, totalLines);
  const leftovers = () => readdirSync(test.folder).filter((name) => name.endsWith('.tmp'));
  return { ...test, page, workspaces, rebaseWatch, begin, save, leftovers, end };
}
