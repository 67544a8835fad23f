/** What the modules of the text mode work with: the page, and the views that share the text. */

import type { MinimapView } from '../../minimap/minimap-view.ts';
import type { TextFog } from '../../text-view/fog/text-fog.ts';
import type { TextModes } from '../../text-view/modes.ts';
import type { TextView } from '../../text-view/text-view.ts';
import type { FilePage } from '../file-page.ts';

export interface TextViews {
  readonly textView: TextView;
  readonly minimap: MinimapView;
  readonly textFog: TextFog;
  readonly modes: TextModes;
}

export type TextPage = FilePage & TextViews;
