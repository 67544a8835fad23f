/** What fonts of signs, such as Wingdings, show for a character: Word writes only its place in the font. */

import { codePoint } from 'dingbat-to-unicode';

/** For a place that nobody knows. */
const UNKNOWN = '\ufffd';

/** Such fonts have their signs at these places, or 0xF000 behind them. */
const LAST_PLACE = 0xff;
const PRIVATE = 0xf000;

/** Signs that few fonts have, each before one that looks the same and that most have. */
const COMMON = new Map(
  '🗹☑ 🗷☒ 🗵☒ ⮽☒ ⌧☒ 🗸✓ 🗶✗ 🗴✗ 🞎☐ 🞏□ 🞐□ 🞑□ 🞒□ 🞓□ ◼■ ◾■ ⚫● 🔾○ 🞅○ 🞆○ 🞇○ 🞈○ 🞉○ 🔿○ ⭘○ 🞊◎ 🞋◎ 🞟◆ ⬧◆ ⬩◆ ⬥◆ ⬝▪ 🞍▪ 🞄· ⮚➢ 🄋⓪ 🄌⓿'
    .split(' ')
    .map((pair) => [...pair] as [rare: string, common: string]),
);

/** The sign at a place of a font, written in hexadecimal digits. The font may also be an ordinary one. */
export const signOf = (font: string, place: string): string => signAt(font, Number.parseInt(place, 16));

function signAt(font: string, place: number): string {
  const isPrivate = place >= PRIVATE && place <= PRIVATE + LAST_PLACE;
  const sign = codePoint(font, isPrivate ? place - PRIVATE : place);
  if (sign) return arrowOf(sign.codePoint) ?? COMMON.get(sign.string) ?? sign.string;
  const isCharacter =
    place >= 0x20 && place <= 0x10ffff && !isPrivate && !(place >= 0xd800 && place < 0xe000);
  return isCharacter ? String.fromCodePoint(place) : UNKNOWN;
}

/** A text as it shows in a font. */
export function textIn(font: string, text: string): string {
  if (!isOfSigns(font)) return text;
  return text.replace(/[\x21-\xff\uf020-\uf0ff]/g, (character) => signAt(font, character.charCodeAt(0)));
}

const isOfSigns = (font: string) => codePoint(font, 0x21) !== undefined;

/** Those of every weight lie here in the same order. */
const arrowOf = (code: number): string | undefined =>
  code >= 0x1f860 && code <= 0x1f887 ? '←↑→↓↖↗↘↙'[code % 8] : undefined;
