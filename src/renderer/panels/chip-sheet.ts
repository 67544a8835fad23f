/** The sheet that a chip of the reading bar opens: its values, or a page to go to. A choice goes to the open file. */

import { FONT_SIZES } from '../../core/paper/typography.ts';
import { DOMAIN } from '../../core/text/domains.ts';
import type { OptionId } from '../../core/view/display-options.ts';
import { READING_CHIP, type ReadingChip } from '../../core/view/reading-bar.ts';
import { createChoice } from '../dom/choice.ts';
import { element, elementById } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { FilePage } from '../shell/file-page.ts';
import { focusReading } from '../shell/keys/focus.ts';
import type { Preferences } from '../shell/preferences.ts';
import { createZoomButtons } from './zoom-buttons.ts';

export interface ChipSheet {
  /** At the chip's button; closes when it is open there. The keyboard goes into it when it came by keyboard. */
  openAt(anchor: HTMLElement, chip: ReadingChip, byKeyboard: boolean): void;
  /**
   * The reading bar calls this before it replaces its chips, because the sheet may stand at a
   * button that is about to leave the page.
   */
  close(): void;
}

/**
 * All chips share one popover, so at most one sheet is open, and its anchor tells which button it
 * belongs to.
 */
export function createChipSheet(page: FilePage & { readonly preferences: Preferences }): ChipSheet {
  const { state } = page;
  const popover = createPopover(elementById('rb-pop'));

  function openAt(anchor: HTMLElement, chip: ReadingChip, byKeyboard: boolean): void {
    // Compares the button itself and not the chip's id: a chip that was drawn again counts as
    // another anchor, and the sheet opens anew.
    if (popover.anchor === anchor) {
      popover.close();
      return;
    }
    const title = element('h2', { id: 'rb-pop-title', textContent: titleOf(chip) });
    const content = contentOf(chip);
    popover.open(anchor, title, content);
    // Focus can only go to what is in the document, so this follows `open`. The page field takes
    // the keyboard even after a mouse click, since it is there to be typed in; other sheets take
    // it only from a keyboard, at the choice's one tab stop.
    if (chip.id === READING_CHIP.PAGE) content.querySelector('input')!.focus();
    else if (byKeyboard) content.querySelector<HTMLElement>('button[tabindex="0"]')?.focus();
  }

  const isPicture = () => state.file?.domain === DOMAIN.IMAGE;

  function titleOf({ id, label, value }: ReadingChip): string {
    // Empty strings fall through as well: a chip with the label '' and the value '12' is titled
    // '12'.
    return id === READING_CHIP.PAGE && isPicture() ? '跳到第几张' : label || value || '选项';
  }

  function contentOf(chip: ReadingChip): HTMLElement {
    switch (chip.id) {
      case READING_CHIP.PAGE:
        return pageField();
      case READING_CHIP.ZOOM:
        return createZoomButtons(() => state.file?.zoom, popover.close).element;
      case READING_CHIP.SIZE:
        return sizes();
      default:
        return values(chip);
    }
  }

  function values({ option, label, values, valueLabels, value }: ReadingChip): HTMLElement {
    const refusal = element('p', { className: 'rb-refused', role: 'status' });
    const choice = createChoice(
      label,
      values.map((each) => [each, valueLabels[each]!]),
      (chosen) => {
        // `undefined` means that the option was changed. Any string is a refusal, even an empty
        // one, which gets the general words about the window's width; the sheet then stays open so
        // that they can be read.
        const reason = page.options.changeOption(option as OptionId, chosen);
        if (reason === undefined) popover.close();
        else refusal.textContent = `⊘ ${reason || '当前窗口宽度放不下'}`;
      },
    );
    choice.show(value);
    return element('div', {}, choice.element, refusal);
  }

  function sizes(): HTMLElement {
    const choice = createChoice(
      '字号',
      FONT_SIZES.map(({ id, label }) => [id, label]),
      (size) => {
        // The text size is a preference and not a display option of the file, so there is no
        // refusal to show and the sheet closes at once.
        page.preferences.choose({ size });
        popover.close();
      },
    );
    choice.show(state.textSize);
    return choice.element;
  }

  function pageField(): HTMLElement {
    // A file without facts, or whose facts lack a page count, counts as one page. With 320
    // estimated pages the placeholder reads '1–约 320'.
    const { pages = 1, estimate } = state.file?.facts?.() ?? {};
    const field = element('input', {
      type: 'number',
      min: '1',
      max: String(pages),
      placeholder: `1–${estimate ? '约 ' : ''}${pages}`,
      ariaLabel: isPicture() ? '跳到第几张' : '跳到第几页',
    });
    const go = element('button', { className: 'primary', textContent: '跳转' });
    const form = element('form', { className: 'rb-page', noValidate: true }, field, go);
    form.addEventListener('submit', (event) => {
      // Without this the browser would submit the form and load the page anew.
      event.preventDefault();
      const wanted = Math.round(field.valueAsNumber);
      // Written as a negation for the sake of NaN, which an empty field gives: `NaN < 1` is false
      // and would let it through. 2.6 becomes page 3 and 0.4 becomes 0, which is ignored. `max`
      // isn't enforced, as the form has `noValidate`; a larger number is passed on as it is.
      if (!(wanted >= 1)) return;
      popover.close();
      state.file?.goToPage?.(wanted);
      focusReading(page.elements.stage);
    });
    return form;
  }

  // `close` is handed out detached from the popover, as it is to the zoom buttons, so it must not
  // depend on `this`.
  return { openAt, close: popover.close };
}
