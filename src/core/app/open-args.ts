/**
 * Finds in a command line what the person wants to read. A file argument is known by its looks, not by its place:
 * launchers and systems add words of their own before and behind it. No disk is read here.
 */

import { extensionOf, isOpenable } from '../text/file-types.ts';

export interface OpenArgsOptions {
  /** Leading arguments that are never looked at; default 1, the executable. */
  readonly skip?: number;
  /** Also files of types that aren't featured: the person chose this application for them. */
  readonly allowAny?: boolean;
  /** Whether the path names an existing regular file. Asked only with `allowAny`. */
  readonly isFile?: (path: string) => boolean;
}

/** The old side, then the new one. */
export interface DiffPair {
  readonly pathA: string;
  readonly pathB: string;
}

/** "restore": the command line names nothing, reading goes on where it stopped. */
export type InitialIntent =
  | { readonly kind: 'file'; readonly path: string }
  | ({ readonly kind: 'diff' } & DiffPair)
  | { readonly kind: 'restore' };

/** The words by which the application itself is started: a folder that holds it, or its script. */
const ENTRY_LIKE = /^\.{1,2}[\\/]?$|\.[cm]?js$/i;

/** Programs and installers. */
const NEVER_OPEN: ReadonlySet<string> = new Set(['exe', 'dll', 'sys', 'msi', 'com', 'scr', 'pif']);

const DIFF_SWITCHES: ReadonlySet<string> = new Set(['--diff', '-diff']);

/** In the order of their first appearance, each text once. */
export function filePathsFromArgv(argv: readonly unknown[] = [], options: OpenArgsOptions = {}): string[] {
  const words = argv.slice(options.skip ?? 1).filter((word) => typeof word === 'string');
  const paths = words.map((word) => word.trim()).filter((word) => namesFile(word, options));
  return [...new Set(paths)];
}

function namesFile(word: string, { allowAny, isFile }: OpenArgsOptions): boolean {
  if (word === '' || word.startsWith('-') || ENTRY_LIKE.test(word)) return false;
  if (!allowAny) return isOpenable(word);
  const extension = extensionOf(word);
  if (NEVER_OPEN.has(extension)) return false;
  // Without a look at the disk a name without an extension may be a folder.
  return isFile ? isFile(word) : extension !== '';
}

function firstFileFromArgv(argv?: readonly unknown[], options?: OpenArgsOptions): string | null {
  return filePathsFromArgv(argv, options)[0] ?? null;
}

/** The two files behind the switch; switches between them don't take a file's place. */
function diffPairFromArgv(argv: readonly unknown[] = [], options: OpenArgsOptions = {}): DiffPair | null {
  const at = argv.findIndex(
    (word, index) =>
      index >= (options.skip ?? 1) &&
      typeof word === 'string' &&
      DIFF_SWITCHES.has(word.trim().toLowerCase()),
  );
  if (at < 0) return null;
  const behind = { ...options, skip: at + 1 };
  const files = filePathsFromArgv(argv, behind);
  // Whoever mistypes one of two names wants to hear of it, not to read the other file.
  const { isFile: _, ...byLooks } = behind;
  const [pathA, pathB] = files.length > 1 ? files : filePathsFromArgv(argv, byLooks);
  return pathA !== undefined && pathB !== undefined ? { pathA, pathB } : null;
}

export function initialIntentFromArgv(argv?: readonly unknown[], options?: OpenArgsOptions): InitialIntent {
  const pair = diffPairFromArgv(argv, options);
  if (pair) return { kind: 'diff', ...pair };
  const path = firstFileFromArgv(argv, options);
  return path === null ? { kind: 'restore' } : { kind: 'file', path };
}
