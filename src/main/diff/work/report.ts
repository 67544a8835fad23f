/** How the work on a comparison tells how far it is. */

import type { DiffProgress } from '../../../bridge/families/diff.ts';

/** The phase takes the share `span` of the whole from `base` on. */
export type Report = (
  phase: DiffProgress['phase'],
  done: number,
  total: number,
  base: number,
  span: number,
) => void;
