/** Readers show a chapter's title themselves. What stands at its head and says the same isn't shown a second time. */

import type { ParagraphLook } from '../../core/book/document.ts';
import type { Block } from './blocks.ts';
import { cutNumber, isNumber, isSameNumber } from './chapter-number.ts';

export function isHeading({ kind }: Block): boolean {
  return kind === 'h2' || kind === 'h3';
}

/** A picture may stand before it. */
export function beginsWithHeading(blocks: readonly Block[]): boolean {
  const first = blocks.find(({ kind }) => kind !== 'fig');
  return first !== undefined && isHeading(first);
}

/** Every paragraph stays, and only headings go. The looks tell which ones are drawn as the title and above it. */
export function withoutRepeatedTitle(blocks: readonly Block[], title: string): readonly Block[] {
  if (!comparable(title)) return blocks;
  const { rest, removed, above } = withoutLeadingTitle(blocks, title);
  const at = titleAt(rest, title, removed ? above : MAX_PASSED);
  const isAboveTitle = true;
  return rest.map((block, index) => {
    if (index === at) return { ...block, look: { ...block.look, ...titleLook(block.text, title, removed) } };
    const isAbove = index < (at < 0 ? above : at) && block.kind !== 'fig';
    return isAbove ? { ...block, look: { ...block.look, isAboveTitle } } : block;
  });
}

/** The headings that only repeat the title, or parts of it, go. */
function withoutLeadingTitle(blocks: readonly Block[], title: string) {
  const whole = comparable(title);
  const kept: Block[] = [];
  /** What the headings that go have said. */
  let removed = '';
  /** How many stand before these. */
  let above = 0;
  const next = blocks.findIndex((block) => {
    const text = isHeading(block) ? comparable(block.text) : '';
    if (text && whole.includes(text)) {
      if (!removed) above = kept.length;
      removed += text;
      return false;
    }
    if (!isShort(text) || kept.length === MAX_PASSED) return true;
    kept.push(block);
    return false;
  });
  return { rest: [...kept, ...(next < 0 ? [] : blocks.slice(next))], removed, above };
}

/** The paragraph that says the title, behind no more than so many that may stand above one. −1 for none. */
function titleAt(blocks: readonly Block[], title: string, most: number): number {
  let passed = 0;
  for (const [at, block] of blocks.entries()) {
    if (block.kind === 'fig' || block.isHidden) continue;
    if (block.look?.joins) break;
    if (saysTitle(block.text, title)) return at;
    const mayStandAbove = isHeading(block) ? isShort(comparable(block.text)) : isNumber(block.text);
    if (passed === most || !mayStandAbove) break;
    passed += 1;
  }
  return -1;
}

/** The number goes with the title, should only a heading have had it. */
function titleLook(text: string, title: string, removed: string): ParagraphLook {
  const { name } = cutNumber(title);
  const number = title.slice(0, title.length - name.length).trim();
  const isMissing = number !== '' && comparable(text) === comparable(name);
  return { isTitle: true, ...(isMissing && removed.includes(comparable(number)) && { number }) };
}

/** Short headings of another text, such as a part's number, may stand before the title. */
const MAX_PASSED = 2;
const PASSED_MAX_LENGTH = 12;
const isShort = (text: string) => text !== '' && text.length <= PASSED_MAX_LENGTH;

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
