/** The file tree alone, on the application's own markup: the test answers its questions, when and in the order it likes. */

import type { DirListing } from '../../src/core/project/shown-entries.ts';
import { FileTree } from '../../src/renderer/file-tree/file-tree.ts';
import { createCommands } from '../../src/renderer/shell/commands.ts';
import { findElements } from '../../src/renderer/shell/elements.ts';
import type { FilePage } from '../../src/renderer/shell/file-page.ts';
import { createStateStore } from '../../src/renderer/shell/state.ts';
import { wireWorkspace } from '../../src/renderer/shell/workspace.ts';

interface Question {
  readonly root: string | null;
  readonly dir: string;
  readonly answer: (listing: DirListing) => void;
}

export const questions: Question[] = [];

/** Answers all questions there are, by the names in each folder; a folder's name ends in a slash. */
export function answerFrom(folders: Readonly<Record<string, readonly string[]>>): void {
  for (const { dir, answer } of questions.splice(0)) {
    const entries = (folders[dir] ?? []).map((entry) => {
      const name = entry.replace('/', '');
      return {
        name,
        type: entry === name ? ('file' as const) : ('dir' as const),
        rel: dir ? `${dir}/${name}` : name,
      };
    });
    answer({ status: 'ok', entries });
  }
}

const page = {
  ...createStateStore(),
  elements: findElements(document),
  commands: createCommands(() => true),
  koviReader: {
    project: {
      listDir: (root: string | null, dir: string) =>
        new Promise<DirListing>((answer) => questions.push({ root, dir, answer })),
    },
  },
};

export const workspace = wireWorkspace(page as unknown as FilePage);
new FileTree({ ...(page as unknown as FilePage), workspace });
