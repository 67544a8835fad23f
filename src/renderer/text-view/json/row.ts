/** Dresses a row of formatted JSON: colours, and at the head of a node the button that folds it. */

import { foldSummary } from '../../../core/json/folded-view.ts';
import { drawRuns } from '../long-lines.ts';
import type { ExpandedLine } from '../numberings.ts';
import type { LineRun, TextSurface } from '../seams.ts';
import type { RowDraft } from '../shown-rows.ts';
import { piecesOfLine } from './pieces.ts';

/** What a row shows beyond its text. */
export interface JsonRow {
  readonly line: ExpandedLine;
  /** Nesting level; absent when it isn't known. */
  readonly depth?: number;
  readonly fold?: RowFold;
}

export interface RowFold {
  readonly collapsed: boolean;
  /** Lines that folding hides. */
  readonly hidden: number;
  readonly toggle: () => void;
}

/** Returns the cell between line number and body. */
export function drawJsonRow(view: TextSurface, draft: RowDraft, { line, depth, fold }: JsonRow): HTMLElement {
  const { element, body } = draft;
  element.classList.add('json-line');
  if (depth !== undefined) element.dataset.depth = String(depth);
  drawText(view, draft);
  const gutter = document.createElement('span');
  gutter.className = 'json-fold-gutter';
  if (!fold) return gutter;

  element.classList.add('json-foldable');
  element.dataset.folded = fold.collapsed ? 'on' : 'off';
  element.dataset.foldHidden = String(fold.hidden);
  gutter.append(foldButton(view, line, fold));
  if (fold.collapsed) {
    const summary = document.createElement('span');
    summary.className = 'json-fold-sum';
    summary.textContent = ` ${foldSummary(fold.hidden)}`;
    body.append(summary);
  }
  return gutter;
}

/** Draws only the part of a very long line around the viewport, as every other mode does. */
function drawText(view: TextSurface, { body, text, row, append }: RowDraft): void {
  const pieces = piecesOfLine(text);
  const draw = (parent: HTMLElement, { from, to }: LineRun) => {
    let at = 0;
    for (const piece of pieces) {
      const start = Math.max(at, from);
      const part = piece.text.slice(start - at, Math.max(0, to - at));
      at += piece.text.length;
      if (part === '') continue;
      const span = document.createElement('span');
      if (piece.className) span.className = piece.className;
      append(span, part, start);
      parent.append(span);
    }
  };
  drawRuns(view, body, text, row, draw);
}

function foldButton({ list }: TextSurface, line: ExpandedLine, fold: RowFold): HTMLElement {
  const button = document.createElement('button');
  const action = fold.collapsed ? '展开' : '折叠';
  button.type = 'button';
  button.className = 'json-fold-toggle';
  button.ariaExpanded = String(!fold.collapsed);
  button.ariaLabel = `${action}第 ${line + 1} 行`;
  button.title = `${action}此节点（Enter 或空格）`;
  // Nobody else may take the press for a click into the text, or for a key that turns the page.
  const toggle = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    fold.toggle();
  };
  button.addEventListener('click', toggle);
  button.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    toggle(event);
    // The rows are new ones, and so is the button: the next press belongs to the same node.
    const again = list.win.querySelector<HTMLElement>(`[data-line="${line + 1}"] .json-fold-toggle`);
    again?.focus({ preventScroll: true });
  });
  return button;
}
