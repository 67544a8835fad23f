/**
 * Where the reader of a text is, as a line of the file, whatever filter or view it is read in. A stored place may lie
 * beyond the estimated end: it is reached once the lines are counted, unless the reader has moved on by then.
 */

import type { TextView } from '../../text-view/text-view.ts';

export interface TextPlace {
  /** Null where rows and lines of the file are not known to each other yet. */
  line(): number | null;
  goTo(line: number): void;
  /** The lines have been counted. Answers whether that led on to the place. */
  finish(): boolean;
}

export type ReadText = Pick<TextView, 'gotoLine' | 'viewLineOf' | 'originalLineOf'> & {
  readonly list: Pick<TextView['list'], 'currentLine'>;
  readonly parts: Pick<TextView['parts'], 'markdown'>;
};

export function createTextPlace(textView: ReadText): TextPlace {
  /** A way that ended short of its line, and where it ended. */
  let cutShort: { readonly line: number; readonly reached: number | null } | null = null;

  function line(): number | null {
    const { markdown } = textView.parts;
    return markdown?.active ? markdown.currentLine : textView.originalLineOf(textView.list.currentLine);
  }

  function goTo(wanted: number): void {
    textView.gotoLine(textView.viewLineOf(wanted));
    const reached = line();
    cutShort = reached === wanted ? null : { line: wanted, reached };
  }

  return {
    line,
    goTo,
    finish() {
      if (!cutShort || cutShort.reached !== line()) return false;
      goTo(cutShort.line);
      cutShort = null;
      return true;
    },
  };
}
