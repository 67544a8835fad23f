// The minimap beside the text view, bound to it as the application binds them.
import { MINIMAP_WIDTH_PX } from '../../src/core/minimap/minimap-numbers.ts';
import { getTheme } from '../../src/core/paper/theme.ts';
import { applyPreset } from '../../src/core/view/presets.ts';
import { showLinePreview } from '../../src/renderer/minimap/line-preview.ts';
import { MinimapView } from '../../src/renderer/minimap/minimap-view.ts';
import { linesOnScreen } from '../../src/renderer/minimap/screen-lines.ts';
import { TextView } from '../../src/renderer/text-view/text-view.ts';
import { type Delays, lineApi, openRecord } from '../text-view/api.ts';
import { type GeneratedFile, files as textFiles } from '../text-view/files.ts';
import { code, shortLog } from './files.ts';

const files: Readonly<Record<string, GeneratedFile>> = { ...textFiles, code, short: shortLog };
/**
 * Reassigned by `open`. `lineApi` and `harness.file` get it through a function, so they see the
 * current file and not the one from the start.
 */
let file = code;
/**
 * Tests replace `next` on this object to slow the reads down, so the object itself must stay the
 * same.
 */
const delays: Delays = { next: () => 0.5 };
const element = (id: string) => document.getElementById(id)!;

document.documentElement.style.setProperty('--mm-w', `${MINIMAP_WIDTH_PX}px`);
const api = lineApi(() => file, delays);
const view = new TextView(element('text-view'), api);
const seeks: number[] = [];
const minimap = new MinimapView(element('minimap'), {
  fetchLines: (start, count) => view.fetchLinesFor(start, count),
  textVersion: () => view.textVersion,
  viewLineOf: (line) => view.viewLineOf(line),
  onSeek(line) {
    // A null line means the end of the file. It is recorded as the last line's index, but carried
    // out by `gotoEnd`.
    seeks.push(line ?? view.list.totalLines - 1);
    if (line === null) view.gotoEnd();
    else view.gotoLine(line);
  },
  onPreview: (line) => showLinePreview(element('mm-bubble'), minimap, line),
});
view.onStatus(({ currentLine, totalLines }) => {
  // The total is set first, so that `sync` places the current line within the new count.
  minimap.setTotalLines(totalLines);
  minimap.sync(currentLine, linesOnScreen(view.list));
});

function open(name: string, preset = 'plain', estimate?: number): void {
  // Has to come before `view.open`, whose reads go through `api` to whatever `file` holds by then.
  // The minimap is reset in between, so it starts the new file with nothing of the old.
  file = files[name]!;
  minimap.reset();
  view.open(openRecord(file, estimate), applyPreset(preset));
}

function setTheme(id: string): void {
  document.documentElement.style.colorScheme = getTheme(id).dark ? 'dark' : 'light';
  view.applyTheme(id);
  minimap.applyTheme(id);
}

const query = new URLSearchParams(location.search);
// Sets the theme before the first file is opened; without a query the page shows `code` in sepia
// with the plain preset.
setTheme(query.get('theme') ?? 'sepia');
open(query.get('file') ?? 'code', query.get('preset') ?? 'plain');

const harness = { view, minimap, api, delays, seeks, open, setTheme, file: () => file };
export type Harness = typeof harness;
Object.assign(window, { harness });
