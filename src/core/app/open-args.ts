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

/** Programs and installers: among several names never the one that is meant. */
const NEVER_OPEN: ReadonlySet<string> = new Set(['exe', 'dll', 'sys', 'msi', 'com', 'scr', 'pif']);

const DIFF_SWITCHES: ReadonlySet<string> = new Set(['--diff', '-diff']);

/** In the order of their first appearance, each text once. */
export function filePathsFromArgv(argv: readonly unknown[] = [], options: OpenArgsOptions = {}): string[] {
  return namesIn(argv, options).filter((name) => isOpened(name, options));
}

/** Whatever is no switch, each text once. */
function namesIn(argv: readonly unknown[], { skip = 1 }: OpenArgsOptions): string[] {
  const words = argv.slice(skip).filter((word) => typeof word === 'string');
  const names = words.map((word) => word.trim()).filter((word) => word !== '' && !word.startsWith('-'));
  return [...new Set(names)];
}

function isOpened(name: string, { allowAny, isFile }: OpenArgsOptions): boolean {
  if (!allowAny) return isOpenable(name);
  const extension = extensionOf(name);
  if (NEVER_OPEN.has(extension)) return false;
  // Without a look at the disk a name without an extension may be a folder.
  return isFile ? isFile(name) : extension !== '';
}

/** The two files behind the switch; switches between them don't take a file's place. */
function diffPairFromArgv(argv: readonly unknown[], options: OpenArgsOptions): DiffPair | null {
  const at = argv.findIndex(
    (word, index) =>
      index >= (options.skip ?? 1) &&
      typeof word === 'string' &&
      DIFF_SWITCHES.has(word.trim().toLowerCase()),
  );
  if (at < 0) return null;
  const behind = { ...options, skip: at + 1 };
  const files = filePathsFromArgv(argv, behind);
  const [pathA, pathB] = files.length > 1 ? files : namesIn(argv, behind);
  return pathA !== undefined && pathB !== undefined ? { pathA, pathB } : null;
}

/**
 * Where no name is that of a file, the first one counts all the same: whoever mistypes it wants to hear of that, not to
 * read something else.
 */
export function initialIntentFromArgv(
  argv: readonly unknown[] = [],
  options: OpenArgsOptions = {},
): InitialIntent {
  const pair = diffPairFromArgv(argv, options);
  if (pair) return { kind: 'diff', ...pair };
  const path = filePathsFromArgv(argv, options)[0] ?? namesIn(argv, options)[0];
  return path === undefined ? { kind: 'restore' } : { kind: 'file', path };
}
