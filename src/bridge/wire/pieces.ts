/**
 * Long messages in pieces: the browser passes short texts on several times as fast, and those of other pages get
 * through in between.
 */

/** In UTF-16 units. */
export const PIECE_LENGTH = 32 * 1024;

const MORE = '+';
const LAST = '.';

export function speakInPieces(text: string, speak: (piece: string) => void): void {
  let from = 0;
  while (text.length - from > PIECE_LENGTH) {
    const to = from + PIECE_LENGTH - (endsInHalf(text, from + PIECE_LENGTH) ? 1 : 0);
    speak(MORE + text.slice(from, to));
    from = to;
  }
  speak(LAST + text.slice(from));
}

/** Half of a character that takes two units would be lost on the way. */
function endsInHalf(text: string, end: number): boolean {
  const unit = text.charCodeAt(end - 1);
  return unit >= 0xd800 && unit < 0xdc00;
}

export interface PieceJoiner {
  /** The whole text with its last piece, before that null. */
  add(piece: string): string | null;
  /** Forgets a text whose speaker is gone. */
  clear(): void;
}

export function createPieceJoiner(): PieceJoiner {
  let pieces: string[] = [];
  return {
    add(piece) {
      pieces.push(piece.slice(1));
      if (piece.startsWith(MORE)) return null;
      const text = pieces.join('');
      pieces = [];
      return text;
    },
    clear() {
      pieces = [];
    },
  };
}
