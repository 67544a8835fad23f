/**
 * What a text is to any structure: its separators, and between them only which types each piece could have. A column has
 * thousands of values but a handful of forms, and whatever reads a form reads every text of it.
 */

import { isAtom } from './grammar.ts';

/** A form, itself a text that reads as the others do, and how many texts have it. */
export type Forms = ReadonlyMap<string, number>;

/** One piece for each set of types, the most particular first. */
const PIECES = ['0'.repeat(32), '0', '0.5', 'a'.repeat(32), 'true'].map((piece) => [piece, typesOf(piece)]);

export function formsOf(texts: readonly string[], separators: readonly string[]): Forms {
  const forms = new Map<string, number>();
  const known = new Map<string, string>();
  const formOf = (piece: string) => {
    let form = known.get(piece);
    if (form === undefined) known.set(piece, (form = pieceLike(piece)));
    return form;
  };
  for (const text of texts) {
    let form = '';
    let from = 0;
    for (let at = 0; at < text.length; at++) {
      if (!separators.includes(text[at]!)) continue;
      form += formOf(text.slice(from, at)) + text[at];
      from = at + 1;
    }
    form += formOf(text.slice(from));
    forms.set(form, (forms.get(form) ?? 0) + 1);
  }
  return forms;
}

function pieceLike(piece: string): string {
  if (piece.trim() === '') return piece && ' ';
  const types = typesOf(piece);
  return PIECES.find(([, each]) => each === types)?.[0] ?? 'x';
}

function typesOf(piece: string): string {
  return (['int', 'float', 'uuid', 'bool'] as const).filter((type) => isAtom(type, piece)).join();
}
