/** Which version of a file it is: the one record by which reads, watches, edits and saves tell whether it has changed. */

export interface FileVersion {
  readonly device: bigint;
  readonly inode: bigint;
  /** In nanoseconds since the epoch. */
  readonly modified: bigint;
  readonly size: number;
}

/** Null: there is no file. */
export function isSameVersion(one: FileVersion | null, other: FileVersion): boolean {
  return (
    one !== null &&
    one.modified === other.modified &&
    one.size === other.size &&
    one.inode === other.inode &&
    one.device === other.device
  );
}

/** What a page is told of a version. It hands that back with its edits, which fit no other one. */
export interface FileStamp {
  readonly mtimeMs: number;
  readonly size: number;
  /** Names the lines of an open file. They are the same ones after it has grown, so their edits still fit. */
  readonly lines?: number;
}

export function stampOf({ modified, size }: FileVersion): FileStamp {
  return { mtimeMs: Number(modified) / 1e6, size };
}

export function isSameStamp(one: FileStamp, other: FileStamp): boolean {
  return one.mtimeMs === other.mtimeMs && one.size === other.size;
}

/**
 * What was read or changed at one of the two still stands at its place, whatever was appended in between. Where the lines have names,
 * these alone tell: programs put the old time back.
 */
export function haveSameLines(one: FileStamp, other: FileStamp): boolean {
  const areNamed = one.lines !== undefined && other.lines !== undefined;
  return areNamed ? one.lines === other.lines : isSameStamp(one, other);
}
