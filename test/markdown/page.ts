// The Markdown view on a page of its own, beside an empty text view.
import type { LineReader } from '../../src/parsers/markdown/source.ts';
import { MarkdownView } from '../../src/renderer/markdown/markdown-view.ts';

declare const readLines: LineReader['readLines'];

const textView = document.body.appendChild(document.createElement('div'));
textView.id = 'text-view';

/** In place of a file's. */
let lines: readonly string[] | null = null;

/** A drawing says itself what it takes. */
const bytesNamedIn = (drawing: Uint8Array) =>
  Number(/data-bytes="(\d+)"/.exec(new TextDecoder().decode(drawing))?.[1] ?? 0);

const markdownPage = {
  view: new MarkdownView(
    textView,
    {
      readLines: async (path, start, count) =>
        lines ? { lines: lines.slice(start, start + count) } : readLines(path, start, count),
    },
    { tryDrawing: async (drawing) => ({ width: 640, height: 200, bytes: bytesNamedIn(drawing) }) },
  ),
  openText(text: string): Promise<boolean> {
    lines = text.split('\n');
    return this.open('/text.md', text.length).finally(() => {
      lines = null;
    });
  },
  async open(path: string, bytes: number, line = 0): Promise<boolean> {
    const prepared = await this.view.prepare(path, bytes);
    return prepared !== null && this.view.show(prepared, line);
  },
};

export type MarkdownPage = typeof markdownPage;
Object.assign(globalThis, { markdownPage });
