/** One display option in the style tab: its name, its values, and why it can't be used at the moment. */

import type { OptionSet, OptionSpec } from '../../core/view/display-options.ts';
import { availability, valueLabel } from '../../core/view/option-rules.ts';
import { createChoice } from '../dom/choice.ts';
import { element } from '../dom/element.ts';

export interface OptionRow {
  readonly element: HTMLElement;
  /** `viewMode`: the way a text is viewed. */
  show(options: OptionSet, viewMode: string): void;
}

/** Rows that wait for the same thing say so once, under the last of them. */
export function joinReasons(rows: readonly OptionRow[]): void {
  rows.forEach(({ element }, i) => {
    element.classList.toggle('as-next', element.title !== '' && element.title === rows[i + 1]?.element.title);
  });
}

export function drawOptionRow(spec: OptionSpec, choose: (value: string) => void): OptionRow {
  const { id, label, values, valueLabels } = spec;
  const name = element('span', { className: 'opt-label' });
  const choice = createChoice(
    label,
    values.map((value) => [value, valueLabels[value]!]),
    choose,
  );
  const why = element('span', { className: 'opt-why' });
  const row = element('div', { className: 'opt-row' }, name, choice.element, why);
  row.dataset.option = id;
  return {
    element: row,
    show(options, viewMode) {
      const value = options[id] ?? values[0]!;
      const { available, reason } = availability(id, options, viewMode);
      // A value set by hand has no button, so the name tells it.
      name.textContent = values.includes(value) ? label : `${label} · ${valueLabel(id, value)}`;
      choice.show(value, available);
      row.title = reason;
      row.classList.toggle('unavailable', !available);
      why.textContent = available ? '' : `⊘ ${reason}`;
    },
  };
}
