/**
 * Shows what a replacement will change, line by line, while the whole file is still being looked through. Every changed
 * line is kept, and built only once somebody looks that far.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { ReplaceSample, ReplaceScanSummary, ResumePoint } from '../../bridge/families/lines.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { RowsName } from '../../core/app/reading.ts';
import { fmtNum } from '../../core/text/format-numbers.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { describeQuery, type QuerySpec } from '../../core/text/query.ts';
import { element } from '../dom/element.ts';
import type { Memory, MemoryWatch } from './free-memory.ts';
import { createPreviewElements } from './markup.ts';
import { megabytes } from './memory-gate.ts';

/** Lines built at a time. */
const PV_REVEAL_CHUNK = 200;
/** So near to the end of the list the next ones are built. */
const END_PX = 40;

export interface Replacement {
  readonly path: string;
  readonly query: QuerySpec;
  readonly replacement: string;
  /** The rows that the page showed when it was asked for. */
  readonly shown: RowsName | undefined;
}

export interface Preview {
  show(replacement: Replacement): void;
}

interface Counts {
  readonly lines: number;
  readonly occurrences: number;
}

/** One run over the file, or over what the memory has left of it. */
interface Pass extends MemoryWatch {
  readonly jobId: string;
  counts: Counts;
  /** Set when the memory has ended it. */
  usedKB: number | null;
}

const NOTHING: Counts = { lines: 0, occurrences: 0 };

const sumOf = (a: Counts, b: Counts): Counts => ({
  lines: a.lines + b.lines,
  occurrences: a.occurrences + b.occurrences,
});

export function createPreview(
  { bigfile, on }: Pick<KoviReader, 'bigfile' | 'on'>,
  memory: Memory,
  actions: { replaceAll(): void; extract(): void },
): Preview {
  const parts = createPreviewElements();
  const { overlay, body, gate } = parts;
  document.body.append(overlay);

  let shown: Replacement | null = null;
  let samples: ReplaceSample[] = [];
  let revealed = 0;
  /** The counts of the passes that have ended: each counts from its own beginning. */
  let totals = NOTHING;
  let job: Pass | null = null;
  let passes = 0;
  /** Where a pass goes on that the memory has ended. */
  let resume: ResumePoint | null = null;

  const shownTotals = () => sumOf(totals, job?.counts ?? NOTHING);

  function paintSummary(): void {
    const { lines, occurrences } = shownTotals();
    const counts = `共 ${fmtNum(lines)} 行、${fmtNum(occurrences)} 处 · 已列出 ${fmtNum(revealed)} 行`;
    parts.summary.textContent = job ? `${counts} · 扫描中…` : counts;
    parts.more.hidden = !job && revealed === samples.length;
  }

  function revealMore(): void {
    const next = samples.slice(revealed, revealed + PV_REVEAL_CHUNK);
    body.append(...next.map(drawSample));
    revealed += next.length;
    paintSummary();
  }

  async function runPass({ nextByte: fromByte, nextLine: fromLine }: ResumePoint): Promise<void> {
    const { path, query, replacement, shown: rows } = shown!;
    const jobId = `pv-${++passes}-${Date.now()}`;
    const pass: Pass = { jobId, counts: NOTHING, usedKB: null, lastMemCheck: 0 };
    job = pass;
    const reply = await bigfile
      .scanAllReplace(path, query, replacement, { jobId, fromByte, fromLine }, rows)
      .catch((error): Partial<ReplaceScanSummary> => ({ error: messageOf(error) }));
    if (job !== pass) return;
    job = null;
    end(reply, pass);
  }

  function end(reply: Partial<ReplaceScanSummary>, { usedKB }: Pass): void {
    const { lines = 0, occurrences = 0, nextByte = 0, nextLine = 0, aborted, error } = reply;
    if (error) {
      parts.summary.textContent = `无法预览：${error}`;
      parts.more.hidden = true;
      return;
    }
    totals = sumOf(totals, { lines, occurrences });
    if (totals.lines === 0 && !aborted) {
      body.append(element('p', { className: 'pv-none' }, '没有匹配的行'));
      parts.summary.textContent = '无可替换的内容';
      parts.more.hidden = true;
      return;
    }
    parts.confirm.disabled = false;
    if (usedKB !== null) {
      resume = { nextByte, nextLine };
      const listed = `已列出 ${fmtNum(revealed)} 行（共 ${fmtNum(totals.lines)} 行）`;
      parts.gateMessage.textContent = `${listed}，本窗口内存 ${megabytes(usedKB)} MB 已超过阈值（${megabytes(memory.limitKB)} MB）。`;
      gate.hidden = false;
    }
    paintSummary();
    if (!aborted && revealed < samples.length) revealMore();
  }

  async function guardMemory(pass: Pass): Promise<void> {
    const usedKB = await memory.excess(pass);
    if (usedKB === null || job !== pass) return;
    pass.usedKB = usedKB;
    cancel(pass);
  }

  const cancel = ({ jobId }: Pass) => void bigfile.scanAllReplaceCancel(jobId).catch(mayFail);

  /** Nothing goes on behind a closed preview. */
  function stop(): void {
    if (job) cancel(job);
    job = null;
    resume = null;
    gate.hidden = true;
  }

  on('bigfile:replace-scan-all-progress', ({ jobId, samples: more, lines, occurrences }) => {
    if (job?.jobId !== jobId) return;
    for (const sample of more) samples.push(sample);
    job.counts = { lines, occurrences };
    if (revealed === 0) revealMore();
    else paintSummary();
    void guardMemory(job);
  });

  parts.more.addEventListener('click', () => {
    if (!job) revealMore();
  });
  body.addEventListener(
    'scroll',
    () => {
      const left = body.scrollHeight - body.scrollTop - body.clientHeight;
      if (!job && left <= END_PX && revealed < samples.length) revealMore();
    },
    { passive: true },
  );
  parts.gateContinue.addEventListener('click', () => {
    const from = resume;
    if (!from) return;
    memory.raise();
    resume = null;
    gate.hidden = true;
    void runPass(from);
    paintSummary();
  });
  parts.gateExtract.addEventListener('click', () => {
    gate.hidden = true;
    actions.extract();
  });
  parts.confirm.addEventListener('click', () => {
    overlay.close();
    actions.replaceAll();
  });
  for (const button of [parts.close, parts.cancel]) button.addEventListener('click', () => overlay.close());
  overlay.addEventListener('pointerdown', ({ target }) => {
    if (target === overlay) overlay.close();
  });
  // The keys of the page mean nothing while it lies over it.
  overlay.addEventListener('keydown', (event) => event.stopPropagation());
  overlay.addEventListener('close', () => {
    // The event comes a moment later, when the next preview may have begun.
    if (!overlay.open) stop();
  });

  return {
    show(replacement) {
      stop();
      shown = replacement;
      samples = [];
      revealed = 0;
      totals = NOTHING;
      body.replaceChildren();
      parts.summary.textContent = '统计中…';
      parts.more.hidden = true;
      parts.confirm.disabled = true;
      const { query, replacement: text } = replacement;
      parts.title.textContent = `替换预览：${describeQuery(query)} → ${text || '（空）'}`;
      overlay.showModal();
      body.focus();
      void runPass({ nextByte: 0, nextLine: 0 });
    },
  };
}

function drawSample({ line, before, after }: ReplaceSample): HTMLElement {
  return element(
    'div',
    { className: 'pv-item' },
    element('span', { className: 'pv-line' }, String(line + 1)),
    element('del', {}, withoutReturns(before)),
    element('ins', {}, withoutReturns(after)),
  );
}
