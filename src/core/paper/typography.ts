/** The type of the paper: the sizes of books and of texts, and the band of line heights. */

/** The font sizes of books, in px, in the order of the selector. The medium one stands in for an unknown id. */
export const FONT_SIZES = [
  { id: 'small', label: '小', px: 17 },
  { id: 'medium', label: '中', px: 19 },
  { id: 'large', label: '大', px: 21 },
] as const;

const [, MEDIUM] = FONT_SIZES;

/** The size of letters until a person chooses another one. */
export const USUAL_SIZE = MEDIUM.id;

export const DEFAULT_FONT_SIZE = MEDIUM.px;

/** The font sizes of texts, in px, by the same ids. */
export const TEXT_SIZES: Readonly<Record<string, number>> = { small: 12, medium: 13, large: 15 };

/** Line heights as multiples of the font size. */
export const LINE_HEIGHT = { MIN: 1.65, MAX: 1.8, DEFAULT: 1.7 } as const;

export function getFontSize(id: string | null | undefined): number {
  return (FONT_SIZES.find((size) => size.id === id) ?? MEDIUM).px;
}
