/**
 * Sets up the Markdown renderer: every block carries its line in the file, headings carry ids, a metadata block at the
 * top becomes a card, footnotes stand where they are written, task boxes are read-only. Raw HTML stays text.
 */

import type MarkdownIt from 'markdown-it';
import type { Options, StateBlock, StateCore, Token } from 'markdown-it';
import { readFootnotes } from './footnotes.ts';
import { type FrontMatter, parseFrontMatter } from './front-matter.ts';
import { MARKDOWN_PREVIEW_LIMITS, MARKDOWN_REFUSALS } from './source.ts';

export interface MarkdownHeading {
  readonly id: string;
  /** As written, without the markup. */
  readonly title: string;
  /** From 0. */
  readonly line: number;
}

/** Filled by a rendering. */
export interface MarkdownEnv {
  headings?: MarkdownHeading[];
}

type Renderer = new (options: Options) => MarkdownIt;

export function createMarkdownParser(renderer: Renderer): MarkdownIt {
  const md = new renderer({ html: false, linkify: true, typographer: false });
  // Countries whose letters end common file names are left out: README.md and build.sh are no web addresses.
  md.linkify.tlds(['com', 'net', 'org', 'edu', 'gov', 'info', 'io', 'cn', 'hk', 'tw', 'jp']);
  emphasiseWithoutSpaces(md);
  md.block.ruler.before('table', 'front_matter', frontMatterRule);
  readFootnotes(md);
  md.core.ruler.push('reader-source-map', mapToSource);

  const { escapeHtml } = md.utils;
  md.renderer.rules.front_matter = (tokens, index) => frontMatterCard(tokens[index]!, escapeHtml);
  md.renderer.rules.reader_checkbox = (tokens, index) =>
    `<input type="checkbox" disabled${tokens[index]!.meta.checked ? ' checked' : ''}> `;

  const render = md.render.bind(md);
  md.render = (source, env = {}) => {
    if (typeof source !== 'string') throw new Error(MARKDOWN_REFUSALS.notText);
    if (exceedsUtf8(source, MARKDOWN_PREVIEW_LIMITS.maxBytes)) throw new Error(MARKDOWN_REFUSALS.bytes);
    if (source.split('\n').length > MARKDOWN_PREVIEW_LIMITS.maxLines)
      throw new Error(MARKDOWN_REFUSALS.lines);
    return render(source.replace(/^\uFEFF/, ''), env);
  };
  return md;
}

const WITHOUT_SPACES = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]`;
const ENDS_WITHOUT_SPACES = new RegExp(`${WITHOUT_SPACES}$`, 'u');
const STARTS_WITHOUT_SPACES = new RegExp(`^${WITHOUT_SPACES}`, 'u');

/**
 * Whether stars open or close is told by the spaces around them. Chinese has none, so a quotation or a sentence in stars
 * would keep them: beside its characters stars may do either.
 */
function emphasiseWithoutSpaces({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const scanned = super.scanDelims(start, canSplitWord);
      if (!canSplitWord) return scanned;
      const end = start + scanned.length;
      const [before, after] = [this.src.slice(Math.max(0, start - 2), start), this.src.slice(end, end + 2)];
      return {
        ...scanned,
        can_open: scanned.can_open || (ENDS_WITHOUT_SPACES.test(before) && /^\S/.test(after)),
        can_close: scanned.can_close || (STARTS_WITHOUT_SPACES.test(after) && /\S$/.test(before)),
      };
    }
  };
}

function exceedsUtf8(text: string, limit: number): boolean {
  if (text.length > limit) return true;
  let bytes = text.length;
  for (let i = 0; i < text.length && bytes <= limit; i++) {
    const code = text.charCodeAt(i);
    // Two units of a surrogate pair are four bytes, every other unit beyond ASCII is two or three.
    if (code >= 0x80) bytes += code < 0x800 || (code >= 0xd800 && code < 0xe000) ? 1 : 2;
  }
  return bytes > limit;
}

/** The first of all block rules: the fence would otherwise become a rule across the page or underline a heading. */
function frontMatterRule(state: StateBlock, startLine: number, _endLine: number, silent: boolean): boolean {
  if (startLine !== 0 || state.blkIndent !== 0) return false;
  const frontMatter = parseFrontMatter(state.src);
  if (!frontMatter) return false;
  if (silent) return true;
  const token = state.push('front_matter', 'section', 0);
  token.map = [0, frontMatter.endLine];
  token.meta = frontMatter;
  state.line = frontMatter.endLine;
  return true;
}

function frontMatterCard({ map, meta }: Token, escapeHtml: (text: string) => string): string {
  const { fields, raw } = meta as FrontMatter;
  const rows = fields.map(
    ({ key, value }) => `<tr><th>${escapeHtml(key)}</th><td>${escapeHtml(value)}</td></tr>`,
  );
  const content =
    rows.length > 0
      ? `<table class="md-fm-fields"><tbody>${rows.join('')}</tbody></table>`
      : '<p class="md-fm-empty">（无元数据字段）</p>';
  return `<section class="md-frontmatter" data-source-line="${map![0]}">
<div class="md-fm-bar"><strong class="md-fm-title">文档信息</strong><button type="button" class="md-fm-toggle" aria-expanded="false">查看原始文本</button></div>
${content}
<pre class="md-fm-raw"><code>${escapeHtml(raw)}</code></pre>
</section>
`;
}

/** Runs after all other rules: refuses what is too complex, then adds lines, headings and task boxes. */
function mapToSource(state: StateCore): void {
  const { tokens } = state;
  if (countTokens(tokens) > MARKDOWN_PREVIEW_LIMITS.maxTokens) throw new Error(MARKDOWN_REFUSALS.tokens);
  const headings: MarkdownHeading[] = [];
  const seen = new Map<string, number>();
  for (const [index, token] of tokens.entries()) {
    if (token.map && token.nesting !== -1) token.attrSet('data-source-line', String(token.map[0]));
    if (token.type === 'heading_open') {
      const title = (tokens[index + 1]?.children ?? []).map((child) => child.content).join('');
      const id = headingId(title, seen);
      token.attrSet('id', id);
      headings.push({ id, title: withoutComments(title).trim(), line: token.map?.[0] ?? 0 });
      for (const child of tokens[index + 1]?.children ?? []) {
        if (child.type === 'text') child.content = withoutComments(child.content);
      }
    }
    const opensItem =
      tokens[index - 1]?.type === 'paragraph_open' && tokens[index - 2]?.type === 'list_item_open';
    if (token.type === 'inline' && opensItem) addTaskBox(state, token);
  }
  (state.env as MarkdownEnv).headings = headings;
}

/** Marks for other programs, as "omit in toc": the heading's id is made with them, so that links find it. */
function withoutComments(text: string): string {
  let kept = '';
  for (let from = 0; ; ) {
    const start = text.indexOf('<!--', from);
    const end = start < 0 ? -1 : text.indexOf('-->', start + 4);
    if (end < 0) return kept + text.slice(from);
    kept += text.slice(from, start).trimEnd();
    from = end + 3;
  }
}

const countTokens = (tokens: readonly Token[]): number =>
  tokens.reduce((count, { children }) => count + 1 + countTokens(children ?? []), 0);

function headingId(title: string, seen: Map<string, number>): string {
  const words = title
    .toLowerCase()
    .trim()
    .replace(/[^\p{L}\p{Nd}_\s-]/gu, '')
    .replace(/\s+/g, '-');
  const slug = words || 'section';
  const times = seen.get(slug) ?? 0;
  seen.set(slug, times + 1);
  return times > 0 ? `md-${slug}-${times}` : `md-${slug}`;
}

/** Turns the mark at the start of a list item's text into a box. */
function addTaskBox(state: StateCore, { children }: Token): void {
  const first = children?.[0];
  const mark = first?.type === 'text' && /^\[([ xX])\]\s+/.exec(first.content);
  if (!mark) return;
  first.content = first.content.slice(mark[0].length);
  const box = new state.Token('reader_checkbox', 'input', 0);
  box.meta = { checked: mark[1] !== ' ' };
  children!.unshift(box);
}
