/**
 * Formulas in one line of text: `1/2 mv^2`, `√(a+b)`, `{x+y=1; x-y=0`. Brackets and blanks keep the pieces of a line apart, so no
 * two formulas that differ read the same. All that decides about them stands here.
 */

/** A piece of a line. */
export interface Piece {
  readonly text: string;
  /**
   * What it needs from those beside it. In a `chain` the words at its ends belong to a sign, so no other one joins them, and what
   * is raised behind it would belong to the last word alone. A `row` reads on into whatever stands beside it, and what is `begun`
   * into what follows. An `accent` stands behind the letters that are below it. Nothing disturbs what is `whole`.
   */
  readonly kind: 'text' | 'whole' | 'chain' | 'raised' | 'row' | 'begun' | 'accent';
  /** Of a raised or lowered text: how it reads at its own level. */
  readonly within?: string;
}

/** Words may stand close to them. */
const FREE: ReadonlySet<Piece['kind']> = new Set(['text', 'whole', 'accent']);

export const textPiece = (text: string): Piece => ({ text, kind: 'text' });

const HAN = String.raw`\p{Script=Han}`;
const LETTER = String.raw`[^\P{L}\p{Script=Han}]`;
const NUMBER = String.raw`\p{Nd}+(?:\.\p{Nd}+)?`;
/** A number, or a name that may end in one. Letters behind a number are another word, and so are those beside Chinese ones. */
const WORD = String.raw`(?:${HAN}+|${LETTER}(?:${LETTER}|['′¯˙˜])*\p{Nd}*|${NUMBER}|∞)`;
const POWERS = `${WORD}(?:[_^]${WORD})*`;
const SINGLE = new RegExp(`^${WORD}$`, 'u');
const NUMERATOR = new RegExp(String.raw`^(?:√|\p{Nd}+(?=${LETTER}))?${POWERS}$`, 'u');
const DENOMINATOR = new RegExp(`^√?${POWERS}$`, 'u');
const ACCENTED = new RegExp(`^(?:${LETTER}+|.)$`, 'u');
const LETTERS = new RegExp(`^${LETTER}{2}`, 'u');
/** The end of a text and the beginning of the next, where both would read as one word. */
const JOINT = new RegExp(
  String.raw`^(?:${HAN}{2}|(?:${LETTER}|[\p{Nd}'′¯˙˜])(?:${LETTER}|\.?\p{Nd}|['′])|\.\p{Nd})`,
  'u',
);

export const bracketed = (text: string, bare = SINGLE): string =>
  !text || bare.test(text) ? text : `(${text})`;

export const fraction = (above: string, below: string): string =>
  `${bracketed(above, NUMERATOR)}/${bracketed(below, DENOMINATOR)}`;

/** `level` is "^" for what is raised, "^^" for what stands right above, "_" for both below. */
export const atLevel = (level: string, text: string): string => text && level + bracketed(text);

export const root = (text: string, degree = ''): string => `${atLevel('^', degree)}√${bracketed(text)}`;

/** A vector, say, or a mean. Of a number, only one digit has an accent. */
export const accented = (text: string, accent: string): Piece => ({
  text: bracketed(text, ACCENTED) + accent,
  kind: 'accent',
});

/** A sum, say, with its limits. */
export const summed = (sign: string, from: string, to: string, text: string): string =>
  `${sign}${atLevel('_', from)}${atLevel('^', to)}${text && ` ${bracketed(text, NUMERATOR)}`}`;

/** `before` is what stands in front of the line. */
export function lineOf(pieces: readonly Piece[], before?: Piece): string {
  const line: string[] = [];
  let last = before;
  for (const [at, piece] of pieces.entries()) {
    const next = pieces[at + 1];
    const isDisturbed =
      (piece.kind === 'chain' && next?.kind === 'raised') ||
      (piece.kind === 'begun' && next) ||
      (piece.kind === 'row' && (last || next));
    // Brackets that the formula doesn't have itself are wide ones here.
    const now: Piece = isDisturbed ? { text: `（${piece.text}）`, kind: 'whole' } : piece;
    if (last && isApart(last, now)) line.push(' ');
    line.push(now.text);
    last = now;
  }
  return line.join('');
}

/** A blank parts them. */
export function isApart(last: Piece, piece: Piece): boolean {
  const ends = last.text.slice(-1) + piece.text.slice(0, 2);
  // In x^3 √8 the 3 isn't the degree of the root, and in 1/2 √3 the root isn't below the line.
  const isRoot = piece.kind === 'chain' && (FREE.has(last.kind) ? /^\^/ : /^[√^]/).test(piece.text);
  // In 1/x ^2, from two fields, the square isn't that of x.
  const isPower = piece.kind === 'raised' && last.kind === 'chain';
  // The vector of A, then B, isn't A→B, and in A BC→ it is that of BC.
  const isVector =
    last.kind === 'accent' ? /^→[\p{L}\p{Nd}(]/u.test(ends) : piece.kind === 'accent' && LETTERS.test(ends);
  // 2 1/2 aren't 21 halves, but nobody takes H_2O for anything else.
  const isBound = [last, piece].some(({ kind }) => !FREE.has(kind)) && JOINT.test(ends);
  const isUnit = last.kind === 'raised' && piece.kind !== 'chain' && /^\p{Nd}[\p{L}'′]/u.test(ends);
  return isRoot || isPower || isVector || (isBound && !isUnit);
}
