/**
 * The drawer of saved keywords. All windows share one list: it is read right before each change, so that what two of them
 * keep at the same time is both kept, and drawn anew when another window has changed it.
 */

import { parseJson } from '../../core/project/stored-json.ts';
import {
  addKeyword,
  fromJSON,
  type Keyword,
  type Keywords,
  keywordLabel,
  markUsed,
  queryIdOf,
  removeKeyword,
  sortKeywords,
  toQuery,
  updateNote,
} from '../../core/search/keywords.ts';
import { describeQuery, type QuerySpec } from '../../core/text/query.ts';
import type { OpenPrompt } from '../dialogs/dialogs.ts';
import { element } from '../dom/element.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { FindBox } from './find-box.ts';
import type { TabElements } from './markup.ts';

/**
 * Names the entry that all windows read and watch; under another key, lists kept so far would no
 * longer be found.
 */
const KEYWORDS_KEY = 'kovi-reader:keywords';

/**
 * `marks` is read anew through a getter, since each change puts another list in its place: a copy
 * held by the caller goes stale.
 */
export interface KeywordsDrawer {
  readonly marks: Keywords;
  renderMarks(): void;
  /**
   * Replaces the whole stored list without reading it first, so the list passed in should come
   * from a fresh read.
   */
  saveMarks(list: Keywords): void;
  applyMark(mark: Keyword): void;
}

type KeywordsPage = Pick<FilePage, 'storage' | 'dialogs' | 'showStatus' | 'leaving'>;

export function wireKeywords(
  { storage, dialogs, showStatus, leaving }: KeywordsPage,
  { field, marks: drawer }: TabElements,
  findBox: FindBox,
  search: (query: QuerySpec) => void,
): KeywordsDrawer {
  let marks = read();
  /** The last dialog in which a note was written, or still is. */
  let written: OpenPrompt | null = null;
  /** Done when the last note that was asked for is kept. */
  let noted = Promise.resolve();

  // Text that can't be parsed reaches `fromJSON` as null instead of throwing.
  function read(): Keywords {
    const stored = parseJson(storage.getItem(KEYWORDS_KEY) ?? '');
    return fromJSON(stored.ok ? stored.value : null);
  }

  // Draws by itself, because the `storage` event goes to the other windows and not to the one that
  // wrote.
  function saveMarks(list: Keywords): void {
    marks = list;
    try {
      storage.setItem(KEYWORDS_KEY, JSON.stringify(list));
    } catch {
      // The window keeps its list; the next one finds what was written last.
    }
    renderMarks();
  }

  // Starts from the stored list, not from `marks`, and has no wait between reading and writing.
  const changeMarks = (change: (list: Keywords) => Keywords) => saveMarks(change(read()));

  // The mark may be as old as its chip, so the use is counted by id in the fresh list. The redraw
  // removes the clicked button, hence the focus goes to the field last.
  function applyMark(mark: Keyword): void {
    search(toQuery(mark));
    changeMarks((list) => markUsed(list, mark.id));
    field.focus();
  }

  function askForNote(question: string, before = ''): Promise<string | null> {
    const onOpen = (prompt: OpenPrompt) => {
      written = prompt;
    };
    return dialogs.showPrompt(question, before, { onOpen });
  }

  // Null means cancelled and changes nothing; an empty answer is passed on and replaces the old
  // note.
  async function changeNote({ id, text, note }: Keyword): Promise<void> {
    const answer = await askForNote(`给「${text}」写个备注：`, note);
    if (answer !== null) changeMarks((list) => updateNote(list, id, answer));
  }

  // The query is taken before the dialog opens, the list only after it has closed, so changes made
  // meanwhile are kept. A cancelled note counts as an empty one: the keyword is still added.
  async function keepCurrent(): Promise<void> {
    const query = findBox.query();
    if (query.text === '') {
      showStatus('先输入要收藏的关键词');
      field.focus();
      return;
    }
    const note = await askForNote('给这条关键词写个备注（可留空）：');
    const { list, added, reason } = addKeyword(read(), query, note ?? '');
    saveMarks(list);
    showStatus(added ? `已收藏「${describeQuery(query)}」` : reason);
  }

  function draw(mark: Keyword, isActive: boolean): HTMLElement {
    const apply = element(
      'button',
      { type: 'button', className: 'mark-apply', title: tooltipOf(mark), ariaPressed: String(isActive) },
      keywordLabel(mark),
      ...(mark.mode === 'regex' ? [element('code', {}, '.*')] : []),
    );
    const tool = (text: string, title: string, act: () => void) => {
      const button = element('button', { type: 'button', title, ariaLabel: title }, text);
      button.addEventListener('click', act);
      return button;
    };
    apply.addEventListener('click', () => applyMark(mark));
    return element(
      'span',
      { className: isActive ? 'mark-chip on' : 'mark-chip' },
      apply,
      element(
        'span',
        { className: 'mark-tools' },
        tool('✎', '改备注', () => {
          // Kept so that leaving the page can wait until the note is stored.
          noted = changeNote(mark);
        }),
        tool('×', '删除', () => changeMarks((list) => removeKeyword(list, mark.id))),
      ),
    );
  }

  // Draws from `marks` and lights the chip whose id equals that of the query in the field. Nothing
  // here listens to the field, so whoever changes the query has to call this.
  function renderMarks(): void {
    const current = queryIdOf(findBox.query());
    const chips = sortKeywords(marks).map((mark) => draw(mark, mark.id === current));
    const none = '还没有常用关键词。输入查询后点「＋ 收藏当前」，可以写上备注。';
    drawer.list.replaceChildren(...(chips.length > 0 ? chips : [element('p', {}, none)]));
  }

  addEventListener('storage', ({ key }) => {
    // The key is null when the whole storage was cleared, which empties this list, too.
    if (key !== KEYWORDS_KEY && key !== null) return;
    marks = read();
    renderMarks();
  });
  drawer.add.addEventListener('click', () => {
    noted = keepCurrent();
  });
  leaving.guard({
    reasons: () => (written?.isChanged ? ['正在写的关键词备注未保存'] : []),
    async save() {
      // Accepting only settles the dialog; the note is stored in the steps that follow, which
      // `noted` stands for.
      written?.accept();
      await noted;
      return true;
    },
    discard: () => written?.cancel(),
  });
  renderMarks();

  return {
    get marks() {
      return marks;
    },
    renderMarks,
    saveMarks,
    applyMark,
  };
}

/**
 * One line each for text, note and traits. A regex `foo` with note `bar`, case ignored and 3 uses
 * gives `foo`, `bar` and `正则 · 忽略大小写 · 用过 3 次`; without a note the second line is left out.
 */
function tooltipOf({ text, note, mode, ignoreCase, useCount }: Keyword): string {
  const traits = [
    mode === 'regex' ? '正则' : '普通',
    ...(ignoreCase ? ['忽略大小写'] : []),
    ...(useCount > 0 ? [`用过 ${useCount} 次`] : []),
  ];
  return [text, ...(note ? [note] : []), traits.join(' · ')].join('\n');
}
