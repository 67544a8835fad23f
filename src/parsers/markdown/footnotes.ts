/**
 * Footnotes: `[^1]` in a text is a raised 1, and `[^1]: text` stands where it is written, behind its number. Without
 * this, the renderer takes such a line for the address of a link and shows nothing of it.
 */

import type MarkdownIt from 'markdown-it';
import type { StateBlock, StateInline } from 'markdown-it';

/** Filled while a text is parsed: the number of each footnote by its label. */
interface FootnoteEnv {
  footnotes?: Map<string, string>;
}

const OPENING = /^\[\^([^\s\]]+)\]:/;
const MARK = /\[\^([^\s\]]+)\]/y;
/** As in a list: what is written on further lines belongs to the note when it stands so far in. */
const INDENT = 4;

export function readFootnotes(md: MarkdownIt): void {
  const { escapeHtml } = md.utils;
  md.block.ruler.before('reference', 'footnote', footnoteRule, { alt: ['paragraph', 'reference'] });
  // Every note is known before the first text is searched for marks, wherever they are written.
  md.core.ruler.after('block', 'footnote_numbers', ({ env }) => countNamed(env as FootnoteEnv));
  md.inline.ruler.before('link', 'footnote_mark', markRule);

  const numberOf = (env: FootnoteEnv, label: string) => escapeHtml(env.footnotes!.get(label)!);
  md.renderer.rules.footnote_mark = (tokens, index, _options, env) =>
    `<sup>${numberOf(env, tokens[index]!.meta)}</sup>`;
  md.renderer.rules.footnote_open = (tokens, index, _options, env, renderer) =>
    `<div${renderer.renderAttrs(tokens[index]!)}><sup>${numberOf(env, tokens[index]!.meta)}</sup>\n`;
}

/** A note's text is parsed as blocks of its own, which begin behind the colon. */
function footnoteRule(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  const start = state.bMarks[startLine]! + state.tShift[startLine]!;
  if (state.sCount[startLine]! - state.blkIndent >= INDENT) return false;
  const opening = OPENING.exec(state.src.slice(start, state.eMarks[startLine]));
  if (!opening) return false;
  if (silent) return true;

  const label = opening[1]!;
  const { footnotes = new Map<string, string>() } = state.env as FootnoteEnv;
  footnotes.set(label, label);
  (state.env as FootnoteEnv).footnotes = footnotes;

  const open = state.push('footnote_open', 'div', 1);
  open.meta = label;
  open.attrSet('class', 'md-footnote');
  const map: [number, number] = [startLine, 0];
  open.map = map;

  const { blkIndent, parentType } = state;
  const [bMark, tShift, sCount] = [state.bMarks, state.tShift, state.sCount].map((of) => of[startLine]!);
  const text = start + opening[0].length;
  state.blkIndent += INDENT;
  state.bMarks[startLine] = text;
  state.tShift[startLine] = /^[ \t]*/.exec(state.src.slice(text, state.eMarks[startLine]))![0].length;
  state.sCount[startLine] = state.blkIndent;
  state.md.block.tokenize(state, startLine, endLine);
  map[1] = state.line;
  Object.assign(state, { blkIndent, parentType });
  state.bMarks[startLine] = bMark!;
  state.tShift[startLine] = tShift!;
  state.sCount[startLine] = sCount!;

  state.push('footnote_close', 'div', -1);
  return true;
}

/** A number that the writer gave is kept; names take those that are left, in the order of the notes. */
function countNamed({ footnotes }: FootnoteEnv): void {
  let next = 1;
  for (const label of footnotes?.keys() ?? []) {
    if (/^\d+$/.test(label)) continue;
    while (footnotes!.has(String(next))) next++;
    footnotes!.set(label, String(next++));
  }
}

/** Only where the note is there. */
function markRule(state: StateInline, silent: boolean): boolean {
  MARK.lastIndex = state.pos;
  const mark = MARK.exec(state.src);
  if (!mark || !(state.env as FootnoteEnv).footnotes?.has(mark[1]!)) return false;
  if (!silent) state.push('footnote_mark', 'sup', 0).meta = mark[1]!;
  state.pos += mark[0].length;
  return true;
}
