// What a person sees of the text: which characters of which lines stand whole in the viewport, read from the layout.

export interface SeenRun {
  readonly line: number;
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

/** Half a line may be cut by the viewport's edge; a rounding of the layout is no cut. */
const SLACK = 1;

export function seenRuns(host: HTMLElement): SeenRun[] {
  const box = host.getBoundingClientRect();
  const [top, bottom] = [box.top - SLACK, box.top + host.clientHeight + SLACK];
  return [...host.querySelectorAll<HTMLElement>('.line')].flatMap((row) => {
    const line = Number(row.dataset.lineNo);
    const parts = row.querySelectorAll<HTMLElement>('.line-run');
    const runs = [...(parts.length > 0 ? parts : row.querySelectorAll<HTMLElement>('.line-body'))].flatMap(
      (part) => {
        // An empty body has no height of its own.
        const rect = (part.textContent ? part : row).getBoundingClientRect();
        if (rect.bottom <= top + 2 * SLACK || rect.top >= bottom - 2 * SLACK) return [];
        const text = part.textContent;
        const start = Number(part.dataset.from ?? 0);
        const from = rect.top >= top ? 0 : firstBelow(part, (char) => char.top >= top);
        const to = rect.bottom <= bottom ? text.length : firstBelow(part, (char) => char.bottom > bottom);
        return to < from ? [] : [{ line, from: start + from, to: start + to, text: text.slice(from, to) }];
      },
    );
    return runs.length > 1 ? [joinRuns(runs)] : runs;
  });
}

function joinRuns(runs: readonly SeenRun[]): SeenRun {
  const gap = runs.find((run, index) => index > 0 && run.from !== runs[index - 1]!.to);
  if (gap) throw new Error(`line ${gap.line} has a gap before ${gap.from}`);
  return { ...runs[0]!, to: runs.at(-1)!.to, text: runs.map(({ text }) => text).join('') };
}

/** The offset of the first character with a property that all after it have, too. */
function firstBelow(body: HTMLElement, holds: (character: DOMRect) => boolean): number {
  const node = body.firstChild;
  if (!(node instanceof Text)) return 0;
  const range = document.createRange();
  let [low, high] = [0, node.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    range.setStart(node, middle);
    range.setEnd(node, middle + 1);
    // A character that ends a line may have a second, empty box on the next one.
    const character =
      [...range.getClientRects()].find(({ width }) => width > 0) ?? range.getBoundingClientRect();
    if (holds(character)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Follows a reader through the text; complains as soon as a character was skipped. */
export class ReadingCheck {
  line = 0;
  offset = 0;
  private readonly lineAt: (line: number) => string;

  constructor(lineAt: (line: number) => string) {
    this.lineAt = lineAt;
  }

  see(runs: readonly SeenRun[]): void {
    if (runs.length === 0) throw new Error(`nothing on the screen after ${this.line}:${this.offset}`);
    runs.forEach((run, index) => {
      const previous = runs[index - 1];
      if (previous && run.line !== previous.line + 1)
        throw new Error(`line ${run.line} follows line ${previous.line}`);
      if (run.text !== this.lineAt(run.line).slice(run.from, run.to))
        throw new Error(`line ${run.line} shows another text`);
    });
    for (const { line, from, to } of runs) {
      if (line < this.line) continue;
      const skipped =
        line === this.line ? from > this.offset : line > this.line + 1 || from > 0 || !this.isLineDone();
      if (skipped) throw new Error(`skipped from ${this.line}:${this.offset} to ${line}:${from}`);
      this.offset = line === this.line ? Math.max(this.offset, to) : to;
      this.line = line;
    }
  }

  isLineDone(): boolean {
    return this.offset >= this.lineAt(this.line).length;
  }
}
