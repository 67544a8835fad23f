/** Two files of one name are told apart by their folders: only what differs in these, so that it fits beside the names. */

/** Null for files whose names differ. */
export function differingFolders(pathA: string, pathB: string): readonly [a: string, b: string] | null {
  const [a, b] = [pathA, pathB].map((path) => path.split(/[\\/]/)) as [string[], string[]];
  if (a.pop() !== b.pop()) return null;
  let start = 0;
  while (start < a.length && a[start] === b[start]) start++;
  let tail = 0;
  while (tail < Math.min(a.length, b.length) - start && a.at(-1 - tail) === b.at(-1 - tail)) tail++;
  // One lies in a folder of the other's: their common one gives the shorter a name.
  if (Math.min(a.length, b.length) - tail === start) start = Math.max(0, start - 1);
  const nameOf = (folders: readonly string[]) => folders.slice(start, folders.length - tail).join('/') || '/';
  return [nameOf(a), nameOf(b)];
}
