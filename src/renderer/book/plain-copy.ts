/**
 * Copies what only the look of a page keeps apart: the cells of a table's row get a tab between them, and struck words are
 * said to be so. The browser's own copy would join their numbers, and leave out the parts of a long document that aren't on
 * the page. All other text is left to the browser.
 */

import type { TextStretch } from '../../core/book/document.ts';
import { tellStruckWords } from '../../core/book/struck-words.ts';
import { textOffsetOf } from '../fog/hit.ts';

const LINES = 'h2, .heading-line, .one-line, p:not(.one-line > p)';
const CELLS = '.next-cell, .empty-cell';
/** Holds the blank between two cells. */
const GAP = '.gap';
const UNSEEN = '[hidden], rp';
const STRUCK = 's';
const IN_TABLE = '.in-table';
const IN_PAGES = '[data-flow="paged"] *';

export function wirePlainCopy(content: HTMLElement): void {
  document.addEventListener('copy', (event) => {
    const selection = document.getSelection();
    if (event.defaultPrevented || !selection || selection.isCollapsed) return;
    const selected = selection.getRangeAt(0).cloneRange();
    if (!content.contains(selected.commonAncestorContainer)) return;
    // In pages, the browser sees nothing of the other parts.
    const hasParts = selected.commonAncestorContainer === content && content.matches(IN_PAGES);
    if (!hasParts && !content.querySelector(`${CELLS}, ${GAP}, ${STRUCK}`)) return;
    takeEmptyCells(selected);
    const contents = selected.cloneContents();
    const text = textOf(contents, lineOf(selected.commonAncestorContainer) !== null);
    // Who selects nothing but struck words wants these.
    if (!hasParts && !text.includes('\t') && !contents.querySelector(STRUCK)) return;
    event.preventDefault();
    event.clipboardData?.setData('text/plain', text);
  });
}

/** Those before the first character of a line: who selects that selects the line from its beginning on. */
function takeEmptyCells(selected: Range): void {
  const { startContainer, startOffset, endContainer } = selected;
  const line = lineOf(startContainer);
  if (!line || textOffsetOf(line, startContainer, startOffset) !== 0) return;
  const cell = startContainer.parentElement?.closest('p');
  if (!cell?.contains(endContainer)) selected.setStart(line, 0);
}

const lineOf = (node: Node) =>
  (node instanceof Element ? node : node.parentElement)?.closest('.flow > *') ?? null;

/** Each line of the page that a paragraph or a break begins is one of the text. No tab stands there but those between cells. */
function textOf(contents: DocumentFragment, isInLine: boolean): string {
  const nodes = document.createTreeWalker(contents);
  const struck: TextStretch[] = [];
  let text = '';
  /** To look at the end of the text would copy all of it, once for each paragraph. */
  let beginsLine = true;
  let line: Element | null = null;
  const add = (piece: string) => {
    text += piece;
    if (piece) beginsLine = piece.endsWith('\n');
  };
  while (nodes.nextNode()) {
    const node = nodes.currentNode;
    if (node instanceof Text) {
      const { parentElement: parent, data } = node;
      const start = text.length;
      if (parent?.closest(GAP)) add('\t');
      else if (!parent?.closest(UNSEEN)) add(data.replace(/[ \t\r\n]+/g, ' '));
      if (parent?.closest(STRUCK)) struck.push({ start, end: text.length });
    } else if (node instanceof Element) {
      if (!isInLine && node.matches(LINES)) {
        if (!beginsLine) add(line && areApart(line, node) ? '\n\n' : '\n');
        line = node;
      }
      if (node.matches('br')) add('\n');
      // The first one that is selected has no cell before it.
      if (node.matches('.empty-cell') || (text && node.matches('.next-cell'))) add('\t');
    }
  }
  return tellStruckWords(text, struck)
    .replace(/ *\n */g, '\n')
    .trimEnd();
}

/** Behind a paragraph stands a blank line, as the browser copies it, but none beside the rows of a table. */
const areApart = (line: Element, next: Element) =>
  line.matches('p') && !line.matches(IN_TABLE) && !next.matches(IN_TABLE);
