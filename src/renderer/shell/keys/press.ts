/**
 * Which press is meant. Names of keys are compared as they stand: with Ctrl "b" is the key alone, "B" the one with Shift.
 * "Ctrl" is Ctrl or Command, but what Command with H and M does is for the system to do.
 */

export type Press = KeyboardEvent;
export type Meant = (press: Press) => boolean;

const holdsCtrl = ({ ctrlKey, metaKey, key }: Press) => ctrlKey || (metaKey && !/^[hm]$/i.test(key));

/** A letter as Shift alone makes it: Caps Lock turns its case around, and beside Command macOS leaves it small. */
function nameOf({ key, shiftKey }: Press): string {
  if (!/^[a-z]$/i.test(key)) return key;
  return shiftKey ? key.toUpperCase() : key.toLowerCase();
}

export function key(...names: readonly string[]): Meant {
  return (press) => names.includes(press.key);
}

export function ctrl(...names: readonly string[]): Meant {
  return (press) => holdsCtrl(press) && names.includes(nameOf(press));
}

/** Alt alone: with Ctrl it is the key that types a third character. On macOS Alt does, and the letter's place counts. */
export function alt(...names: readonly string[]): Meant {
  const isMeant = ({ key, code }: Press) =>
    names.includes(key) || (!/^[a-z]$/i.test(key) && names.some((name) => code === `Key${name}`));
  return (press) => press.altKey && !press.ctrlKey && !press.metaKey && isMeant(press);
}

export function withShift(meant: Meant): Meant {
  return (press) => press.shiftKey && meant(press);
}

/** On some keyboards Ctrl with Alt types a character. */
export function withoutAlt(meant: Meant): Meant {
  return (press) => !press.altKey && meant(press);
}

export function withoutShift(meant: Meant): Meant {
  return (press) => !press.shiftKey && meant(press);
}

/** The key in this place of the keyboard, whatever character Shift or Alt make of it; never one that types it. */
export function ctrlAt(code: string, also: 'shiftKey' | 'altKey'): Meant {
  return (press) =>
    (press.ctrlKey || press.metaKey) &&
    press[also] &&
    press.code === code &&
    !press.getModifierState('AltGraph');
}

/** What a key does where the row stands. In a list the first row that is meant and possible acts. */
export interface KeyRow {
  readonly meant: Meant;
  readonly act: (press: Press) => void;
  /** Always, when absent. */
  readonly possible?: () => boolean;
  /** The browser answers the press, too. */
  readonly isBrowsers?: true;
}
