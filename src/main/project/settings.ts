/** Reads and writes the settings a folder carries for all its files. */

import {
  emptyProject,
  type ParsedProject,
  type ProjectSettings,
  parseProject,
  serializeProject,
} from '../../core/project/settings.ts';
import { PROJECT_FILENAME, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import type { StoreFrame } from './frame.ts';

export interface SettingsOperations {
  readProject(): Promise<ParsedProject & { readonly existed: boolean }>;
  writeProject(project: ProjectSettings): Promise<boolean>;
}

export function settingsOperations(frame: StoreFrame): SettingsOperations {
  const file = frame.hasProject() ? frame.config.file(PROJECT_FILENAME, STORED_MAX_BYTES.project) : null;
  return {
    async readProject() {
      const read = file ? await file.readText() : { found: false as const, failure: null };
      if (read.found) return { ...parseProject(read.content), existed: true };
      const errors = read.failure === null ? [] : [`读取 project.json 失败：${read.failure}`];
      return { project: emptyProject(), errors, existed: read.failure !== null };
    },
    async writeProject(project) {
      if (!file) return false;
      const content = serializeProject(project);
      return frame.change(PROJECT_FILENAME, file, async () => ({ reply: true, content }));
    },
  };
}
