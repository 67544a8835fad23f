// The Markdown view on a page of its own, beside an empty text view.
import type { LineReader } from '../../src/parsers/markdown/source.ts';
import { MarkdownView } from '../../src/renderer/markdown/markdown-view.ts';

declare const readLines: LineReader['readLines'];

const textView = document.body.appendChild(document.createElement('div'));
textView.id = 'text-view';

const markdownPage = {
  view: new MarkdownView(textView, { readLines }),
  async open(path: string, bytes: number, line = 0): Promise<boolean> {
    const prepared = await this.view.prepare(path, bytes);
    return prepared !== null && this.view.show(prepared, line);
  },
};

export type MarkdownPage = typeof markdownPage;
Object.assign(globalThis, { markdownPage });
