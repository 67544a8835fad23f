/** Numbers as lists and notes have them. */

const ROMAN: readonly (readonly [value: number, letters: string])[] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];

/** A number as the list's `type` has it: in letters, in Roman numerals, else in digits. */
export function numeral(number: number, type: string): string {
  let letters = '';
  if (/^a$/i.test(type) && number > 0 && number <= 26) letters = String.fromCharCode(96 + number);
  if (/^i$/i.test(type) && number > 0 && number < 4000) {
    let rest = number;
    for (const [value, sign] of ROMAN) {
      for (; rest >= value; rest -= value) letters += sign;
    }
  }
  if (!letters) return String(number);
  return type === type.toUpperCase() ? letters.toUpperCase() : letters;
}
