/** Turns one Markdown text into HTML, away from the page's thread: a hostile one may take for ever. */

import MarkdownIt from 'markdown-it';
import { CROWD } from '../../core/text/zero-width-runs.ts';
import { createMarkdownParser, type MarkdownEnv } from '../../parsers/markdown/parser.ts';
import { MARKDOWN_REFUSALS } from '../../parsers/markdown/source.ts';
import { serveJob } from '../worker-job.ts';
import type { ParsedMarkdown } from './parse.ts';

const parser = createMarkdownParser(MarkdownIt);
const { escapeHtml } = parser.utils;

parser.renderer.rules.image = (tokens, index, options, env, self) => {
  const token = tokens[index]!;
  const alt = escapeHtml(self.renderInlineAsText(token.children ?? [], options, env));
  const source = escapeHtml(token.attrGet('src') ?? '');
  return `<button type="button" class="md-image" data-md-src="${source}" data-md-alt="${alt}">图片：${alt || '未命名'}</button>`;
};

serveJob((source: string): ParsedMarkdown => {
  const env: MarkdownEnv = {};
  const html = parser.render(source, env);
  // The text view knows how to show it; a paragraph would hold up the page.
  if (CROWD.test(html)) throw new Error(MARKDOWN_REFUSALS.tokens);
  return { html, headings: env.headings ?? [] };
});
