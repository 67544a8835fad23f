/** How a test drives a comparison: by the ways a person's actions take. */

import type { DiffMode, DiffSummary } from '../../bridge/families/diff.ts';
import type { FindSide } from '../../core/diff/find.ts';
import type { Diff } from './diff.ts';

export function diffHooks({ diff }: { readonly diff: Diff }) {
  const find = <Type extends HTMLElement = HTMLElement>(selector: string) =>
    document.querySelector<Type>(selector);
  // False also when there is no such button.
  const isPressed = (id: string) => find(`#${id}`)?.ariaPressed === 'true';
  const textOf = (selector: string) => {
    const element = find(selector);
    // A hidden element counts as a missing one, so text left in it from before isn't reported.
    return element && !element.hidden
      ? { text: element.textContent, title: element.title }
      : { text: '', title: '' };
  };
  // Looked up on each call, since every comparison has its own screen and view; undefined while
  // none is open.
  const view = () => diff.screen?.view;

  return {
    __diff: {
      enter: diff.enter,
      exit: diff.exit,
      setDiffOnly: (on: boolean) => diff.screen?.setOnlyDifferences(on),
      setLayout: (layout: string) => diff.screen?.setSplit(layout === 'split'),
      next: async () => view()?.seekChange(1),
      prev: async () => view()?.seekChange(-1),
      // Waits for the reply, not for the new result; null without a comparison.
      setIgnore: async (ignore: DiffSummary['ignore']) =>
        (await diff.screen?.reconfigure({ ignore })) ?? null,
      // Clicks the button itself, so this takes the toolbar's way, unlike setIgnore, which goes
      // past it.
      setMode: (mode: DiffMode) => find(`#diff-mode-${mode}`)?.click(),
      get mode() {
        return view()?.result?.summary.mode ?? null;
      },
      get modeLabel() {
        return find('#diff-mode-label')?.textContent ?? '';
      },
      get summary() {
        return diff.screen?.summary ?? null;
      },
      get modeSwitchVisible() {
        return find('#diff-mode-switch')?.hidden === false;
      },
      get modeSwitchPressed() {
        return {
          table: isPressed('diff-mode-table'),
          json: isPressed('diff-mode-json'),
          text: isPressed('diff-mode-text'),
        };
      },
      get inlineSpanCount() {
        // Counts marks in the drawn rows alone.
        return document.querySelectorAll('#diff-view :is(.diff-inline-del, .diff-inline-ins)').length;
      },
      get pair() {
        return diff.screen && { ...diff.screen.pair };
      },
      get encodings() {
        return { a: textOf('#diff-enc-a'), b: textOf('#diff-enc-b') };
      },
      get layout() {
        // Read from the class that setSplit() puts on the body, so it can be asked without an open
        // comparison, and is then unified once close() has removed the class.
        return document.body.classList.contains('diff-split') ? 'split' : 'unified';
      },
      get rowCount() {
        // The rows now in the document, which can be fewer than the result has.
        return document.querySelectorAll('#diff-view .diff-line').length;
      },
      get changeCount() {
        // 0 also while the changes are still being read; hunksReady tells the two apart.
        return view()?.changes.position?.total ?? 0;
      },
      get changePos() {
        return view()?.changes.position ?? { index: 0, total: 0 };
      },
      get hunksReady() {
        return view()?.changes.position != null;
      },
      get activeHunk() {
        return view()?.changes.active ?? -1;
      },
      get hunkRanges() {
        const { changes, shown } = view()?.result ?? {};
        // Turns rows of the result into rows of the list. With 50 rows, the change [20, 22] and 3
        // equal rows around it, the fold over 0 to 16 is list row 0, so the change becomes [4, 6].
        // A range with a folded end is left out.
        const ranges = (changes ?? []).map((rows) => rows.map((row) => shown?.find(row) ?? null));
        return ranges.filter((range) => !range.includes(null));
      },
      get statuses() {
        const rows = document.querySelectorAll<HTMLElement>('#diff-view .diff-line');
        return [...rows].map(({ dataset }) => dataset.diffStatus);
      },
      get searchState() {
        return view()?.find.state ?? null;
      },
      get findOpen() {
        return diff.screen?.findBar.isOpen ?? false;
      },
      find: {
        open: () => diff.screen?.findBar.open(),
        close: () => diff.screen?.findBar.close(),
        setQuery(query: string, caseSensitive = false) {
          // Set before the input event goes out, so that its listeners find both the case setting
          // and the query in place.
          find('#diff-find-case')!.ariaPressed = String(caseSensitive === true);
          const input = find<HTMLInputElement>('#diff-find-input')!;
          input.value = query;
          input.dispatchEvent(new InputEvent('input', { bubbles: true }));
        },
        flush: () => diff.screen?.findBar.search(),
        // False without a comparison, as there is nothing to move to.
        next: () => diff.screen?.findBar.seek(1) ?? false,
        prev: () => diff.screen?.findBar.seek(-1) ?? false,
        setSide: (side: FindSide) => find(`#diff-find-side-${side}`)?.click(),
        get side() {
          return view()?.find.state.side ?? 'both';
        },
      },
    },
  };
}
