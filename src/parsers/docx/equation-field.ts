/**
 * What an EQ field draws, in one line of text. Word keeps only its code. In Chinese documents it mostly has characters over each
 * other, such as a tick in a box or a number in a ring: these read as the sign, and words as they follow each other. Formulas
 * stand in a notation in which no two different ones read the same: `1/2 mv^2`, `√(a+b)`, `{x+y=1; x-y=0`. What it has nothing
 * for stays as the code says it.
 */

import { type Call, drawn, trimmed } from './equation-functions.ts';
import { lineOf, type Piece, textPiece } from './linear-formula.ts';

const EQUATION = /^\s*eq\b/i;
/** How a program may have formatted what the field shows. */
const SWITCH = /\\\* *(?:"[^"]*"|[^\s\\]+)/g;
/** A function with its options, of which some have a number or a sign. */
const HEAD = String.raw`\\([a-z])((?: *\\(?:[lrb]c *\\[^a-z]|[a-z]{2,}(?: *-?\d+)?))*) *\(`;
const TOKEN = new RegExp(String.raw`${HEAD}|\\[^a-z]|[(),;]|[^\\(),;]+|\\`, 'gi');
/** No formula has so many functions in each other, and each of them goes through all that stands in it. */
const MOST_DEPTH = 40;

export const isEquation = (code: string): boolean => EQUATION.test(code);

/** What follows the name in the code of a field; empty for any other field. */
export const equationOf = (code: string): string =>
  isEquation(code) ? code.replace(EQUATION, '').replace(SWITCH, '').trim() : '';

/** For the code of a field: a text that stands for itself there. */
export const quoted = (text: string): string => text.replace(/[\\(),;]/g, '\\$&');

/** `before` is what stands in front of it. The kind is that of the end. */
export function drawnBy(equation: string, before?: Piece): Piece {
  const pieces = piecesOf(equation);
  return pieces ? { text: lineOf(pieces, before), kind: pieces.at(-1)?.kind ?? 'text' } : textPiece(equation);
}

/** Null where a bracket is missing, or too many are open. */
function piecesOf(equation: string): readonly Piece[] | null {
  const open: Call[] = [{ name: '', options: '', lines: [[]] }];
  const add = (piece: Piece) => piece.text && open.at(-1)!.lines.at(-1)!.push(piece);
  for (const [token, name, options = ''] of equation.matchAll(TOKEN)) {
    const call = open.at(-1)!;
    if (name || token === '(') open.push({ name: name?.toLowerCase() ?? '', options, lines: [[]] });
    else if (token === ')' && open.length > 1) {
      open.pop();
      add(drawn(call, open.at(-1)!.name));
    } else if (/^[,;]$/.test(token) && call.name) call.lines.push([]);
    else add(textPiece(token.replace(/^\\(?=.)/, '')));
    if (open.length > MOST_DEPTH) return null;
  }
  return open.length > 1 ? null : trimmed(open[0]!.lines[0]!);
}
