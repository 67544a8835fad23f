/**
 * In what two files may still differ though nothing of it counts as a change. Whoever reads "the same" must see these beside
 * it.
 */

export type PassedOver =
  | 'order'
  | 'numbers'
  | 'quotes'
  | 'delimiter'
  | 'blank-lines'
  | 'line-ends'
  | 'encoding'
  /** Since a person wants them ignored. */
  | 'whitespace'
  | 'case'
  /** The headers and footers of Word documents, whose words differ. */
  | 'margins'
  /** All of a book but its words. */
  | 'looks';

/** How the lines of a text end, as a sum of these; 0 for a text without lines. */
export type LineEnds = number;
export const LINE_FEED_ENDS: LineEnds = 1;
export const RETURN_ENDS: LineEnds = 2;

export const haveOtherEnds = (a: LineEnds, b: LineEnds) => a !== b && a > 0 && b > 0;
