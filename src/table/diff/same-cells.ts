/** When two cells of compared tables are the same. "semantic": 1.0 is 1. "exact": every character counts. */

const DIFF_COMPARE = Object.freeze({ SEMANTIC: 'semantic', EXACT: 'exact' });
export type DiffCompare = (typeof DIFF_COMPARE)[keyof typeof DIFF_COMPARE];
export const DEFAULT_DIFF_COMPARE: DiffCompare = DIFF_COMPARE.SEMANTIC;
