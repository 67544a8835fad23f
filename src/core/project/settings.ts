/**
 * The settings a folder carries for all its files (`project.json`). Reading is tolerant: one bad field costs that
 * field and a message, never the file.
 */

import { fileText, isRecord, parseJson, scalarOf } from './stored-json.ts';

const PROJECT_VERSION = 1;

/** The display baseline of files that have neither an entry of their own nor a personal default. */
export interface ProjectStyle {
  readonly preset?: string;
  readonly diff?: Readonly<Record<string, unknown>>;
}

export interface ProjectSettings {
  readonly version: number;
  /** Null when there is no baseline; never an empty record. */
  readonly style: ProjectStyle | null;
  readonly encoding: { readonly default: string | null };
}

export interface ParsedProject {
  readonly project: ProjectSettings;
  readonly errors: readonly string[];
}

export function emptyProject(): ProjectSettings {
  return { version: PROJECT_VERSION, style: null, encoding: { default: null } };
}

export function parseProject(text: string): ParsedProject {
  const parsed = parseJson(text);
  if (!parsed.ok) {
    return { project: emptyProject(), errors: [`project.json 不是合法 JSON：${parsed.message}`] };
  }
  const root = parsed.value;
  if (!isRecord(root)) return { project: emptyProject(), errors: ['project.json 根节点必须是对象'] };

  const errors: string[] = [];
  const version = scalarOf(root.version);
  if (Number(version) > PROJECT_VERSION) {
    errors.push(`project.json 版本 ${version} 高于当前支持的 ${PROJECT_VERSION}，部分设置可能被忽略`);
  }
  if (root.style !== undefined && root.style !== null && !isRecord(root.style)) {
    errors.push('project.json 的 style 不是对象，已忽略');
  }
  const encoding = isRecord(root.encoding) ? root.encoding.default : null;
  const project: ProjectSettings = {
    version: typeof root.version === 'number' ? root.version : PROJECT_VERSION,
    style: isRecord(root.style) ? styleOf(root.style) : null,
    encoding: { default: typeof encoding === 'string' ? encoding : null },
  };
  return { project, errors };
}

function styleOf(raw: Record<string, unknown>): ProjectStyle | null {
  const style = {
    ...(typeof raw.preset === 'string' && { preset: raw.preset }),
    ...(isRecord(raw.diff) && { diff: { ...raw.diff } }),
  };
  return Object.keys(style).length > 0 ? style : null;
}

export function serializeProject(project: ProjectSettings = emptyProject()): string {
  const { version, style, encoding } = project;
  return fileText({ version, style, encoding: { default: encoding.default } });
}
