/** The bar in which a person looks for a text on both sides, or in the split layout on one of them. */

import type { FindSide } from '../../core/diff/find.ts';
import { createChoice } from '../dom/choice.ts';
import { element } from '../dom/element.ts';
import { withKeys } from '../shell/keys/names.ts';
import { createButton, createToggle } from './controls.ts';
import type { DiffSearchState } from './find.ts';
import type { DiffView } from './rows-view.ts';

export interface FindBar {
  readonly bar: HTMLElement;
  readonly isOpen: boolean;
  open(): void;
  close(): void;
  /** Runs the find at once, whatever was typed last. */
  search(): void;
  /** Goes to the next hit, or with −1 to the one before. False while the bar is closed. */
  seek(dir: 1 | -1): boolean;
  render(state: DiffSearchState): void;
}

const TYPING_PAUSE_MS = 220;

const SIDES: readonly (readonly [FindSide, string])[] = [
  ['both', '两侧'],
  ['a', '旧'],
  ['b', '新'],
];

/** The person's choice holds for the comparisons to come. */
let wasCaseSensitive = false;

export function createFindBar(view: DiffView): FindBar {
  const input = element('input', {
    id: 'diff-find-input',
    type: 'text',
    placeholder: withKeys('在两侧文本中查找（Enter 下一处，Shift+Enter 上一处）'),
    ariaLabel: '在两侧文本中查找',
    autocomplete: 'off',
    spellcheck: false,
  });
  const sides = createChoice('查找范围', SIDES, (side) => run(side as FindSide));
  sides.element.id = 'diff-find-side';
  sides.element.title = '查找范围：两侧 / 只搜旧文件 / 只搜新文件（左右分栏下可用）';
  for (const each of sides.element.querySelectorAll('button')) each.id = `diff-find-side-${each.value}`;
  sides.show('both');
  const caseButton = createToggle('diff-find-case', 'Aa', '区分大小写', (isOn) => {
    wasCaseSensitive = isOn;
    caseButton.ariaPressed = String(isOn);
    run();
  });
  caseButton.ariaPressed = String(wasCaseSensitive);
  const count = element('span', { id: 'diff-find-count', role: 'status' });
  const prev = createButton('diff-find-prev', '‹', withKeys('上一处命中（Shift+Enter / Shift+F3）'), () =>
    seek(-1),
  );
  const next = createButton('diff-find-next', '›', '下一处命中（Enter / F3）', () => seek(1));
  const bar = element(
    'div',
    { id: 'diff-find', className: 'ui', role: 'search', ariaLabel: '在对比中查找', hidden: true },
    element('label', { htmlFor: input.id }, '查找'),
    ...[input, sides.element, caseButton, count, prev, next],
    createButton('diff-find-close', '×', '关闭查找（Esc）', close),
  );
  let typing: ReturnType<typeof setTimeout> | undefined;

  /** `typing` stands for what was typed since the last find. */
  function stopWaiting(): void {
    clearTimeout(typing);
    typing = undefined;
  }

  function run(side: FindSide = view.find.state.side): void {
    stopWaiting();
    view.find.run(input.value, caseButton.ariaPressed === 'true', side);
  }

  function seek(dir: 1 | -1): boolean {
    return !bar.hidden && view.find.seek(dir);
  }

  function close(): void {
    if (bar.hidden) return;
    bar.hidden = true;
    stopWaiting();
    view.find.clear();
    view.relayout();
    view.list.host.focus({ preventScroll: true });
  }

  input.addEventListener('input', () => {
    stopWaiting();
    typing = setTimeout(run, TYPING_PAUSE_MS);
  });
  input.addEventListener('keydown', (press) => {
    if (press.isComposing || !['Enter', 'F3', 'Escape'].includes(press.key)) return;
    press.preventDefault();
    press.stopPropagation();
    if (press.key === 'Escape') close();
    // The first hits take the reader to the nearest one.
    else if (press.key === 'Enter' && typing !== undefined) run();
    else seek(press.shiftKey ? -1 : 1);
  });

  return {
    bar,
    get isOpen() {
      return !bar.hidden;
    },
    open() {
      if (bar.hidden) {
        bar.hidden = false;
        view.relayout();
      }
      input.focus();
      input.select();
    },
    close,
    search: () => run(),
    seek,
    render(state) {
      sides.show(state.side);
      prev.disabled = next.disabled = state.count === 0;
      const { text, title } = state.query === '' ? { text: '', title: '' } : findWords(state);
      count.textContent = text;
      count.title = title;
    },
  };
}

interface FindWords {
  readonly text: string;
  readonly title: string;
}

/** A count that may still grow, or was capped, says so. */
export function findWords(state: DiffSearchState): FindWords {
  const { count, current, done, scanned, rows, truncated, partial, limit, error, hit, caseSensitive } = state;
  if (error !== null) return { text: `查找失败：${error}`, title: error };
  const percent = rows > 0 ? Math.min(100, Math.round((scanned / rows) * 100)) : 0;
  const scanning = done ? '' : `扫描 ${percent}%`;
  if (count === 0) {
    return done
      ? { text: '无结果', title: '两侧文本里没有匹配的内容' }
      : { text: `尚无命中 · ${scanning}`, title: `已扫描 ${scanned} / ${rows} 行，仍在查找` };
  }
  const side = hit?.side === 'a' ? '旧' : '新';
  const line = hit?.line == null ? '' : `${side}第 ${hit.line} 行`;
  const place = current < 0 ? `${count} 处` : `第 ${current + 1}/${count} 处`;
  return {
    text: [
      line ? `${place}（${line}）` : place,
      scanning,
      truncated ? `只列前 ${count} 处` : '',
      partial ? `只扫描了前 ${scanned} 行（共 ${rows} 行）` : '',
    ]
      .filter(Boolean)
      .join(' · '),
    title: [
      line ? `当前命中：${line}（${side}文件）` : '',
      caseSensitive ? '区分大小写' : '不区分大小写',
      done ? '' : `仍在扫描：已扫 ${scanned} / ${rows} 行`,
      truncated ? `命中太多，只收集前 ${limit || count} 处` : '',
      partial ? `只扫描了前 ${scanned} 行，更靠后的命中未包含` : '',
    ]
      .filter(Boolean)
      .join('；'),
  };
}
