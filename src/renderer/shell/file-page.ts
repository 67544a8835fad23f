/**
 * What a feature gets that works with the open file: how files are opened, left, remembered and set. `page.ts` makes it
 * once and hands it to each `wireXxx(page)`.
 */

import type { PageBase } from './base.ts';
import type { ConflictBanner } from './conflict-banner.ts';
import type { Leaving } from './leaving.ts';
import type { Opening } from './opening.ts';
import type { DisplayOptions } from './options/change-option.ts';
import type { Positions } from './reading-position.ts';

export interface FilePage extends PageBase {
  readonly leaving: Leaving;
  readonly conflictBanner: ConflictBanner;
  /** The display options of the open file, which are kept for each file. */
  readonly options: DisplayOptions;
  readonly positions: Positions;
  readonly opening: Opening;
}
