/** Leads each entry of a book's contents to a paragraph, and adds the chapters that no entry names. */

import type { TocEntry } from '../../core/book/document.ts';
import { firstWhere } from '../../core/book/first-where.ts';
import type { ContentsEntry } from './contents.ts';

export interface ContentsTarget {
  readonly title: string;
  /** The entry name of its document. */
  readonly path: string;
  /** It goes on with the chapter before, and has no row of its own. */
  readonly continues: boolean;
  /** It stands behind the last chapter, wherever the contents name it. */
  readonly isAppended: boolean;
  /** The first paragraph that carries each element id. */
  readonly anchors: ReadonlyMap<string, number>;
}

type Target = Pick<TocEntry, 'chapter' | 'paragraph'>;

/** Empty when no entry leads into a chapter. */
export function mapTocEntries(
  entries: readonly ContentsEntry[],
  chapters: readonly ContentsTarget[],
): readonly TocEntry[] {
  const chapterOf = new Map(chapters.map(({ path }, chapter) => [path, chapter] as const).toReversed());
  const paragraphsOf = new Map<number, (fragment: string) => number>();
  const targetOf = ({ path, fragment }: ContentsEntry): Target | undefined => {
    const chapter = chapterOf.get(path ?? '');
    if (chapter === undefined) return undefined;
    const paragraphOf = paragraphsOf.get(chapter) ?? paragraphFinder(chapters[chapter]!.anchors);
    paragraphsOf.set(chapter, paragraphOf);
    return { chapter, paragraph: paragraphOf(fragment) };
  };

  const rows: TocEntry[] = [];
  /** Where entries lead that stand below, the nearest last: each deeper than those behind it. */
  const below: { readonly depth: number; readonly target: Target }[] = [];
  for (const entry of entries.toReversed()) {
    const { label, depth, path } = entry;
    // The title of a part leads to its first chapter.
    const target =
      path === null
        ? below[firstWhere(below.length, (at) => below[at]!.depth <= depth) - 1]?.target
        : targetOf(entry);
    if (target) rows.push({ label, depth, ...target });
    if (!target || path === null) continue;
    while (below.length > 0 && below.at(-1)!.depth <= depth) below.pop();
    below.push({ depth, target });
  }
  rows.reverse();
  if (rows.length === 0) return [];

  const named = new Set(rows.map(({ chapter }) => chapter));
  const unnamed = chapters
    .map(({ title }, chapter): TocEntry => ({ label: title, depth: 1, chapter, paragraph: 0 }))
    .filter(({ chapter }) => !named.has(chapter) && !chapters[chapter]!.continues);
  const ordered = rows.filter(({ chapter }) => !chapters[chapter]!.isAppended);
  const inOrder = ordered.every(({ chapter }, at) => at === 0 || chapter >= ordered[at - 1]!.chapter);
  return inOrder ? inserted(rows, unnamed, chapters) : [...rows, ...unnamed];
}

/** Each row that was missing stands before the first one of a later chapter. */
function inserted(
  rows: readonly TocEntry[],
  missing: readonly TocEntry[],
  chapters: readonly ContentsTarget[],
): readonly TocEntry[] {
  let next = 0;
  const all = rows.flatMap((row) => {
    const first = next;
    const isPlaced = !chapters[row.chapter]!.isAppended;
    while (isPlaced && next < missing.length && missing[next]!.chapter < row.chapter) next += 1;
    return [...missing.slice(first, next), row];
  });
  return [...all, ...missing.slice(next)];
}

/** Some tools write the id in another letter case than the link. */
function paragraphFinder(anchors: ReadonlyMap<string, number>): (fragment: string) => number {
  let folded: Map<string, number> | undefined;
  return (fragment) => {
    const exact = fragment ? anchors.get(fragment) : 0;
    if (exact !== undefined) return exact;
    folded ??= new Map([...anchors].toReversed().map(([id, paragraph]) => [id.toLowerCase(), paragraph]));
    return folded.get(fragment.toLowerCase()) ?? 0;
  };
}
