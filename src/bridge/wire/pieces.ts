/**
 * Long messages in pieces: the browser passes short texts on several times as fast, and those of other pages get
 * through in between.
 */

/** In UTF-16 units. */
export const PIECE_LENGTH = 32 * 1024;

const MORE = '+';
const LAST = '.';
/** These begin the pieces of a long text that the message to come names by its place among those before it. */
const PASSENGER_MORE = '>';
const PASSENGER_LAST = '|';

/** `passengers`: the long texts of the message. */
export function speakInPieces(
  text: string,
  passengers: readonly string[],
  speak: (piece: string) => void,
): void {
  for (const passenger of passengers) speakOne(passenger, PASSENGER_MORE, PASSENGER_LAST, speak);
  speakOne(text, MORE, LAST, speak);
}

function speakOne(text: string, more: string, last: string, speak: (piece: string) => void): void {
  let from = 0;
  while (text.length - from > PIECE_LENGTH) {
    const to = from + PIECE_LENGTH - (endsInHalf(text, from + PIECE_LENGTH) ? 1 : 0);
    speak(more + text.slice(from, to));
    from = to;
  }
  speak(last + text.slice(from));
}

/** Half of a character that takes two units would be lost on the way. */
function endsInHalf(text: string, end: number): boolean {
  const unit = text.charCodeAt(end - 1);
  return unit >= 0xd800 && unit < 0xdc00;
}

export interface PieceJoiner {
  /** The whole text with its last piece, before that null. */
  add(piece: string): string | null;
  /** The long texts that came before the text, for whoever reads it at once. */
  passenger(place: number): string | undefined;
  /** Forgets a text whose speaker is gone. */
  clear(): void;
}

export function createPieceJoiner(): PieceJoiner {
  let pieces: string[] = [];
  let passengers: string[] = [];
  let isTaken = false;
  return {
    add(piece) {
      if (isTaken) passengers = [];
      isTaken = false;
      pieces.push(piece.slice(1));
      const kind = piece[0];
      if (kind === MORE || kind === PASSENGER_MORE) return null;
      const text = pieces.join('');
      pieces = [];
      isTaken = kind === LAST;
      if (isTaken) return text;
      passengers.push(text);
      return null;
    },
    passenger: (place) => passengers[place],
    clear() {
      pieces = [];
      passengers = [];
    },
  };
}
