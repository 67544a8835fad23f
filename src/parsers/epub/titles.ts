/** Readers show a chapter's title themselves. What stands at its head and says the same isn't shown a second time. */

import type { Block } from './blocks.ts';
import { cutNumber, isSameNumber } from './chapter-number.ts';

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

const NUMBER_MAX_LENGTH = 40;

/** Whether a text says the title, also where only one has a number, or both write the same one differently. */
function saysTitle(text: string, title: string): boolean {
  if (text.length > 2 * title.length + NUMBER_MAX_LENGTH) return false;
  const [said, wanted] = [comparable(text), comparable(title)];
  const [one, other] = [cutNumber(text), cutNumber(title)];
  const [saidName, wantedName] = [comparable(one.name), comparable(other.name)];
  if (said === wanted || saidName === wanted) return wanted !== '';
  // A bare number under 第一章 is that of its first section.
  if (wantedName === '' && one.unit !== other.unit) return false;
  return (wantedName !== '' && said === wantedName) || (saidName === wantedName && isSameNumber(one, other));
}

/** What it says, whatever stands between the words. */
export function comparable(text: string): string {
  return text.replace(/[\s·・:：.．、（）()]+/g, '').toLowerCase();
}
