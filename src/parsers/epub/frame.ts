/** An open element that parts the text, with what it says of the blocks in it. */

import type { BegunElement } from './element-lengths.ts';
import { isCentredStyle } from './headings.ts';
import { isNoteMark } from './references.ts';
import { TextRun } from './text-run.ts';

export interface Frame {
  readonly tag: string;
  readonly begun: BegunElement;
  readonly centred: boolean;
  /** How many quotations it stands in. */
  readonly quotations: number;
  /** Its lines are those of the source. */
  readonly isPreformatted: boolean;
  /** It is the caption of a figure or a table, or stands in one. */
  readonly isCaption: boolean;
  /** It is marked as a note, or stands in what is. */
  readonly isNote: boolean;
  readonly run: TextRun;
  /** Not all of its text is hidden. */
  isSeen: boolean;
  boldLength: number;
  /** The largest seen since it opened. */
  fontSize: number;
  /** What stands in the line in which it goes on: text, pictures alone, or nothing. */
  line: 'text' | 'pictures' | null;
}

export function newFrame(tag: string, attributes: string, begun: BegunElement, around?: Frame): Frame {
  return {
    tag,
    begun,
    centred: isCentredStyle(attributes),
    quotations: (around?.quotations ?? 0) + (tag === 'blockquote' ? 1 : 0),
    isPreformatted: around?.isPreformatted || tag === 'pre',
    isCaption: around?.isCaption || tag === 'figcaption' || tag === 'caption',
    isNote: around?.isNote || isNoteMark(attributes),
    run: new TextRun(),
    isSeen: false,
    boldLength: 0,
    fontSize: 0,
    line: null,
  };
}
