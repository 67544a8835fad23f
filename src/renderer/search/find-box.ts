/**
 * The field with its two chips, which together say what is searched for. What can't be understood is told at once, and
 * everything that would read or write a whole file with it is greyed.
 */

import { type QuerySpec, type QueryValidity, validateQuery } from '../../core/text/query.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { TabElements } from './markup.ts';

export interface FindBox {
  query(): QuerySpec;
  /** Puts a whole query there; nothing is searched. */
  setQuery(query: QuerySpec): void;
  toggle(chip: 'regex' | 'case'): void;
  setCaseChip(counts: boolean): void;
  refreshQueryValidity(): QueryValidity['state'];
  /** A button that stays usable with a query that isn't; null for none. */
  keepEnabled(button: HTMLButtonElement | null): void;
  /** Greys a button until its work is done. */
  during(button: HTMLButtonElement, work: Promise<unknown>): Promise<void>;
}

export function createFindBox({ field, findBox, chips, queryError, tools, replace }: TabElements): FindBox {
  const wholeFile = [tools.filter, tools.extract, replace.preview, replace.current, replace.all];
  const busy = new Set<HTMLButtonElement>();
  let kept: HTMLButtonElement | null = null;
  /** What stood there before an input method began to put a word together: until that is done, it is the query. */
  let settled: string | null = null;
  field.addEventListener('compositionstart', () => {
    settled = field.value;
  });
  field.addEventListener('compositionend', () => {
    settled = null;
  });

  const isLit = (chip: HTMLElement) => chip.classList.contains('on');

  function light(chip: HTMLElement, isOn: boolean): void {
    chip.classList.toggle('on', isOn);
    chip.ariaPressed = String(isOn);
  }

  function setCaseChip(counts: boolean): void {
    light(chips.case, counts);
    chips.case.title = withKeys(`区分大小写（Alt+C）。当前：${counts ? '区分' : '忽略'}`);
  }

  const query = (): QuerySpec => ({
    text: settled ?? field.value,
    mode: isLit(chips.regex) ? 'regex' : 'plain',
    ignoreCase: !isLit(chips.case),
  });

  function refreshQueryValidity(): QueryValidity['state'] {
    const { state, message } = validateQuery(query());
    const isWrong = state === 'error';
    findBox.classList.toggle('invalid', isWrong);
    field.ariaInvalid = String(isWrong);
    queryError.textContent = message;
    queryError.hidden = !isWrong;
    for (const button of wholeFile) {
      button.disabled = busy.has(button) || (isWrong && button !== kept);
    }
    return state;
  }

  light(chips.regex, false);
  setCaseChip(true);

  return {
    query,
    setCaseChip,
    refreshQueryValidity,
    setQuery({ text, mode, ignoreCase }) {
      field.value = text;
      light(chips.regex, mode === 'regex');
      setCaseChip(!ignoreCase);
    },
    toggle(name) {
      const isOn = !isLit(chips[name]);
      if (name === 'case') setCaseChip(isOn);
      else light(chips.regex, isOn);
    },
    keepEnabled(button) {
      kept = button;
      refreshQueryValidity();
    },
    async during(button, work) {
      busy.add(button);
      refreshQueryValidity();
      await work;
      busy.delete(button);
      refreshQueryValidity();
    },
  };
}
