/** Objects and arrays of a JSON comparison: each has a button before its first row, behind which the others fold away. */

import type { DiffJsonFold, DiffJsonNode } from '../../bridge/families/diff.ts';
import { element } from '../dom/element.ts';

/** Every row has the column, so values without a button begin at the same place. */
export function foldSlot(): HTMLElement {
  return element('span', { className: 'diff-json-fold-slot' });
}

/** `fold`: what is folded of the node; absent while it is open. */
export function addFoldButton(line: HTMLElement, node: DiffJsonNode, fold: DiffJsonFold | undefined): void {
  const { key, side } = node;
  line.classList.add('diff-json-node');
  Object.assign(line.dataset, { jsonPath: key, jsonSide: side, jsonFolded: fold ? '1' : '0' });
  const button = element(
    'button',
    {
      type: 'button',
      className: 'diff-json-fold',
      ariaExpanded: String(!fold),
      ariaLabel: fold ? '展开此节点' : '折叠此节点',
      title: fold ? '展开此节点（折叠只影响显示）' : '折叠此节点',
    },
    fold ? '▸' : '▾',
  );
  Object.assign(button.dataset, { jsonKey: key, jsonSide: side });
  line.querySelector('.diff-json-fold-slot')!.append(button);
  if (!fold) return;
  const { hidden, changed, added, removed } = fold;
  const changes = changed + added + removed;
  const words = changes > 0 ? `⟨${hidden} 行 · ${changes} 处改动⟩` : `⟨${hidden} 行⟩`;
  line.querySelector('.diff-line-body')!.append(element('span', { className: 'diff-json-sum' }, words));
}
