/**
 * The pieces of a line of formatted JSON, by their colours. Such a line has a fixed shape (indent, key, colon, value,
 * comma), so it is split by that and never parsed again: a row costs the same however deep it stands or long it is.
 */

export type PieceClass =
  'json-key' | 'json-string' | 'json-number' | 'json-bool' | 'json-null' | 'json-collapsed';

/** Together the pieces give the line, character for character. */
export interface Piece {
  readonly text: string;
  readonly className?: PieceClass;
}

const BARE_KEY = /[A-Za-z_$][\w$]*/y;
const COLON = /:\s*/y;

export function piecesOfLine(line: string): Piece[] {
  const indent = line.length - line.trimStart().length;
  const pieces: Piece[] = [{ text: line.slice(0, indent) }];
  let value = indent;
  const keyEnd = line[indent] === '"' ? stringEnd(line, indent) : matchEnd(BARE_KEY, line, indent);
  const colonEnd = keyEnd === -1 ? -1 : matchEnd(COLON, line, keyEnd);
  if (colonEnd !== -1) {
    pieces.push(
      { text: line.slice(indent, keyEnd), className: 'json-key' },
      { text: line.slice(keyEnd, colonEnd) },
    );
    value = colonEnd;
  }
  const end = line.endsWith(',') ? line.length - 1 : line.length;
  const text = line.slice(value, end);
  pieces.push({ text, className: classOf(text) }, { text: line.slice(end) });
  return pieces.filter((piece) => piece.text !== '');
}

/** The offset after the string that begins at `start`; −1 when it does not end. */
export function stringEnd(line: string, start: number): number {
  for (let quote = line.indexOf('"', start + 1); quote !== -1; quote = line.indexOf('"', quote + 1)) {
    let escapes = 0;
    while (line[quote - 1 - escapes] === '\\') escapes++;
    if (escapes % 2 === 0) return quote + 1;
  }
  return -1;
}

function matchEnd(pattern: RegExp, line: string, at: number): number {
  pattern.lastIndex = at;
  return pattern.test(line) ? pattern.lastIndex : -1;
}

function classOf(value: string): PieceClass | undefined {
  if (value.startsWith('⟨')) return 'json-collapsed';
  if (value.startsWith('"')) return 'json-string';
  if (value === 'true' || value === 'false') return 'json-bool';
  if (value === 'null') return 'json-null';
  // A row of a log, which stands among formatted ones as it is, often begins with a date.
  return /^-?[\d.]/.test(value) && !/\s/.test(value) ? 'json-number' : undefined;
}
