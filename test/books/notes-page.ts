/**
 * The notes in a page of the real application, over the simplest view that can show a book: its answers come from the real
 * project. `openBook` opens a book as its opener would.
 */

import type { DocumentModel } from '../../src/core/book/document.ts';
import { showAlert, showConfirm, showPrompt } from '../../src/renderer/dialogs/dialogs.ts';
import { wireNotes } from '../../src/renderer/notes/notes.ts';
import type { NotesReader } from '../../src/renderer/notes/reader.ts';
import type { FilePage } from '../../src/renderer/shell/file-page.ts';
import type { UnsavedWork } from '../../src/renderer/shell/leaving.ts';
import type { FileNotes } from '../../src/renderer/shell/open-file.ts';
import { createStateStore } from '../../src/renderer/shell/state.ts';

const content = document.createElement('div');
content.id = 'content';
content.style.cssText =
  'position: fixed; inset: 80px 25%; z-index: 13; font: 20px/2 serif; background: var(--paper)';
document.body.append(content);

let doc: DocumentModel;

const reader: NotesReader = {
  content,
  setAnnotations(list) {
    const paragraphs = doc.chapters[0]!.paragraphs.map((text, at) => {
      const paragraph = document.createElement('p');
      paragraph.dataset.p = String(at);
      let from = 0;
      for (const { id, start, end, type, note = '' } of list.filter((mark) => mark.paragraph === at)) {
        const mark = document.createElement('mark');
        Object.assign(mark, { className: `mark-${type}`, title: note, textContent: text.slice(start, end) });
        mark.dataset.id = id;
        paragraph.append(text.slice(from, start), mark);
        from = end;
      }
      paragraph.append(text.slice(from));
      return paragraph;
    });
    content.replaceChildren(...paragraphs);
  },
  selection() {
    const selected = getSelection();
    if (!selected?.toString().trim() || !content.contains(selected.anchorNode)) return null;
    const range = selected.getRangeAt(0);
    const paragraph = range.startContainer.parentElement!.closest<HTMLElement>('p')!;
    const before = document.createRange();
    before.setStart(paragraph, 0);
    before.setEnd(range.startContainer, range.startOffset);
    const start = before.toString().length;
    const place = { chapter: 0, paragraph: Number(paragraph.dataset.p) };
    return {
      range: paragraph.contains(range.endContainer)
        ? { ...place, start, end: start + range.toString().length }
        : null,
      rect: range.getBoundingClientRect(),
    };
  },
  revealAnnotation() {},
};

export const state = createStateStore();
export const banners: string[] = [];
export let unsaved: UnsavedWork;
export let notes: FileNotes;

const page = {
  ...state,
  koviReader: window.koviReader,
  storage: localStorage,
  dialogs: { showAlert, showConfirm, showPrompt },
  conflictBanner: { showConflictBanner: (message: string) => void banners.push(message) },
  leaving: { guard: (work: UnsavedWork) => void (unsaved = work) },
  showStatus() {},
};
const wired = wireNotes(page as unknown as FilePage, reader);

let closing = new AbortController();

export function openBook(path: string, paragraphs: readonly string[]): void {
  closing.abort();
  closing = new AbortController();
  doc = { title: '故乡', chapters: [{ title: '一', paragraphs }] };
  state.change({ file: { domain: 'epub' } as never });
  reader.setAnnotations([]);
  notes = wired.open(doc, path, closing.signal);
}
