/** Reads and writes the settings a folder carries for all its files. */

import { join } from 'node:path';
import { PROJECT_FILENAME } from '../../core/project/files.ts';
import {
  emptyProject,
  type ParsedProject,
  type ProjectSettings,
  parseProject,
  serializeProject,
} from '../../core/project/settings.ts';
import type { StoreFrame } from './frame.ts';
import { readText } from './io.ts';

export interface SettingsOperations {
  readProject(): Promise<ParsedProject & { readonly existed: boolean }>;
  writeProject(project: ProjectSettings): Promise<boolean>;
}

export function settingsOperations(frame: StoreFrame): SettingsOperations {
  const folder = frame.projectDir();
  const path = folder && join(folder, PROJECT_FILENAME);
  return {
    async readProject() {
      const read = path ? await readText(frame.io, path) : { found: false as const, failure: null };
      if (read.found) return { ...parseProject(read.content), existed: true };
      const errors = read.failure === null ? [] : [`读取 project.json 失败：${read.failure}`];
      return { project: emptyProject(), errors, existed: read.failure !== null };
    },
    async writeProject(project) {
      if (!path) return false;
      return frame.serialize(PROJECT_FILENAME, async () => {
        await frame.writeWhole(path, serializeProject(project));
        return true;
      });
    },
  };
}
