/**
 * The chips that a reader has in sight: what is switched back and forth while reading, and the facts of the place. Which
 * there are and what they say is told by the rules in `core/view`. Of a text they stand in the status line, of everything
 * else at the lower edge of the page.
 */

import { FONT_SIZES } from '../../core/paper/typography.ts';
import { CHIP_KIND, READING_CHIP, type ReadingChip, readingBarFor } from '../../core/view/reading-bar.ts';
import { element, elementById } from '../dom/element.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { Preferences } from '../shell/preferences.ts';
import { viewModeOf } from '../shell/state.ts';
import { createChipSheet } from './chip-sheet.ts';

type BarPage = FilePage & { readonly preferences: Preferences };

const ACTIONS: Readonly<Record<string, string>> = {
  [READING_CHIP.CHAPTER]: 'read.toc',
  [READING_CHIP.OUTLINE]: 'read.toc',
  [READING_CHIP.STYLE]: 'view.file-style',
};

export function wireReadingBar(page: BarPage): void {
  const { state, commands } = page;
  const bar = elementById('read-bar');
  const barChips = elementById('read-bar-chips');
  const textChips = elementById('text-bar-chips');
  const pager = elementById('pager', HTMLButtonElement);
  const sheet = createChipSheet(page);
  /** What is drawn, as text: it is compared with every frame of scrolling. */
  const drawn = { pager: '', chips: '' };

  function chipsNow(): readonly ReadingChip[] {
    const { file, over, options, contents, textSize } = state;
    if (!file || over) return [];
    return readingBarFor({
      domain: file.domain,
      options,
      viewMode: viewModeOf(state),
      state: {
        ...file.facts?.(),
        hasOutline: contents.length > 0,
        zoom: file.zoom?.factor,
        fontSizeLabel: FONT_SIZES.find(({ id }) => id === textSize)?.label,
      },
    });
  }

  function draw(): void {
    const chips = chipsNow();
    const isText = state.file?.kind === 'text';
    const page = isText ? undefined : chips.find(({ id }) => id === READING_CHIP.PAGE);
    drawPager(page);
    drawChips(
      chips.filter((chip) => chip !== page),
      isText,
    );
  }

  /** The pages of a book are still counted while a person chooses something: an open sheet stays. */
  function drawPager(page: ReadingChip | undefined): void {
    const signature = JSON.stringify(page ?? null);
    if (signature === drawn.pager) return;
    drawn.pager = signature;
    pager.textContent = page?.value ?? '';
    pager.disabled = !page?.available;
    pager.title = page?.hint || page?.reason || '点击跳到指定页';
  }

  function drawChips(chips: readonly ReadingChip[], isText: boolean): void {
    const signature = JSON.stringify([isText, chips]);
    if (signature === drawn.chips) return;
    drawn.chips = signature;
    sheet.close();
    const hadFocus = document.activeElement?.closest<HTMLElement>('[data-chip]')?.dataset.chip;
    const buttons = chips.map(drawChip);
    textChips.replaceChildren(...(isText ? buttons : []));
    barChips.replaceChildren(...(isText ? [] : buttons));
    bar.classList.toggle('on', !isText && chips.length > 0);
    if (hadFocus !== undefined) buttons.find(({ dataset }) => dataset.chip === hadFocus)?.focus();
  }

  function drawChip(chip: ReadingChip): HTMLButtonElement {
    const { id, kind, label, value, valueLabels, available, notice, reason, hint } = chip;
    const shown = kind === CHIP_KIND.SWITCH ? valueLabels[value]! : value;
    const button = element('button', {
      type: 'button',
      className: 'rb-chip',
      disabled: !available,
      title: notice || reason || hint || label,
    });
    button.dataset.chip = id;
    button.classList.toggle('notice', notice !== '');
    if (!chip.direct) button.ariaHasPopup = 'dialog';
    if (label !== '') button.append(element('span', { textContent: label }));
    if (shown !== '') {
      const longest = Math.max(...Object.values(valueLabels).map(({ length }) => length), 0);
      button.style.setProperty('--longest', String(longest));
      button.append(element('b', { textContent: shown, dir: 'auto' }));
    }
    button.addEventListener('click', ({ detail }) => {
      if (chip.direct) commands.run(ACTIONS[id]!);
      else sheet.openAt(button, chip, detail === 0);
    });
    return button;
  }

  pager.addEventListener('click', ({ detail }) => {
    const chip = chipsNow().find(({ id }) => id === READING_CHIP.PAGE);
    if (chip) sheet.openAt(pager, chip, detail === 0);
  });
  page.onChange(['file', 'over', 'options', 'viewMode', 'contents', 'textSize'], draw);
  page.positions.onMoved(() => {
    if (state.file?.facts || state.file?.zoom) draw();
  });
}
