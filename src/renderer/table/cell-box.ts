/** The box over a cell: a field, and below it the reason when its value can't be taken. It never leaves the window. */

import { RETURN_SIGN, withReturnSigns } from '../../core/text/line-ends.ts';
import { element } from '../dom/element.ts';

export class CellBox {
  readonly field = element('input', {
    id: 'ce-input',
    autocomplete: 'off',
    spellcheck: false,
    ariaLabel: '单元格',
  });
  /** Why the value was refused. */
  reason = '';
  #before = '';
  readonly #hint = element('p', { id: 'ce-hint', role: 'alert' });
  readonly #box = element(
    'div',
    { id: 'cell-editor', className: 'ui', role: 'region', ariaLabel: '编辑单元格' },
    this.field,
    this.#hint,
  );

  constructor() {
    document.body.append(this.#box);
    this.field.addEventListener('input', () => this.#box.classList.remove('bad'));
  }

  /** What the cell shall say: until somebody types, the very text that it said before. */
  get value(): string {
    const typed = this.field.value;
    if (typed === withReturnSigns(this.#before)) return this.#before;
    return this.#before.includes('\r') ? typed.replaceAll(RETURN_SIGN, '\r') : typed;
  }

  open(cell: HTMLElement, value: string): void {
    this.reason = this.#hint.textContent = '';
    this.#box.classList.remove('bad');
    this.#box.classList.add('on');
    this.moveTo(cell);
    this.#before = value;
    this.field.value = withReturnSigns(value);
    this.field.select();
  }

  /** What is being typed goes on. */
  moveTo(cell: HTMLElement): void {
    const { left, top, width, height } = cell.getBoundingClientRect();
    const { fontFamily, fontSize } = getComputedStyle(cell);
    Object.assign(this.field.style, {
      ...{ fontFamily, fontSize, height: `${height}px` },
      width: `${Math.min(Math.max(width, 120), 2.5 * width)}px`,
    });
    this.#placeAt(left, top);
  }

  refuse(reason: string): void {
    this.reason = this.#hint.textContent = reason;
    this.#box.classList.add('bad');
    const { left, top } = this.#box.getBoundingClientRect();
    this.#placeAt(left, top);
  }

  close(): void {
    this.#box.classList.remove('on');
  }

  #placeAt(left: number, top: number): void {
    const { offsetWidth, offsetHeight, style } = this.#box;
    style.left = `${Math.max(0, Math.min(left, innerWidth - offsetWidth))}px`;
    style.top = `${Math.max(0, Math.min(top, innerHeight - offsetHeight))}px`;
  }
}
