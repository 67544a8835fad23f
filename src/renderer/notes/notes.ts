/**
 * The annotations of the open book: selected text is marked, marks are edited, and everything is kept. Marks show in the
 * view as soon as they are made; keeping them goes on behind it, and a window that is left with notes unsaved says so.
 */

import {
  type Annotation,
  type AnnotationType,
  createAnnotation,
  drawnWith,
  isAnnotation,
  patchAnnotation,
} from '../../core/book/annotation.ts';
import type { DocumentModel } from '../../core/book/document.ts';
import { excerptName, exportMarkdown } from '../../core/book/notes-export.ts';
import { specOf } from '../../core/text/domains.ts';
import { TOC_SECTION } from '../../core/view/side-tabs.ts';
import type { OpenPrompt } from '../dialogs/dialogs.ts';
import type { ConflictActions } from '../shell/conflict-banner.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { FileNotes } from '../shell/open-file.ts';
import type { NotesReader } from './annotated-view.ts';
import { askAboutConflict, tellUnreadable, tellUnsaved } from './conflicts.ts';
import { annotationRow } from './contents.ts';
import { createPopover } from './note-slip.ts';
import { SavedAnnotations } from './saving.ts';
import { createSelectionBar, type SelectionBar } from './selection-bar.ts';
import { loadLegacyAnnotations, pageStore, projectStore } from './store.ts';

export interface Notes {
  /**
   * For a book that the view has just loaded, without annotations. Those that are stored come when they have been read:
   * the first page never waits for them. `closed` is aborted when the window shows something else.
   */
  open(doc: DocumentModel, path: string | null, closed: AbortSignal): FileNotes;
  /** What can be done with selected text. */
  readonly bar: SelectionBar;
}

type NotesPage = Pick<
  FilePage,
  | 'state'
  | 'change'
  | 'koviReader'
  | 'storage'
  | 'dialogs'
  | 'conflictBanner'
  | 'leaving'
  | 'showStatus'
  | 'keepStatus'
>;

interface OpenBook {
  readonly doc: DocumentModel;
  readonly saved: SavedAnnotations;
}

export function wireNotes(page: NotesPage, reader: NotesReader): Notes {
  const { state, koviReader, storage, dialogs } = page;
  let book: OpenBook | null = null;
  let isTold = false;
  /** The last dialog in which a new note was written, or still is. */
  let newNote: OpenPrompt | null = null;
  let marking = Promise.resolve();

  const annotationsOf = ({ saved }: OpenBook) => saved.list.filter(isAnnotation);

  function show(): void {
    if (!book) return;
    const { doc } = book;
    const list = annotationsOf(book);
    reader.setAnnotations(list);
    const rows = list.map((annotation) =>
      annotationRow(annotation, doc, () => reader.revealAnnotation(annotation.id)),
    );
    const others = state.contents.filter(({ section }) => section !== TOC_SECTION.ANNOTATIONS);
    page.change({ contents: [...others, ...rows] });
  }

  async function mark(type: AnnotationType): Promise<void> {
    // Before the question: the text can be drawn anew while a person writes.
    const ranges = reader.selection()?.ranges ?? [];
    const marked = book;
    if (!marked) return;
    if (ranges.length === 0) {
      page.showStatus('批注只能落在一个段落里');
      return;
    }
    const passage = document.getSelection()?.getRangeAt(0).cloneRange();
    const onOpen = (prompt: OpenPrompt) => {
      newNote = prompt;
    };
    const note = type === 'note' ? await dialogs.showPrompt('写下旁批：', '', { passage, onOpen }) : '';
    if (type === 'note' && !note?.trim()) return;
    document.getSelection()?.removeAllRanges();
    for (const range of ranges) {
      const { chapter, paragraph, start, end } = range;
      const text = marked.doc.chapters[chapter]?.paragraphs[paragraph]?.slice(start, end);
      const annotation = createAnnotation({ ...range, type, text, note: note ?? '' });
      marked.saved.edit({ type: 'add', annotation });
    }
    // What nothing on the page tells.
    if (state.options.fog === 'on') page.showStatus('批注已记下，关掉迷雾就能看到标记');
    else if (!isTold) {
      isTold = true;
      page.showStatus('双击标记，可以改旁批或删除');
    }
  }

  function changeNote(opened: Annotation, note: string): void {
    const patched = patchAnnotation(opened, { note });
    if (patched === opened) return;
    book?.saved.edit({ type: 'update', annotation: patched, patch: { note }, from: opened.note ?? '' });
  }

  async function remove({ id, note: seen = '' }: Annotation): Promise<boolean> {
    const from = book;
    const isMeant = await dialogs.showConfirm('删除这条批注？');
    if (isMeant) from?.saved.edit({ type: 'delete', id, seen });
    return isMeant;
  }

  const popover = createPopover({ save: changeNote, remove });
  const bar = createSelectionBar({
    host: reader.viewport.parentElement!,
    selection() {
      const canMark = book !== null && !state.over && specOf(state.file?.domain).annotations;
      return canMark && !popover.isOpen() ? reader.selection() : null;
    },
    mark(type) {
      marking = mark(type);
    },
    leave: () => reader.viewport.focus({ preventScroll: true }),
  });
  function openSlip({ target }: Event): boolean {
    const drawn = target instanceof Element ? target.closest<HTMLElement>('mark[data-id]') : null;
    const list = book ? annotationsOf(book) : [];
    const annotation = drawn && list.find(({ id }) => id === drawn.dataset.id);
    if (!annotation) return false;
    bar.hide();
    popover.open(drawnWith(annotation, list), drawn);
    return true;
  }
  reader.content.addEventListener('dblclick', openSlip);
  // The contents lead the keyboard to a mark.
  reader.content.addEventListener('keydown', (press) => {
    if (press.key === 'Enter' && openSlip(press)) press.preventDefault();
  });

  // Another window may show the same book.
  addEventListener('focus', () => book?.saved.follow());

  async function store(): Promise<boolean> {
    const isSaved = (await book?.saved.save()) ?? true;
    if (!isSaved) void dialogs.showAlert('批注没有保存成功：请检查所在文件夹能否写入，或先导出批注');
    return isSaved;
  }

  function dropWritten(): void {
    popover.close();
    newNote?.cancel();
  }

  page.leaving.guard({
    reasons: () => (popover.isChanged() || newNote?.isChanged ? ['正在写的旁批未保存'] : []),
    async save() {
      popover.accept();
      newNote?.accept();
      await marking;
      return store();
    },
    discard: dropWritten,
  });
  page.leaving.guard({
    reasons: () => SAVE_REASONS[book?.saved.state ?? 'idle'],
    save: store,
    saving: () => (book?.saved.state === 'saving' ? store() : null),
    discard: () => book?.saved.discard(),
    writesOn: true,
  });

  return {
    bar,
    open(doc, path, closed) {
      /** The last question about these notes. */
      let takeBack = () => {};
      const saved: SavedAnnotations = new SavedAnnotations({
        store: path === null ? pageStore(storage, doc) : projectStore(koviReader.project, path),
        legacy: () => loadLegacyAnnotations(storage, doc),
        changed: () => {
          if (book === opened) show();
        },
        unreadable: (found) => tellUnreadable(questions, found),
        leftOut(folders) {
          if (!closed.aborted) page.keepStatus(`上层 ${folders} 个文件夹里的批注太多，没有并入`);
        },
        stays: () => page.showStatus('这条批注没有删除：别处刚给它写了新的旁批'),
        conflict: (conflict) => askAboutConflict(questions, conflict),
        failed: (error) => tellUnsaved(questions, error),
        settled: () => takeBack(),
      });
      const opened: OpenBook = { doc, saved };
      // What the page keeps by itself is never changed elsewhere.
      const questions = {
        path: path ?? '',
        project: koviReader.project,
        ask: (message: string, actions?: ConflictActions) => {
          if (!closed.aborted) takeBack = page.conflictBanner.showConflictBanner(message, actions);
        },
        saved,
        closed,
      };
      book = opened;
      closed.addEventListener('abort', () => {
        if (book === opened) book = null;
        bar.hide();
        dropWritten();
      });
      void saved.load();
      return {
        reload: () => saved.load(),
        save: () => saved.save(),
        excerpt() {
          const list = annotationsOf(opened);
          return list.length > 0 ? { name: excerptName(doc.title), text: exportMarkdown(list, doc) } : null;
        },
      };
    },
  };
}

/** Why annotations aren't saved yet, in the words of the question before the window leaves the book. */
const SAVE_REASONS = {
  idle: [],
  saving: ['批注写入中'],
  failed: ['批注上次保存失败'],
} as const;
