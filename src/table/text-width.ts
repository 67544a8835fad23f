/** How wide a text is, in character cells, of which East Asian characters take two. */

const WIDE =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\u4dbf\u4e00-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe10-\ufe19\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]/;

const widthOfCharacter = (char: string) => (WIDE.test(char) ? 2 : 1);

export function visualWidth(text = ''): number {
  if (/^[\x00-\x7f]*$/.test(text)) return text.length;
  let width = 0;
  for (const char of text) width += widthOfCharacter(char);
  return width;
}

const OF_KNOWN_WIDTH = new RegExp(`^(?:[ -~]|${WIDE.source})*$`);

/** False for a text of other characters too: only the browser knows how wide it draws them. */
export const surelyFits = (text: string, width: number): boolean =>
  visualWidth(text) <= width && OF_KNOWN_WIDTH.test(text);
