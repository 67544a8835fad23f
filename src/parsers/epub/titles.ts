/** Readers show a chapter's title themselves. What stands at its head and says the same isn't shown a second time. */

import type { Block } from './blocks.ts';

export function isHeading({ kind }: Block): boolean {
  return kind === 'h2' || kind === 'h3';
}

/** A picture may stand before it. */
export function beginsWithHeading(blocks: readonly Block[]): boolean {
  const first = blocks.find(({ kind }) => kind !== 'fig');
  return first !== undefined && isHeading(first);
}

/** The very same list where nothing repeats the title. */
export function withoutRepeatedTitle(blocks: readonly Block[], title: string): readonly Block[] {
  const rest = withoutLeadingTitle(blocks, title);
  const at = rest.findIndex(({ kind }) => kind !== 'fig');
  const first = rest[at];
  if (!first || first.look?.joins || !saysTitle(first.text, title)) return rest;
  return rest.with(at, { ...first, look: { ...first.look, isTitle: true } });
}

/** Headings that only repeat the title, or parts of it, go. */
function withoutLeadingTitle(blocks: readonly Block[], title: string): readonly Block[] {
  const whole = comparable(title);
  if (!whole) return blocks;
  const kept: Block[] = [];
  for (const [at, block] of blocks.entries()) {
    const text = isHeading(block) ? comparable(block.text) : '';
    if (text && whole.includes(text)) continue;
    if (!text || text.length > PASSED_MAX_LENGTH || kept.length === MAX_PASSED) {
      return kept.length === at ? blocks : [...kept, ...blocks.slice(at)];
    }
    kept.push(block);
  }
  return kept;
}

/** Short headings of another text, such as a part's number, may stand before the title. */
const MAX_PASSED = 2;
const PASSED_MAX_LENGTH = 12;

/** The number of a chapter before its name. */
const NUMBER =
  /^\s*(?:第\s*[\d〇零一二三四五六七八九十百千万两]+\s*[章回节卷部篇集折幕话]|(?:chapter|part|book)\s+(?:\d+|[ivxlc]+)\b|(?:[\d〇零一二三四五六七八九十百]+|[ivxlc]+)(?=[\s.．、:：]))/i;

const NUMBER_MAX_LENGTH = 40;

/** Also where only one of them has a number. */
function saysTitle(text: string, title: string): boolean {
  if (text.length > 2 * title.length + NUMBER_MAX_LENGTH) return false;
  const [said, wanted] = [comparable(text), comparable(title)];
  const name = comparable(title.replace(NUMBER, ''));
  return (
    wanted !== '' &&
    (said === wanted || comparable(text.replace(NUMBER, '')) === wanted || (name !== '' && said === name))
  );
}

/** What it says, whatever stands between the words. */
export function comparable(text: string): string {
  return text.replace(/[\s·・:：.．、（）()]+/g, '').toLowerCase();
}
