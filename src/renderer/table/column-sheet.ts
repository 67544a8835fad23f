/**
 * Why a column shows as it does, layer by layer, and the way to put each right: encoding, header, declared type, the shape of
 * its values, their display. What a person settles is kept beside the tables.
 */

import type { CandidateItem, ColumnDescription } from '../../table/describe.ts';
import { type ColumnSpec, specName } from '../../table/grammar.ts';
import type { FileSettings } from '../../table/profile.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { sentenceOf } from './decisions.ts';
import { columnKey, isHeaderLine, type OpenTable, specOf } from './open-table.ts';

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
const DELIMITERS: Readonly<Record<string, string>> = {
  ',': '逗号',
  ';': '分号',
  '\t': '制表符',
  '|': '竖线',
};
const MOST_HEADER_ROWS = 20;
const MOST_OTHERS = 12;

function specLabel(spec: ColumnSpec | null): string {
  if (!spec) return '—';
  if (spec.k !== 'decode') return KINDS[spec.k];
  return `解码(${spec.codec})${spec.inner ? `<${specLabel(spec.inner)}>` : ''}`;
}

function conflictsWithDeclared(declared: string, spec: ColumnSpec): boolean {
  return /\[\]|array|list/i.test(declared) !== ['list', 'tuple', 'pair'].includes(spec.k);
}

function formatParsed(value: unknown, depth = 0): string {
  if (value === undefined || value === null) return '';
  if (Array.isArray(value)) {
    return value.map((item) => formatParsed(item, depth + 1)).join(depth === 0 ? ' ; ' : '|');
  }
  if (typeof value !== 'object') return String(value);
  const entries = Object.entries(value).map(([name, each]) => `${name}:${formatParsed(each, depth + 1)}`);
  return entries.join('|') || '{}';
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
  const sheet = element('div', { id: 'head-popover', className: 'ui table-sheet', popover: 'manual' });
  sheet.dataset.wheelOwner = '';
  document.body.append(sheet);
  const popover = createPopover(sheet);
  const { koviReader, showStatus, dialogs } = page;
  const { textView } = page.text;

  /** Keeps a decision, and shows the table as it is read from now on. */
  async function decide(
    question: Promise<{ readonly error?: string | undefined }>,
    done: string,
  ): Promise<void> {
    const { error } = await question.catch((fault: Error) => ({ error: fault.message }));
    if (error !== undefined) {
      showStatus(`保存失败：${sentenceOf(error)}`);
      return;
    }
    popover.close();
    await current.describeAgain();
    showStatus(done);
  }

  function applyFileSetting(table: OpenTable, patch: FileSettings): void {
    void decide(
      koviReader.table.setFileSetting(table.file.path, patch),
      '已保存到本目录的 .kovi-reader/csv.json，下次打开仍生效',
    );
  }

  async function askNumber(message: string, now: number, most: number): Promise<number | null> {
    const answer = await dialogs.showPrompt(message, String(now));
    if (answer === null) return null;
    const number = Number(answer);
    if (answer.trim() !== '' && Number.isInteger(number) && number >= 0 && number <= most) return number;
    await dialogs.showAlert(`请输入 0–${most} 之间的整数`);
    return null;
  }

  async function fixHeader(table: OpenTable): Promise<void> {
    const { headerDepth } = table.description;
    const question = `表头占几行？（当前 ${headerDepth} 行）\n改完所有列的名字与类型都会重新解析。`;
    const headerRows = await askNumber(question, headerDepth, MOST_HEADER_ROWS);
    if (headerRows !== null) applyFileSetting(table, { headerRows });
  }

  async function fixTypeRow(table: OpenTable): Promise<void> {
    const { typeRowIndex, headerDepth } = table.description;
    const now = typeRowIndex === null ? 0 : typeRowIndex + 1;
    const question = `类型写在表头的第几行？（当前 ${now || '无'}）\n填 0 表示这个文件没有类型行。`;
    const answer = await askNumber(question, now, Math.max(1, headerDepth));
    if (answer !== null) applyFileSetting(table, { typeRow: answer === 0 ? null : answer - 1 });
  }

  async function fixDelimiter(table: OpenTable): Promise<void> {
    // What is unsaved was written for cells as they are cut now.
    if (table.edits.pending.size > 0) {
      showStatus('有未保存的单元格，请先保存或撤销，再改分隔符');
      return;
    }
    const names = Object.entries(DELIMITERS).map(([sign, name]) =>
      sign === '\t' ? `\\t ${name}` : `${sign} ${name}`,
    );
    const { delim: now } = table.description;
    const answer = await dialogs.showPrompt(
      `各列用什么字符分隔？（${names.join('、')}）`,
      now === '\t' ? '\\t' : now,
    );
    const delim = answer === '\\t' ? '\t' : answer;
    if (delim === null || delim === now) return;
    if (delim.length === 1 && !/["\r\n]/.test(delim)) applyFileSetting(table, { delim });
    else await dialogs.showAlert('请输入一个字符，引号与换行除外');
  }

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

  /** Of the rows that show. */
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
        act: () => void fixDelimiter(table),
      }),
      row('表头', `${headerDepth} 行`, `推断${percent}`, headerConfidence < 0.8 ? 'guess' : '', {
        title: '表头占几行。改了之后所有列的名字会跟着变',
        act: () => void fixHeader(table),
      }),
      ...(headerReason ? [paragraph('hp-note', headerReason)] : []),
      row('声明类型', declared || '（无类型行）', declared && `读自第 ${(typeRowIndex ?? 0) + 1} 行`, '', {
        title: '类型写在表头的第几行',
        act: () => void fixTypeRow(table),
      }),
      row('实际形状', spec ? specLabel(spec) : '未识别出结构', shapeSource, shapeClass, {
        label: '换一个',
        title: '看看这列还能怎么解析',
        act: () => void openCandidates(table, col, candidates),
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

  // How else the column could be read

  async function openCandidates(table: OpenTable, col: number, place: HTMLElement): Promise<void> {
    const group = (textContent: string) => element('p', { className: 'hp-cand-group', textContent });
    place.replaceChildren(group('正在分析…'));
    const { path } = table.file;
    const column = columnKey(table, col);
    const menu = await koviReader.table
      .candidates(path, column)
      .catch((error: Error) => ({ error: error.message }));
    if (menu.error !== undefined) {
      place.replaceChildren(group(menu.error || '取不到候选'));
      return;
    }
    const now = specName(specOf(table, col));
    const itemOf = (item: CandidateItem) =>
      candidateButton(item, item.name === now, () => {
        void decide(
          koviReader.table.confirmSpec(path, column, item.spec),
          `已记住：${column} 按「${item.name}」解析`,
        );
      });
    const recommended = new Set(menu.recommended.map(({ name }) => name));
    const others = menu.compatible.filter(({ name }) => !recommended.has(name)).slice(0, MOST_OTHERS);
    const asItIs = element(
      'button',
      { type: 'button', className: 'hp-cand' },
      element('span', { className: 'hp-cand-preview', textContent: '按原样显示，不做任何解析' }),
      element('span', { className: 'hp-cand-name', textContent: '这列不是结构化的 —— 永久记住' }),
    );
    asItIs.addEventListener('click', () => {
      void decide(koviReader.table.negate(path, column), `已记住：${column} 按原样显示`);
    });
    place.replaceChildren(
      ...(recommended.size > 0
        ? [group(`推荐（${recommended.size}）`), ...menu.recommended.map(itemOf)]
        : []),
      ...(others.length > 0 ? [group('其他能解析的'), ...others.map(itemOf)] : []),
      group('都不对？'),
      asItIs,
    );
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

function candidateButton(item: CandidateItem, isCurrent: boolean, choose: () => void): HTMLElement {
  const { name, preview, failCount, total } = item;
  const shown = preview.find(({ ok }) => ok) ?? preview[0];
  const text = shown ? `${shown.raw} → ${shown.ok ? formatParsed(shown.out) : '解不出'}` : '（无样例）';
  const button = element(
    'button',
    { type: 'button', className: 'hp-cand' },
    element('span', { className: 'hp-cand-preview', textContent: text }),
    element('span', { className: 'hp-cand-name', textContent: isCurrent ? `${name}（当前）` : name }),
  );
  button.classList.toggle('current', isCurrent);
  if (failCount > 0) {
    const textContent = `⚠ ${failCount}/${total} 行将无法解析`;
    button.append(element('span', { className: 'hp-cand-cost', textContent }));
  }
  button.addEventListener('click', choose);
  return button;
}
