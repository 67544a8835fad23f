/**
 * The text field and the part of the file in it. When another part takes its place, caret and visible text stay where they
 * are and nothing that was typed is lost. What was typed in lines that are still there can be undone.
 */

import {
  type Draft,
  draftOf,
  type Edits,
  editsOf,
  fileLineOf,
  grownTo,
  hasEdits,
  linesIn,
  movedTo,
  returnsIn,
  savedAs,
  textOf,
} from '../../core/edit/draft.ts';
import type { EditPlan } from '../../core/edit/operations.ts';
import { createHistory } from './history.ts';
import { createSight, type Sight } from './keep-place.ts';
import type { ReadLines } from './lines.ts';

export interface Caret {
  readonly line: number;
  readonly column: number;
}

export interface EditField {
  readonly sight: Sight;
  /** Null while nothing is edited. */
  readonly draft: Draft | null;
  /** An input method is choosing words: the text must stay as it is. */
  readonly isComposing: boolean;
  /** Shows lines of the file, with the caret at places of the file. `top` is where its line stands in the field, in px. */
  show(read: ReadLines, start: Caret, options?: { readonly end?: Caret; readonly top?: number }): void;
  /** Other lines of the file, with the edits made so far. False when these don't allow it. */
  changePart(read: ReadLines): boolean;
  /** The same, with the caret at a line of the file. */
  jump(read: ReadLines, line: number): boolean;
  /** In the text of the field. */
  caret(): Caret;
  setCaret(caret: Caret): void;
  /** The caret's line as the file has it now, without the edits. */
  fileLine(): number;
  /** How far below the upper edge a line of the field stands, by default the caret's, in px; undefined when it isn't in sight. */
  topOf(line?: number): number | undefined;
  /** The next place of a text from a line of the field on, else the beginning of that line. */
  placeBehind(text: string | undefined, line: number): Caret;
  /** Takes back what was typed, also before more of the file came in. */
  undo(): void;
  redo(): void;
  hasEdits(): boolean;
  /** The edits and the text that they come from: what an input method is composing is not in it yet. */
  edits(): Edits & { readonly text: string };
  /** The edits of that text are in the file now, which has so many lines. What was typed since then stays an edit. */
  saved(plan: EditPlan, lineCount: number, text: string): void;
  /** Another program has appended lines: the file has so many now. */
  grow(lineCount: number): void;
  clear(): void;
  /** Hears how far the person has scrolled, in px. */
  onScrolled(listener: (pixels: number) => void): void;
}

export interface FieldEvents {
  /** The text, the caret or the part has changed. */
  onChange(): void;
  /** Why another part can't be shown now. */
  onRefusal(sentence: string): void;
}

/** The room above a line that a person has jumped to, as a share of the field's height. */
const JUMP_ROOM = 0.3;

/** `ruler` is laid out like the field and never seen. */
export function createField(
  input: HTMLTextAreaElement,
  ruler: HTMLTextAreaElement,
  { onChange, onRefusal }: FieldEvents,
): EditField {
  const history = createHistory(() => performance.now());
  let draft: Draft | null = null;
  let isComposing = false;
  /** What the field said before the person began to compose. */
  let settled = '';
  let scrolledTo = 0;
  /** A dialog that gives the focus back puts the caret at the beginning. */
  let selectedAtBlur: Parameters<typeof input.setSelectionRange> | null = null;

  function heightOfText(text: string): number {
    ruler.value = text;
    const height = ruler.scrollHeight;
    ruler.value = '';
    return height;
  }

  const heightOf = (lines: readonly string[]) => (lines.length === 0 ? 0 : heightOfText(lines.join('\n')));

  function scrollTo(top: number): void {
    input.scrollTop = top;
    // No movement of the person's.
    scrolledTo = input.scrollTop;
  }

  const sight = createSight({ input, heightOf: heightOfText, scrollTo });

  /** Fails where the field would change a character. */
  function fill(next: Draft): void {
    const text = textOf(next);
    sight.forget();
    input.value = text;
    if (input.value !== text) throw new Error('这一段含有无法在这里编辑的字符');
    draft = next;
  }

  function offsetOf({ line, column }: Caret): number {
    const text = input.value;
    let start = 0;
    for (let left = line; left > 0; left--) {
      const next = text.indexOf('\n', start) + 1;
      if (next === 0) break;
      start = next;
    }
    const end = text.indexOf('\n', start);
    return Math.min(start + column, end < 0 ? text.length : end);
  }

  function placeOf(offset: number): Caret {
    const before = input.value.slice(0, offset);
    let line = 0;
    for (let at = before.indexOf('\n'); at >= 0; at = before.indexOf('\n', at + 1)) line++;
    return { line, column: offset - before.lastIndexOf('\n') - 1 };
  }

  function select(start: Caret, end = start, direction: typeof input.selectionDirection = 'forward'): void {
    selectedAtBlur = null;
    input.setSelectionRange(offsetOf(start), offsetOf(end), direction);
  }

  /** Null when the edits don't allow it. */
  function move({ start, lines, totalLines }: ReadLines): EditPlan | null {
    draft = grownTo(draft!, totalLines);
    const before = draft;
    const edits = editsIn(input.value);
    if (!edits.ok) {
      onRefusal(edits.error);
      return null;
    }
    const after = movedTo(before, edits.plan, start, lines);
    /** Lines that the field has more at its top than before. */
    const added = before.newStart - after.newStart;
    const above = heightOf(after.shown.slice(0, Math.max(0, added)));
    const gone = heightOf(linesIn(before, input.value).slice(0, Math.max(0, -added)));
    const { selectionStart, selectionEnd, selectionDirection, scrollTop } = input;
    const [from, to] = [selectionStart, selectionEnd].map((offset) => {
      const { line, column } = placeOf(offset);
      return line + added < 0 ? { line: 0, column: 0 } : { line: line + added, column };
    });
    const charactersOf = (lines: readonly string[]) => lines.reduce((sum, line) => sum + line.length + 1, 0);
    const lost = charactersOf(linesIn(before, input.value).slice(0, Math.max(0, -added)));
    fill(after);
    history.move(input.value, lost, charactersOf(after.shown.slice(0, Math.max(0, added))));
    select(from!, to, selectionDirection);
    scrollTo(scrollTop + above - gone);
    onChange();
    return edits.plan;
  }

  function editsIn(text: string): Edits {
    const edits = editsOf(draft!, text);
    const refusal = edits.ok ? returnsIn(draft!, edits.plan) : undefined;
    return refusal === undefined ? edits : { ok: false, error: refusal };
  }

  function setCaret(caret: Caret): void {
    select(caret);
    const above = heightOf(linesIn(draft!, input.value).slice(0, caret.line));
    const room = JUMP_ROOM * input.clientHeight;
    const isSeen = above >= input.scrollTop && above <= input.scrollTop + input.clientHeight - room;
    if (!isSeen) scrollTo(above - room);
    onChange();
  }

  const caret = () =>
    placeOf(input.selectionDirection === 'backward' ? input.selectionStart : input.selectionEnd);

  function topOf(line = caret().line): number | undefined {
    const lines = linesIn(draft!, input.value);
    const top = heightOf(lines.slice(0, line)) - input.scrollTop;
    const bottom = top + heightOf(lines.slice(line, line + 1));
    return bottom > 0 && top < input.clientHeight ? top : undefined;
  }

  function placeBehind(text = '', line: number): Caret {
    const at = input.value.indexOf(text, offsetOf({ line, column: 0 }));
    return at < 0 ? { line, column: 0 } : placeOf(at + text.length);
  }

  /** What was typed has come to an end for now. */
  function typed(): void {
    history.record(input.value);
    onChange();
  }

  function step(take: typeof history.undo): void {
    const change = input.readOnly || isComposing ? null : take();
    if (!change) return;
    const { at, removed, inserted } = change;
    input.setRangeText(removed, at, at + inserted.length);
    setCaret(placeOf(at + removed.length));
  }

  input.addEventListener('blur', () => {
    selectedAtBlur = [input.selectionStart, input.selectionEnd, input.selectionDirection];
  });
  input.addEventListener('focus', () => {
    if (selectedAtBlur) input.setSelectionRange(...selectedAtBlur);
  });
  input.addEventListener('compositionstart', () => {
    settled = input.value;
    isComposing = true;
  });
  input.addEventListener('compositionend', () => {
    isComposing = false;
    typed();
  });
  input.addEventListener('input', () => {
    if (!isComposing) typed();
  });

  return {
    sight,
    get draft() {
      return draft;
    },
    get isComposing() {
      return isComposing;
    },
    show(read, from, { end = from, top = JUMP_ROOM * input.clientHeight } = {}) {
      fill(draftOf(read.totalLines, read.start, read.lines));
      history.begin(input.value);
      const local = ({ line, column }: Caret) => ({ line: Math.max(0, line - read.start), column });
      select(local(from), local(end));
      scrollTo(heightOf(draft!.shown.slice(0, local(from).line)) - top);
      onChange();
    },
    changePart: (read) => move(read) !== null,
    jump(read, line) {
      const plan = move(read);
      if (plan) setCaret({ line: plan.newIndexOf(line) - draft!.newStart, column: 0 });
      return plan !== null;
    },
    caret,
    setCaret,
    fileLine: () => fileLineOf(draft!, input.value, caret().line),
    topOf,
    placeBehind,
    undo: () => step(history.undo),
    redo: () => step(history.redo),
    hasEdits: () => draft !== null && hasEdits(draft, input.value),
    edits() {
      const text = isComposing ? settled : input.value;
      return { ...editsIn(text), text };
    },
    saved(plan, lineCount, text) {
      draft = savedAs(draft!, plan, lineCount, text);
      onChange();
    },
    grow(lineCount) {
      draft = grownTo(draft!, lineCount);
    },
    clear() {
      draft = null;
      sight.forget();
      input.value = '';
      history.begin('');
    },
    onScrolled(listener) {
      const hear = () => {
        const pixels = input.scrollTop - scrolledTo;
        scrolledTo = input.scrollTop;
        if (pixels !== 0) listener(pixels);
      };
      input.addEventListener('scroll', hear, { passive: true });
    },
  };
}
