/** A field of a form that Word draws by itself: whether it is ticked, or what was chosen, stands nowhere in the text. */

import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf } from '../markup.ts';
import { isOn } from './styles.ts';

export class FormField {
  #isTicked = false;
  #chosen: number | undefined;
  readonly #choices: string[] = [];

  /** A property of the field. Its default comes before the state of a box and after the choice from a list. */
  take(name: string, attributes: string): void {
    const value = () => attrOf(attributes, 'w:val') ?? '';
    if (name === 'w:listentry') this.#choices.push(decodeEntities(value()));
    if (name === 'w:checked' || name === 'w:default') this.#isTicked = isOn(attributes);
    if (name === 'w:result' || name === 'w:default') this.#chosen ??= Number(value());
  }

  get box(): string {
    return this.#isTicked ? '☒' : '☐';
  }

  get choice(): string {
    return this.#choices[this.#chosen ?? 0] ?? '';
  }
}
