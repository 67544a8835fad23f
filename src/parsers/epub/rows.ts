/** Leads each entry of a book's contents to a paragraph, and adds the chapters that no entry names. */

import type { TocEntry } from '../../core/book/document.ts';
import type { ContentsEntry } from './contents.ts';

export interface ContentsTarget {
  readonly title: string;
  /** The entry name of its document. */
  readonly path: string;
  /** The first paragraph that carries each element id. */
  readonly anchors: ReadonlyMap<string, number>;
}

/** Empty when no entry leads into a chapter. */
export function mapTocEntries(
  entries: readonly ContentsEntry[],
  chapters: readonly ContentsTarget[],
): readonly TocEntry[] {
  const chapterOf = new Map(chapters.map(({ path }, chapter) => [path, chapter] as const).toReversed());
  const targets = entries.map(({ path, fragment }) => {
    const chapter = chapterOf.get(path ?? '');
    return chapter === undefined
      ? undefined
      : { chapter, paragraph: paragraphOf(chapters[chapter]!.anchors, fragment) };
  });

  const rows: TocEntry[] = [];
  for (const [at, { label, depth, path }] of entries.entries()) {
    // The title of a part leads to its first chapter.
    const target =
      path === null
        ? targets.find((found, later) => later > at && found && entries[later]!.depth > depth)
        : targets[at];
    if (target) rows.push({ label, depth, ...target });
  }
  if (rows.length === 0) return [];

  const named = new Set(rows.map(({ chapter }) => chapter));
  const unnamed = chapters
    .map(({ title }, chapter): TocEntry => ({ label: title, depth: 1, chapter, paragraph: 0 }))
    .filter(({ chapter }) => !named.has(chapter));
  const inOrder = rows.every(({ chapter }, at) => at === 0 || chapter >= rows[at - 1]!.chapter);
  const all = [...rows, ...unnamed];
  return inOrder ? all.sort((a, b) => a.chapter - b.chapter) : all;
}

/** Some tools write the id in another letter case than the link. */
function paragraphOf(anchors: ReadonlyMap<string, number>, fragment: string): number {
  if (!fragment) return 0;
  const exact = anchors.get(fragment);
  if (exact !== undefined) return exact;
  const folded = fragment.toLowerCase();
  for (const [id, paragraph] of anchors) if (id.toLowerCase() === folded) return paragraph;
  return 0;
}
