/**
 * Where a path lies, decided from its text alone: no disk, no working folder. The only state is the platform's
 * case rule.
 */

/** Node.js names the platform, in every thread of its own, and the main process names it to each page. */
const { process, koviReader } = globalThis as {
  readonly process?: { readonly platform: string };
  readonly koviReader?: { readonly platform: string };
};

let caseInsensitive = false;
setPlatformCaseInsensitive(process?.platform ?? koviReader?.platform);

/** Each program follows the rule of the platform on which it runs; another one is for tests alone. */
export function setPlatformCaseInsensitive(platform: string | undefined): void {
  caseInsensitive = platform === 'win32' || platform === 'darwin';
}

/** The form in which two paths are compared under the platform's case rule. */
export function foldCase(path: string): string {
  return caseInsensitive ? path.toLowerCase() : path;
}

/** "/" as the only separator, none at either end. */
export function toPosix(path: string): string {
  return path.replace(/\\/g, '/').replace(/^\/+|\/+$/g, '');
}

/**
 * The file's path relative to the root in its own letter case, "" for the root itself, null outside. The root "/"
 * holds nothing: a key relative to it would be an absolute path.
 */
export function relativeInProject(root: string, path: string): string | null {
  const base = toPosix(root);
  if (base === '') return null;
  const file = toPosix(path);
  const foldedBase = foldCase(base);
  const foldedFile = foldCase(file);
  if (foldedFile === foldedBase) return '';
  return foldedFile.startsWith(`${foldedBase}/`) ? file.slice(base.length + 1) : null;
}

/** Whether the path is still inside the root once "." and ".." are resolved. Links are the caller's to resolve. */
export function isPathSafelyInside(root: string, path: string): boolean {
  const kept: string[] = [];
  for (const segment of toPosix(path).split('/')) {
    if (segment === '..') kept.pop();
    else if (segment !== '' && segment !== '.') kept.push(segment);
  }
  const base = foldCase(toPosix(root));
  const file = foldCase(kept.join('/'));
  return file === base || file.startsWith(`${base}/`);
}

/**
 * Whether a window may keep its root for this file. Folds letter case on every system, so that a path spelled
 * differently never moves the root by itself.
 */
export function isPathWithin(path: string, root: string): boolean {
  if (!path || !root) return false;
  const [file, base] = [path, root].map((text) => text.replace(/\\/g, '/').replace(/\/+$/, '').toLowerCase());
  return file === base || file!.startsWith(`${base}/`);
}
