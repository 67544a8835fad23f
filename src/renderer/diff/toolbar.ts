/**
 * The bar over a comparison: which files it is about, what it has come to, the way from change to change, and how the pair
 * is compared and shown. The controls keep nothing: what they say comes from the result and from the view.
 */

import type { DiffChange, DiffMode, DiffPair, DiffSide, DiffSummary } from '../../bridge/families/diff.ts';
import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import { encodingBadgeText } from '../../core/text/encodings.ts';
import { optionSpec } from '../../core/view/display-options.ts';
import { valueLabel } from '../../core/view/option-rules.ts';
import { element } from '../dom/element.ts';
import { lastPartOf, shortenableName } from '../shell/file-name.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { ChangePosition } from './changes.ts';
import { createButton, createToggle } from './controls.ts';
import { differingFolders } from './folder-names.ts';
import { DIFF_MODE_LABEL, diffNotes, diffSummaryText, noteText } from './summary.ts';

/**
 * What the bar asks of its owner. A press changes neither the stored result nor the stored
 * position; those change only when the owner calls back through showResult and showPosition.
 */
export interface ToolbarActions {
  swap(): void;
  reload(): void;
  /** `doing`: what is said meanwhile. */
  compareAgain(change: DiffChange, doing: string): void;
  openEncoding(side: DiffSide, anchor: HTMLElement): void;
  seekChange(dir: 1 | -1): void;
  setOnlyDifferences(on: boolean, context: number): void;
  setSplit(on: boolean): void;
  leave(): void;
}

export interface Toolbar {
  readonly bar: HTMLElement;
  /** `leftOut`: what the window has of the files beyond what was compared. */
  showResult(summary: DiffSummary, leftOut: readonly string[]): void;
  showPosition(position: ChangePosition | null): void;
  /** Shows a text in place of the position, for a moment. */
  say(text: string): void;
  /** What the view shows now. */
  showView(view: { readonly isOnlyDifferences: boolean; readonly isSplit: boolean }): void;
}

/**
 * How long a said text keeps the position from being drawn, in milliseconds.
 */
const SAID_MS = 1_600;

/**
 * The order here is the order of the buttons. The last text of each entry goes to compareAgain, to
 * be said while that mode is computed.
 */
const MODES: readonly (readonly [mode: DiffMode, label: string, title: string, doing: string])[] = [
  ['table', '表格', '按单元格对比：按主键对齐两张表，只标变了的格', '正在按单元格重算…'],
  ['json', 'JSON', '按 JSON 对比：两侧都解析成功时，忽略缩进与键序，只比较键值与结构', '正在按 JSON 重算…'],
  [
    'text',
    '按行',
    '按行对比：把两侧当纯文本逐行对齐（JSON 解析不了时的兜底，看到的是原文）',
    '正在按行重算…',
  ],
];

export function createToolbar({ pathA, pathB }: DiffPair, actions: ToolbarActions): Toolbar {
  // Null until the first showResult. The mode buttons compare themselves with it, and drawPosition
  // leaves the place blank without it.
  let summary: DiffSummary | null = null;
  let position: ChangePosition | null = null;
  // Set exactly while a said text stands in the place of the position; drawPosition takes
  // undefined as leave to write there.
  let saying: ReturnType<typeof setTimeout> | undefined;

  const text = (id: string, content = '', title = '') => element('span', { id, title }, content);
  const select = (id: string, title: string, options: readonly HTMLOptionElement[], choose: () => void) => {
    const made = element('select', { id, title }, ...options);
    made.addEventListener('change', choose);
    return made;
  };
  const labelled = (id: string, name: string, ...controls: readonly HTMLElement[]) =>
    element('label', { id }, name, ...controls);
  // The id has to be one that optionSpec knows: the assertion hides a missing one from the
  // compiler, and reading its values would then throw while the bar is built.
  const optionsOf = (id: string) =>
    optionSpec(id)!.values.map((value) => new Option(valueLabel(id, value), value));

  // Each chip hands itself over as the anchor. Its handler reads `encodings` only when pressed, by
  // which time the constant has been filled.
  const encodings = {
    a: createButton('diff-enc-a', '', '', () => actions.openEncoding('a', encodings.a)),
    b: createButton('diff-enc-b', '', '', () => actions.openEncoding('b', encodings.b)),
  };
  const reload = createButton(
    'diff-reload',
    '↻',
    withKeys('重新读取两侧文件并重算（Ctrl+R）'),
    actions.reload,
  );
  reload.ariaLabel = '重新对比';
  const modeLabel = element('span', { id: 'diff-mode-label', role: 'status' });
  const modes = MODES.map(([mode, label, title, doing]) => {
    // Pressing the mode that is already shown starts no new comparison. Before the first result no
    // mode counts as shown, but the switch is hidden until then.
    const choose = () => {
      if (summary?.mode !== mode) actions.compareAgain({ mode }, doing);
    };
    return [mode, createToggle(`diff-mode-${mode}`, label, title, choose)] as const;
  });
  const modeSwitch = element(
    'div',
    { id: 'diff-mode-switch', className: 'choice', role: 'group', ariaLabel: '对比方式' },
    ...modes.map(([, each]) => each),
  );
  const words = text('diff-summary');
  const beside = text('diff-notes');
  const prev = createButton('diff-prev', '‹', '上一处改动（p）', () => actions.seekChange(-1));
  const next = createButton('diff-next', '›', '下一处改动（n）', () => actions.seekChange(1));
  const place = element('span', { id: 'diff-pos', role: 'status' });

  // Starts without options; showKeys fills it from each result. Setting its value from code fires
  // no change event, so showing a result never asks for another comparison.
  const keys = select('diff-key-select', '选择用于对齐两张表的主键列', [], () =>
    actions.compareAgain({ keyColumnName: keys.value }, '正在按新主键重算…'),
  );
  const keyHint = text('diff-key-hint');
  const ignore = select(
    'diff-ignore-select',
    '忽略全部空白 / 大小写后重新对齐（与 git diff -w 同口径：去掉所有空白，不是只忽略行尾）',
    optionsOf('diffIgnore'),
    () => actions.compareAgain({ ignore: ignore.value as DiffSummary['ignore'] }, '正在按新规则重算…'),
  );
  const compare = select(
    'diff-compare-select',
    '表格单元格的比较方式：语义 / 逐字节',
    optionsOf('diffCompare'),
    () => actions.compareAgain({ compare: compare.value as DiffSummary['compare'] }, '正在按新比较方式重算…'),
  );

  // Reads `context`, which is declared further down; that works because it runs only on a press or
  // a choice. The number of lines goes along even when the view is switched off.
  const showOnly = (on: boolean) => actions.setOnlyDifferences(on, Number(context.value));
  const only = createToggle(
    'diff-only-toggle',
    '只看差异',
    '只显示改动行及其上下文，隐藏大段相同内容',
    showOnly,
  );
  // Choosing a number of lines also asks for the differences alone, so the handler passes true
  // without looking at the toggle.
  const context = select(
    'diff-context-select',
    '每处改动上下保留几行相同内容',
    optionSpec('diffContext')!.values.map((value) => new Option(value, value)),
    () => showOnly(true),
  );
  const contextLabel = labelled('diff-context-label', '±', context);
  const split = createToggle(
    'diff-layout-toggle',
    '左右分栏',
    '左右分栏：左旧右新，同一行左右对照',
    actions.setSplit,
  );

  const bar = element(
    'div',
    { id: 'diff-toolbar', className: 'ui', role: 'toolbar', ariaLabel: '对比工具条' },
    element(
      'span',
      { id: 'diff-pair', title: `旧：${pathA}\n新：${pathB}` },
      ...[shortenableName(lastPartOf(pathA)), ' → ', shortenableName(lastPartOf(pathB))],
    ),
    text('diff-folders', differingFolders(pathA, pathB)?.join(' → ')),
    element('span', { id: 'diff-enc', role: 'group', ariaLabel: '两侧文件编码' }, encodings.a, encodings.b),
    createButton('diff-swap', '⇄', '交换两侧（旧 ↔ 新）', actions.swap),
    reload,
    ...[modeLabel, modeSwitch, words, beside],
    element('span', { className: 'diff-steps' }, prev, place, next),
    labelled('diff-key-label', '主键', keys, keyHint),
    labelled('diff-ignore-label', '忽略', ignore),
    labelled('diff-compare-label', '比较', compare),
    element(
      'span',
      { className: 'diff-showing' },
      ...[only, contextLabel, split],
      createButton('diff-close', '×', '关闭对比（Esc）', actions.leave),
    ),
  );

  // Without encoding info the chip is only hidden and keeps its old text. An encoding that can't
  // be opened outranks a guessed one: the chip then gets `warn` and not `guessed`, though its
  // title may still say both.
  function showEncoding(side: DiffSide, info: EncodingInfo | null): void {
    const name = side === 'a' ? '旧' : '新';
    const chip = encodings[side];
    chip.hidden = info === null;
    if (!info) return;
    const isUnreadable = !info.detectedSupported;
    const isGuessed = info.confidence === 'guess';
    const heading = `${name}文件编码：${info.label}`;
    chip.textContent = `${name} ${encodingBadgeText(info, isUnreadable)}`;
    chip.classList.toggle('guessed', isGuessed && !isUnreadable);
    chip.classList.toggle('warn', isUnreadable);
    // Parts that don't apply are empty and fall out before joining, so no separator is left
    // dangling. A reason that merely repeats the heading is dropped too.
    chip.title = [
      heading,
      isGuessed ? '按内容推断，可能不准' : '',
      isUnreadable ? info.detectedReason || `文件头识别为 ${info.detectedId}，本应用不能按它打开` : '',
      info.reason === heading ? '' : info.reason,
      info.searchSlow ? info.searchHint : '',
    ]
      .filter(Boolean)
      .join('　·　');
  }

  /** Only a column that both tables have can tell their rows apart. */
  function showKeys({ mode, columns, key }: DiffSummary): void {
    // Columns of one side only, and those without a name, yield an empty list and vanish. With a
    // common "id" and an "age" on one side, just "id" can be chosen.
    const names = columns.order.flatMap(({ status, name }) => (status === 'common' && name ? name : []));
    keys.replaceChildren(...(mode === 'table' ? names : []).map((name) => new Option(name, name)));
    // Has to follow the filling of the options, since a select takes only a value that it holds;
    // with any other, nothing is chosen.
    keys.value = key.name ?? '';
    keys.disabled = keys.options.length === 0;
    // Only a table can lack a key. In the other modes the bar is marked as reliable and the hint
    // stays empty, whatever the result says of its key.
    const isMissing = mode === 'table' && !key.reliable;
    bar.dataset.keyReliable = String(!isMissing);
    keyHint.textContent = isMissing ? '未自动识别可靠主键（按位置对齐），可手动选择一列' : '';
  }

  // The arrows follow the position at once, even while a text is being said; the words wait for
  // that text to go. Both no position and a total of 0 disable the arrows.
  function drawPosition(): void {
    prev.disabled = next.disabled = !position?.total;
    if (saying !== undefined) return;
    place.classList.remove('flash');
    const [words, title] = summary ? positionWords(position) : ['', ''];
    // It is drawn with every frame of scrolling, and read out when it changes.
    if (place.textContent !== words) place.textContent = words;
    place.title = title;
  }

  // Until a first result comes, the chips and the mode switch are hidden and the arrows disabled.
  showEncoding('a', null);
  showEncoding('b', null);
  modeSwitch.hidden = true;
  contextLabel.hidden = true;
  drawPosition();

  return {
    bar,
    showResult(result, leftOut) {
      summary = result;
      const { mode, allowedModes } = result;
      bar.dataset.diffMode = mode;
      modeLabel.textContent = DIFF_MODE_LABEL[mode];
      // Relies on the summary being joined with this same separator. "A · B · C" becomes a bold
      // "A" followed by " · B · C"; a summary without a separator is bold as a whole.
      const [counts, ...notes] = diffSummaryText(result).split(' · ');
      words.replaceChildren(element('b', {}, counts!), ...notes.map((note) => ` · ${note}`));
      // The line shows the short form of each note, the title the same notes with every name. What
      // was left out of the comparison comes first in both.
      const unseen = diffNotes(result);
      const whole = unseen.map(([label, ...names]) => `${label}：${names.join('、')}`);
      beside.textContent = [...leftOut, ...unseen.map(noteText)].join(' · ');
      beside.title = [...leftOut, ...whole].join('\n');
      // The selects take what the result was really computed with, which may differ from what was
      // last chosen in them.
      ignore.value = result.ignore;
      compare.value = result.compare;
      for (const [each, control] of modes) {
        control.hidden = !allowedModes.includes(each);
        control.ariaPressed = String(each === mode);
        control.classList.toggle('on', each === mode);
      }
      // Counts the buttons the loop above has left visible, so it has to come after it. With one
      // allowed mode there is nothing to choose and the whole switch goes.
      modeSwitch.hidden = modes.filter(([, { hidden }]) => !hidden).length < 2;
      showEncoding('a', result.encodingA);
      showEncoding('b', result.encodingB);
      showKeys(result);
    },
    showPosition(now) {
      position = now;
      drawPosition();
    },
    say(message) {
      // Without this the timer of an earlier text would end a later one too soon: after calls at 0
      // and 1000 ms, the second stands until 2600 and not 1600.
      clearTimeout(saying);
      place.textContent = message;
      place.classList.add('flash');
      // The timer is forgotten before drawing, else drawPosition would return early and the text
      // would stay. What then appears is the latest position, including any that came meanwhile.
      saying = setTimeout(() => {
        saying = undefined;
        drawPosition();
      }, SAID_MS);
    },
    showView({ isOnlyDifferences, isSplit }) {
      only.ariaPressed = String(isOnlyDifferences);
      contextLabel.hidden = !isOnlyDifferences;
      split.ariaPressed = String(isSplit);
    },
  };
}

/**
 * No position yet gives an ellipsis, a total of 0 says that there are no changes. The index is
 * printed as it comes: 3 of 7 reads "第 3/7 处".
 */
function positionWords(position: ChangePosition | null): readonly [words: string, title: string] {
  if (!position) return ['…', ''];
  const { index, total } = position;
  return total === 0
    ? ['无改动', '两侧内容相同，没有可跳转的改动']
    : [`第 ${index}/${total} 处`, `当前第 ${index} 处改动，共 ${total} 处；n 下一处，p 上一处（到头循环）`];
}
