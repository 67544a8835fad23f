/** The four numberings that meet in the text view, each with a type of its own: a number of one is never taken for another's. */

declare const numbering: unique symbol;
type Numbered<Name extends string> = number & { readonly [numbering]?: Name };

/** A line of the file on disk. Whatever is stored or sent about a line carries this number. */
export type FileLine = Numbered<'file line'>;

/** A row of the lines that the main process serves: the matches under a filter, the sorted rows of a table. */
export type ViewRow = Numbered<'view row'>;

/** A line of formatted JSON, folded lines included. */
export type ExpandedLine = Numbered<'expanded line'>;

/** What the list scrolls and `data-line-no` carries: a view row, in JSON mode an expanded line less what is folded. */
export type ScreenRow = Numbered<'screen row'>;
