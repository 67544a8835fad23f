/**
 * Why a column shows as it does, layer by layer, and the way to put each right: encoding, header, declared type, the shape of
 * its values, their display. What a person settles is kept beside the tables.
 */

import type { ColumnDescription } from '../../table/describe.ts';
import type { ColumnSpec } from '../../table/grammar.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { DELIMITERS, Decisions } from './decisions.ts';
import { columnKey, isHeaderLine, type OpenTable, specOf } from './open-table.ts';
import { showOtherShapes } from './other-shapes.ts';

export interface ColumnSheet {
  /** At the column's head; closes when it is open there. */
  openAt(head: HTMLElement): void;
  /** For what belongs to no column of the table. */
  openCentred(...content: readonly HTMLElement[]): void;
  close(): void;
  isOpen(): boolean;
}

interface Fix {
  readonly label?: string;
  readonly title: string;
  act(): void;
}

const ENCODING_SOURCES = {
  bom: '文件声明',
  content: '按内容判定',
  guess: '推断',
  profile: '档案指定',
  user: '你指定的',
} as const;

const KINDS = { atom: '标量', list: '列表', tuple: '元组', pair: '键值对', raw: '原文' } as const;

function specLabel(spec: ColumnSpec | null): string {
  if (!spec) return '—';
  if (spec.k !== 'decode') return KINDS[spec.k];
  return `解码(${spec.codec})${spec.inner ? `<${specLabel(spec.inner)}>` : ''}`;
}

function conflictsWithDeclared(declared: string, spec: ColumnSpec): boolean {
  return /\[\]|array|list/i.test(declared) !== ['list', 'tuple', 'pair'].includes(spec.k);
}

function sourceOfShape(column: ColumnDescription | undefined): readonly [text: string, className: string] {
  if (column?.confirmed) return ['你确认过', 'confirmed'];
  if (column?.verdict === 'tentative') return ['推断（不确定）', 'weak'];
  return [column?.spec ? '推断' : '', 'guess'];
}

const paragraph = (className: string, textContent: string) => element('p', { className, textContent });

function row(label: string, value: string, source = '', sourceClass = '', fix?: Fix): HTMLElement {
  const tail = element('span', { className: 'hp-tail' });
  if (source) tail.append(element('span', { className: `hp-src ${sourceClass}`, textContent: source }));
  if (fix) {
    const { label: text = '改', title } = fix;
    const button = element('button', { type: 'button', className: 'hp-fix', textContent: text, title });
    button.addEventListener('click', fix.act);
    tail.append(button);
  }
  return element(
    'div',
    { className: 'hp-row' },
    element('span', { className: 'hp-k', textContent: label }),
    element('span', { className: 'hp-v', textContent: value }),
    tail,
  );
}

export function createColumnSheet(page: TablePage, current: CurrentTable): ColumnSheet {
  const sheet = element('div', {
    id: 'head-popover',
    className: 'ui table-sheet',
    popover: 'manual',
    role: 'dialog',
    ariaLabel: '列的详情',
  });
  sheet.dataset.wheelOwner = '';
  document.body.append(sheet);
  const popover = createPopover(sheet);
  const decisions = new Decisions(page, current, popover.close);
  const { koviReader } = page;
  const { textView } = page.text;

  /** The status line has the choice of encodings. */
  function encodingFix(): Fix | undefined {
    const button = page.elements['text-encoding'];
    if (button.disabled) return undefined;
    return {
      title: '换一个编码重新读这个文件',
      act() {
        popover.close();
        button.click();
      },
    };
  }

  function displayRow(spec: ColumnSpec | null): HTMLElement {
    const structure = textView.options.cellStructure ?? 'off';
    const collapsible = spec !== null && spec.k !== 'atom' && spec.k !== 'raw';
    const textOf = () => {
      if (!spec) return '原样文本（未识别出结构）';
      if (structure === 'off') return '原样文本（单元格结构已关闭）';
      if (!collapsible) return '原样文本（标量，无需折叠）';
      return structure === 'expand' ? '折叠为摘要（可展开）' : '折叠为摘要';
    };
    const fix: Fix = {
      label: structure === 'off' ? '开折叠' : '关折叠',
      title: '折叠只改显示，不动文件',
      act() {
        popover.close();
        page.options.changeOption('cellStructure', structure === 'off' ? 'expand' : 'off');
      },
    };
    return row('展示', textOf(), '当前选项', '', collapsible ? fix : undefined);
  }

  /** Up to three different values of a column, from the rows that show. */
  function samplesOf(table: OpenTable, col: number): string[] {
    const cells = textView.host.querySelectorAll<HTMLElement>(`.line .cell[data-col="${col}"]`);
    const texts = [...cells].flatMap((cell) => {
      const line = textView.originalLineOf(Number(cell.closest<HTMLElement>('.line')!.dataset.lineNo));
      const text = (cell.dataset.raw ?? cell.textContent).trim();
      return text === '' || isHeaderLine(table, line) ? [] : text;
    });
    return [...new Set(texts)].slice(0, 3);
  }

  function contentOf(table: OpenTable, col: number): readonly HTMLElement[] {
    const { description } = table;
    const { encoding, encodingConfidence, headerDepth, headerConfidence, headerReason, typeRowIndex } =
      description;
    const column = description.columns[col];
    const spec = specOf(table, col);
    const declared = description.declaredTypes[col] ?? '';
    const candidates = element('div', { className: 'hp-cands' });
    const [shapeSource, shapeClass] = sourceOfShape(column);
    const samples = samplesOf(table, col);
    const percent = headerConfidence > 0 ? ` ${Math.round(100 * headerConfidence)}%` : '';
    return [
      element('h2', { className: 'hp-title', textContent: columnKey(table, col) }),
      paragraph('hp-sub', `第 ${col + 1} 列 · ${description.file}`),
      row(
        '编码',
        encoding,
        ENCODING_SOURCES[encodingConfidence],
        encodingConfidence === 'guess' ? 'guess' : '',
        encodingFix(),
      ),
      row('分隔符', DELIMITERS[description.delim] ?? description.delim, '', '', {
        title: '各列用什么字符分隔',
        act: () => void decisions.chooseDelimiter(table),
      }),
      row('表头', `${headerDepth} 行`, `推断${percent}`, headerConfidence < 0.8 ? 'guess' : '', {
        title: '表头占几行。改了之后所有列的名字会跟着变',
        act: () => void decisions.chooseHeader(table),
      }),
      ...(headerReason ? [paragraph('hp-note', headerReason)] : []),
      row('声明类型', declared || '（无类型行）', declared && `读自第 ${(typeRowIndex ?? 0) + 1} 行`, '', {
        title: '类型写在表头的第几行',
        act: () => void decisions.chooseTypeRow(table),
      }),
      row('实际形状', spec ? specLabel(spec) : '未识别出结构', shapeSource, shapeClass, {
        label: '换一个',
        title: '看看这列还能怎么解析',
        act: () => void showOtherShapes(candidates, table, col, { koviReader, decisions }),
      }),
      ...(column?.verdict === 'tentative' ? [paragraph('hp-note', TENTATIVE)] : []),
      displayRow(spec),
      ...(declared && spec && conflictsWithDeclared(declared, spec)
        ? [paragraph('hp-conflict', `⚠ 声明是 ${declared}，实际数据是 ${specLabel(spec)} —— 以数据为准`)]
        : []),
      ...(samples.length > 0
        ? [
            element(
              'div',
              { className: 'hp-samples' },
              '本列数据样例：',
              ...samples.map((textContent) => element('code', { textContent })),
            ),
          ]
        : []),
      candidates,
    ];
  }

  return {
    close: popover.close,
    isOpen: () => popover.anchor !== null,
    openAt(head) {
      const table = current.shown;
      const isOpenHere = popover.anchor !== null && sheet.dataset.col === head.dataset.col;
      popover.close();
      if (!table || isOpenHere) return;
      sheet.dataset.col = head.dataset.col;
      sheet.classList.remove('centred');
      popover.open(head, ...contentOf(table, Number(head.dataset.col)));
    },
    openCentred(...content) {
      sheet.dataset.col = '';
      sheet.classList.add('centred');
      popover.open(page.elements['suggest-accept'], ...content);
    },
  };
}

const TENTATIVE =
  '这个结构拆得开，但拆出来的东西挑不出任何错值 —— 可能是真结构，也可能只是文本里恰好有这个字符。已不写入档案。';
