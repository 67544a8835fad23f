/**
 * Comparing two files, as far as a page has it from the start: the way in and the way out. All the rest comes with the first
 * comparison.
 */

import { mayFail } from '../../core/app/faults.ts';
import { modeOfPair, whyNeverCompared } from '../../core/diff/comparable.ts';
import { diffColorsOf, getTheme, rgbaOf, type Tint } from '../../core/paper/theme.ts';
import { TEXT_SIZES } from '../../core/paper/typography.ts';
import type { Encodings } from '../encoding/encoding-badge.ts';
import type { FilePage } from '../shell/file-page.ts';
import { focusReading } from '../shell/keys/focus.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { Screen } from './screen.ts';

export interface Diff {
  /** Null while none is shown. */
  readonly screen: Screen | null;
  /** A is the old side. */
  enter(pathA: string, pathB: string): Promise<void>;
  exit(): void;
}

type DiffPage = FilePage & { readonly encodings: Encodings };

export function wireDiff(page: DiffPage): Diff {
  const { state, koviReader } = page;
  let screen: Screen | null = null;
  /** The last pair that was asked for. */
  let wanted = 0;

  const showStatus = (text: string) => page.say(showStatus, text, { at: 'band' });

  const fontSize = () => TEXT_SIZES[state.textSize]!;

  async function enter(pathA: string, pathB: string): Promise<void> {
    const turn = ++wanted;
    const { openScreen } = await import('./screen.ts');
    if (turn !== wanted) return;
    const isShown = screen?.pair.pathA === pathA && screen.pair.pathB === pathB;
    if (isShown) return screen!.refresh!();
    state.over?.close();
    screen = openScreen(
      { page, fontSize: fontSize(), showStatus, exit, leave, enter: (a, b) => void enter(a, b) },
      { pathA, pathB },
    );
    page.change({ over: screen });
    screen.view.list.host.focus({ preventScroll: true });
  }

  function exit(): void {
    if (!screen || state.over !== screen) return;
    screen.close();
    page.change({ over: null });
    focusReading(page.elements.stage);
  }

  /** A window that was opened for a comparison alone goes with it. */
  function leave(): void {
    const isAlone = state.file === null;
    if (isAlone) void koviReader.window.close();
    else exit();
  }

  /** Asks for the other file and compares the open one with it. */
  async function compareOpenFile(): Promise<void> {
    const { file, over } = state;
    // Only editing lies over an open file as well.
    if (file && over && over !== screen) return showStatus('编辑模式里不能对比，请先退出编辑（Esc）');
    if (file?.path == null) {
      return showStatus(withKeys('请先打开一个文件，再按 Ctrl+D 选择要对比的另一个文件'));
    }
    const never = whyNeverCompared(file.path);
    if (never !== null) return showStatus(never);
    const chosen = await koviReader.openFile({ selectOnly: true }).catch(mayFail);
    if (!chosen || chosen.error !== undefined || file !== state.file) return;
    const how = modeOfPair(file.path, chosen.path!);
    if ('refusal' in how) showStatus(how.refusal);
    else await enter(file.path, chosen.path!);
  }

  page.commands.add({ 'file.diff': () => void compareOpenFile() });
  page.onChange(['over'], () => {
    if (!screen || state.over === screen) return;
    screen = null;
    // What was said of the comparison is not about the file under it.
    showStatus('');
  });
  page.onChange(['textSize'], () => screen?.view.setFontSize(fontSize()));
  page.onChange(['themeId'], () => applyDiffColors(state.themeId));

  return {
    get screen() {
      return screen;
    },
    enter,
    exit,
  };
}

function applyDiffColors(themeId: string): void {
  const { add, del, chg, cell, fg } = diffColorsOf(getTheme(themeId));
  const { style } = document.documentElement;
  const tint = ({ rgb, alpha }: Tint) => rgbaOf(rgb, alpha);
  const colours = {
    ...{ 'add-bg': tint(add), 'del-bg': tint(del), 'chg-bg': tint(chg), 'cell-bg': tint(cell) },
    ...{ 'add-fg': fg.add, 'del-fg': fg.del, 'chg-fg': fg.chg },
  };
  for (const [name, colour] of Object.entries(colours)) style.setProperty(`--diff-${name}`, colour);
}
