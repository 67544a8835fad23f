/** The words that stand for pictures. Those that say nothing, or what the page says anyway, aren't shown. */

import type { Block, ChapterText } from './blocks.ts';
import { comparable } from './titles.ts';

/** Words at so many pictures describe none of them. */
const MANY = 3;

/** For the documents of one book. */
export function idleWordsRemover(documents: Iterable<ChapterText>): (blocks: readonly Block[]) => Block[] {
  const uses = new Map<string, number>();
  for (const { blocks } of documents) {
    for (const { kind, text } of blocks) if (kind === 'fig') uses.set(text, (uses.get(text) ?? 0) + 1);
  }
  const isIdle = (words: string, neighbours: readonly (Block | undefined)[]) =>
    uses.get(words)! >= MANY || neighbours.some((neighbour) => repeats(neighbour, words));
  return (blocks) =>
    blocks.map((block, at) =>
      block.kind === 'fig' && block.text && isIdle(block.text, [blocks[at - 1], blocks[at + 1]])
        ? { ...block, text: '' }
        : block,
    );
}

/** A caption may have a number before the words. */
function repeats(neighbour: Block | undefined, words: string): boolean {
  if (!neighbour || neighbour.kind === 'fig') return false;
  const [said, wanted] = [comparable(neighbour.text), comparable(words)];
  return said === wanted || (neighbour.kind === 'cap' && said.includes(wanted));
}
