/** The words that stand for pictures. Those that say nothing, or what the page says anyway, aren't shown. */

import type { Block, ChapterText } from './blocks.ts';
import { beginsAsCaption, isNumberedCaption } from './headings.ts';
import { comparable } from './titles.ts';

/** Words at so many pictures describe none of them. */
const MANY = 3;

/** For the documents of one book. */
export function idleWordsRemover(documents: Iterable<ChapterText>): (blocks: readonly Block[]) => Block[] {
  const uses = new Map<string, number>();
  for (const { blocks } of documents) {
    for (const { kind, text } of blocks) if (kind === 'fig') uses.set(text, (uses.get(text) ?? 0) + 1);
  }
  return (blocks) =>
    blocks.map((block, at) => {
      const { kind, text, look } = block;
      if (kind !== 'fig' || !text) return block;
      const neighbours = [blocks[at - 1], blocks[at + 1]].filter((each) => each !== undefined);
      if (uses.get(text)! >= MANY || neighbours.some((neighbour) => repeats(neighbour, text))) {
        return { ...block, text: '' };
      }
      const captions = neighbours.filter((each) => each.kind === 'cap' || beginsAsCaption(each.text));
      const isHidden = captions.some((caption) => contains(caption, text));
      const hidden = { start: 0, end: text.length, kind: 'hidden' } as const;
      return isHidden ? { ...block, look: { ...look, spans: [hidden] } } : block;
    });
}

/** These go, as ever: notes stand on what is left. What any other caption says once more is only hidden. */
function repeats(neighbour: Block, words: string): boolean {
  if (neighbour.kind === 'fig') return false;
  const isSame = comparable(neighbour.text) === comparable(words);
  return (
    isSame || (isNumberedCaption(neighbour.text) && neighbour.kind === 'cap' && contains(neighbour, words))
  );
}

/** A caption may have a number before the words. */
const contains = ({ text }: Block, words: string) => comparable(text).includes(comparable(words));
