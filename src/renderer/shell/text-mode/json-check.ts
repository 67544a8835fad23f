/**
 * The button that checks the open JSON file as a whole: it keeps the outcome, the status line tells the first fault, and
 * the view goes there. Later faults may only follow from the first, so that is the one to mend.
 */

import { mayFail, messageOf } from '../../../core/app/faults.ts';
import type { JsonIssue } from '../../../core/json/lint.ts';
import { elementById } from '../../dom/element.ts';
import type { JsonLintResult } from '../../text-view/modes.ts';
import type { Suggestion } from './suggestion.ts';
import type { TextPage } from './text-page.ts';

export interface JsonCheck {
  runJsonLint(): Promise<void>;
  /** A person wants the faults marked. Answers why there is nothing to mark, as a sentence; "" while it looks for them. */
  markFaults(): string;
}

type Found = Pick<JsonLintResult, 'errors' | 'notes'>;

const CHECK = '检查 JSON';

export function wireJsonCheck(page: TextPage & { readonly suggestion: Suggestion }): JsonCheck {
  const { state, textView, modes } = page;
  const button = elementById('json-issues', HTMLButtonElement);
  let jsonLintToken = 0;
  let isRunning = false;

  function draw(): void {
    const { lint } = modes.json;
    button.hidden = state.viewMode !== 'json';
    button.disabled = isRunning;
    button.classList.toggle('busy', isRunning);
    button.classList.toggle('ok', !isRunning && lint?.errors.length === 0);
    button.classList.toggle('bad', !isRunning && lint !== null && lint.errors.length > 0);
    button.textContent = isRunning ? '检查中…' : lint ? summaryOf(lint) : CHECK;
  }

  async function runJsonLint(): Promise<void> {
    const token = ++jsonLintToken;
    const { file } = state;
    const isLatest = () => token === jsonLintToken && file === state.file;
    page.suggestion.hideSuggestion();
    isRunning = true;
    draw();
    try {
      const result = await modes.runJsonLint({ strict: true });
      if (!isLatest() || result.cancelled) return;
      // The check has switched its marks on.
      page.options.follow();
      const [error] = result.errors;
      const show = error ? page.keepStatus : page.showStatus;
      show(outcomeOf(result));
      if (error) textView.gotoFileLine(error.line, 'center');
    } catch (fault) {
      if (isLatest()) page.keepStatus(`校验未完成：${messageOf(fault)}`);
    } finally {
      if (isLatest()) {
        isRunning = false;
        draw();
      }
    }
  }

  const isJson = () => ['whole', 'lines', 'invalid'].includes(state.jsonShape?.shape ?? 'none');

  function markFaults(): string {
    if (!isJson()) return '这个文件不是 JSON，没有可标出的语法错误';
    void runJsonLint();
    return '';
  }

  // Marks that were on when the file was left come back with it, without a word.
  page.onChange(['jsonShape'], () => {
    if (state.options.jsonLint === 'on' && isJson()) void modes.runJsonLint().then(draw, mayFail);
  });
  button.addEventListener('click', () => void runJsonLint());
  page.onChange(['file'], () => {
    isRunning = false;
    draw();
  });
  page.onChange(['viewMode'], draw);
  return { runJsonLint, markFaults };
}

function summaryOf({ errors, notes }: Found): string {
  if (errors.length > 0) {
    return `⚠ ${errors.length} 个语法错误${notes.length > 0 ? ` · ${notes.length} 提示` : ''}`;
  }
  return notes.length > 0 ? `· ${notes.length} 条提示` : '✓ JSON 校验通过';
}

function outcomeOf({ errors, notes, shape, checked }: JsonLintResult): string {
  const [error] = errors;
  const [note] = notes;
  if (error) {
    const { line, col, message } = error;
    return `第 ${line + 1} 行第 ${col} 列：${message}${others(errors, '处')}`;
  }
  if (note) return `语法正确，但第 ${note.line + 1} 行：${note.message}${others(notes, '条提示')}`;
  return `JSON 校验通过 · ${shape === 'lines' ? `检查了 ${checked} 行` : '没有发现语法错误'}`;
}

function others(issues: readonly JsonIssue[], unit: string): string {
  return issues.length > 1 ? ` · 另有 ${issues.length - 1} ${unit}` : '';
}
