/**
 * The fogged texts in the page. An element remembers which part of which line it was drawn from, so that a stroke of the
 * pointer finds both under any filter and in the middle of a long line, and lines that are not under fog are never
 * touched. A change draws anew only the elements that look different: a whole paint takes several times as long, and
 * strokes come with every frame.
 */

import { type FogMotion, motionBounds } from '../../../core/fog/circle.ts';
import { type FogState, unlockedOf, veiledOf } from '../../../core/fog/progress.ts';
import type { CharRange, RangeList } from '../../../core/fog/ranges.ts';
import { fogSegments } from '../../../core/fog/segments.ts';
import { narrowApostrophes } from '../../dom/apostrophes.ts';
import { motionCharRanges } from '../../fog/hit.ts';
import { keepSelection } from '../../fog/selection.ts';
import { appendFogged } from '../../fog/text-veil.ts';
import { isWhole } from '../long-lines.ts';
import type { FileLine } from '../numberings.ts';
import type { FogPart, LineRun, TextSurface } from '../seams.ts';
import { textArea } from '../text-points.ts';

export interface FoggedRun extends LineRun {
  readonly element: HTMLElement;
  readonly line: FileLine;
  readonly clear: Parameters<FogPart['draw']>[3];
}

/** A line's ranges are another list exactly when they have changed. */
interface Drawn extends FoggedRun {
  readonly unlocked: RangeList;
  readonly covered: RangeList;
}

export interface FoggedRuns {
  draw(run: FoggedRun): void;
  /** The runs in the page, from top to bottom. */
  all(): readonly FoggedRun[];
  /** What the circle touches on its way, as offsets of the lines. */
  touched(motion: FogMotion): readonly { readonly run: FoggedRun; readonly ranges: readonly CharRange[] }[];
  /** Shows the progress as it is now, and tells the page. */
  refresh(): void;
}

export function createFoggedRuns(
  { host, list, emit }: TextSurface,
  progress: { readonly state: FogState },
): FoggedRuns {
  const drawn = new WeakMap<Element, Drawn>();

  function draw(run: FoggedRun): void {
    const { element, text, line, from, to } = run;
    const unlocked = unlockedOf(progress.state, line);
    const covered = veiledOf(progress.state, line);
    const segments = fogSegments(text, unlocked, covered)
      .filter((segment) => segment.to > from && segment.from < to)
      .map(({ kind, ...segment }) => ({
        kind,
        from: Math.max(segment.from, from),
        to: Math.min(segment.to, to),
      }));
    appendFogged(element, text, segments, run.clear);
    if (isWhole(run)) narrowApostrophes(element);
    drawn.set(element, { ...run, unlocked, covered });
  }

  const isOutdated = ({ line, unlocked, covered }: Drawn) =>
    unlocked !== unlockedOf(progress.state, line) || covered !== veiledOf(progress.state, line);

  const all = (): Drawn[] =>
    Array.from(host.querySelectorAll('.line-body, .line-run'), (element) => drawn.get(element)).filter(
      (run) => run !== undefined,
    );

  return {
    draw,
    all,
    touched(motion) {
      const bounds = motionBounds(motion);
      if (!bounds) return [];
      const area = textArea(host);
      const runs = all();
      const first = indexAt(runs, bounds.top);
      return runs.slice(first, indexAt(runs, bounds.bottom, first) + 1).flatMap((run) => {
        const ranges = motionCharRanges(run.element, motion, area).map(
          ([start, end]): CharRange => [start + run.from, end + run.from],
        );
        return ranges.length > 0 ? [{ run, ranges }] : [];
      });
    },
    refresh() {
      const changed = all().filter(isOutdated);
      const elements = changed.map(({ element }) => element);
      if (isSelected(elements)) {
        // Only the view knows the ends of a selection that reaches beyond the rows in the page.
        void list.render(true);
        return;
      }
      // First, since whoever listens asks where the reader is: afterwards, that would lay the page out at once.
      emit();
      keepSelection(elements, () => {
        for (const run of changed) {
          run.element.replaceChildren();
          draw(run);
        }
      });
    },
  };
}

/** A caret, where a drag has begun, is no selection yet. */
function isSelected(elements: readonly Element[]): boolean {
  const selection = document.getSelection();
  return (
    !!selection && !selection.isCollapsed && elements.some((element) => selection.containsNode(element, true))
  );
}

/** The first run that reaches down to `y`. They stand one below the other, so only a few are measured. */
function indexAt(runs: readonly FoggedRun[], y: number, from = 0): number {
  let [low, high] = [from, runs.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (runs[middle]!.element.getBoundingClientRect().bottom < y) low = middle + 1;
    else high = middle;
  }
  return low;
}
