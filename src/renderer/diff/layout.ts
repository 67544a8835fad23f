/** How the two sides of a comparison stand on the page: in one column, or in two panes. */
export type DiffLayout = 'unified' | 'split';
