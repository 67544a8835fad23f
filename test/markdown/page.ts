// The Markdown view on a page of its own, beside an empty text view.
import type { LineReader } from '../../src/parsers/markdown/source.ts';
import { MarkdownView } from '../../src/renderer/markdown/markdown-view.ts';

declare const readLines: LineReader['readLines'];

const textView = document.body.appendChild(document.createElement('div'));
textView.id = 'text-view';

/** In place of a file's. */
let lines: readonly string[] | null = null;

/** Each drawing says itself what it takes, and whether it can be drawn. */
const tried: string[] = [];
async function tryDrawing(drawing: Uint8Array) {
  const text = new TextDecoder().decode(drawing);
  tried.push(/data-name="(.*?)"/.exec(text)?.[1] ?? '');
  // The test lets them pass.
  while (markdownPage.holdsDrawings) await new Promise((resolve) => setTimeout(resolve, 5));
  if (text.includes('data-refused')) return null;
  return { width: 640, height: 200, bytes: Number(/data-bytes="(\d+)"/.exec(text)?.[1] ?? 0) };
}

const markdownPage = {
  view: new MarkdownView(
    textView,
    {
      readLines: async (path, start, count) =>
        lines ? { lines: lines.slice(start, start + count) } : readLines(path, start, count),
    },
    { tryDrawing },
  ),
  tried,
  holdsDrawings: false,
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
