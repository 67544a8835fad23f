/**
 * One load of a page, as the main process speaks to it: messages arrive whole and in the order sent, but for those with a
 * text that can wait. All pages share
 * one pipe to the browser, so each sends small pieces and waits for its page to take them; the rest stays in the
 * page's own queue here. Ends with the load, and drops what still waits.
 */

import type { Backlog } from '../../bridge/transport.ts';
import { RECEIVER, type ToPage } from '../../bridge/wire/messages.ts';
import { PIECE_LENGTH } from '../../bridge/wire/pieces.ts';
import { createValueCodec, LONG_TEXT } from '../../bridge/wire/values.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { Session } from '../browser/connection.ts';
import { deferred } from '../deferred.ts';
import { SlicedText } from '../sliced-text.ts';
import { WholeFile } from '../whole-file.ts';
import { byteText, slicesOfBytes } from './byte-text.ts';

export interface PageStream {
  send(message: ToPage): Backlog;
  /** Evaluates an expression in this load and nowhere else; answers with the object's id. */
  objectOf(expression: string): Promise<string>;
  readonly ended: boolean;
  end(): void;
}

const MOST_UNANSWERED = 8;
/** A page with more than this in its queue, in UTF-16 units, is behind. It takes about a tenth of a second. */
const BEHIND_LENGTH = 1024 * 1024;

interface Waiting {
  readonly text: string;
  readonly files: readonly PassengerFile[];
  /** The text is a slice of one that a later message names; absent for a message. */
  readonly passenger?: number;
  /** The slices behind this one. Each is taken when its turn comes: it may only be made then. */
  readonly slices?: Iterator<string>;
}

interface Lane {
  readonly queue: Waiting[];
  /** How much of the first text in it has gone. */
  position: number;
}

interface PassengerFile {
  readonly name: number;
  readonly path: string;
}

/** What isn't text, such as zeros, takes many times its length on the way: less of it goes at a time. */
function nextPiece(text: string, from: number): { readonly length: number; readonly content: string } {
  const piece = text.slice(from, from + PIECE_LENGTH);
  const content = JSON.stringify(piece);
  if (content.length <= 2 * PIECE_LENGTH) return { length: piece.length, content };
  const less = piece.slice(0, PIECE_LENGTH / 8);
  return { length: less.length, content: JSON.stringify(less) };
}

export function createPageStream(session: Session, contextId: number): PageStream {
  const inOrder: Lane = { queue: [], position: 0 };
  /** Goes on while nothing else is to be sent. */
  const patient: Lane = { queue: [], position: 0 };
  /** What the message that is being encoded takes along. */
  let files: PassengerFile[] = [];
  let texts: Waiting[] = [];
  let canWait = false;
  let lastPassenger = 0;
  let unanswered = 0;
  let handingOver = false;
  let ended = false;
  /** The length of what stands in the queue. */
  let waiting = 0;
  let caughtUp: ReturnType<typeof deferred<void>> | undefined;

  const endBacklog = () => {
    caughtUp?.resolve();
    caughtUp = undefined;
  };

  const codec = createValueCodec({
    ...byteText,
    bytesToText: (bytes) =>
      bytes.length > LONG_TEXT ? new SlicedText(slicesOfBytes(bytes)) : byteText.bytesToText(bytes),
    board(value) {
      if (typeof value === 'string') texts.push({ text: value, files: [], passenger: ++lastPassenger });
      else if (value instanceof SlicedText) {
        const slices = value.slices[Symbol.iterator]();
        canWait ||= value.canWait;
        texts.push({ text: '', files: [], passenger: ++lastPassenger, slices });
      } else if (value instanceof WholeFile) files.push({ name: ++lastPassenger, path: value.path });
      else return undefined;
      return lastPassenger;
    },
  });

  const evaluate = (expression: string) => session.call('Runtime.evaluate', { expression, contextId });

  async function objectOf(expression: string): Promise<string> {
    const { result } = await evaluate(expression);
    if (!result.objectId) throw new Error(`The page has no ${expression}`);
    return result.objectId;
  }

  async function handOver(files: readonly PassengerFile[]): Promise<void> {
    for (const { name, path } of files) {
      const objectId = await objectOf(`${RECEIVER}.fileInput(${name})`);
      await session.call('DOM.setFileInputFiles', { files: [path], objectId });
      await session.call('Runtime.releaseObject', { objectId });
    }
  }

  /** A load that ends takes its answers along: then nothing waits for them either. */
  const settled = (work: Promise<unknown>, then: () => void) => void work.catch(mayFail).finally(then);

  /** Puts the next slice of the first text in the queue in the place of the one that has gone. */
  function nextSlice({ queue }: Lane, slices: Iterator<string>): void {
    const next = slices.next();
    if (next.done) {
      queue.shift();
      return;
    }
    queue[0] = { ...queue[0]!, text: next.value };
    waiting += next.value.length;
  }

  /** The pieces of a message follow each other, those of its texts need not. */
  function nextLane(): Lane {
    const isInMessage = patient.position > 0 && patient.queue[0]!.passenger === undefined;
    return isInMessage || inOrder.queue.length === 0 ? patient : inOrder;
  }

  function pump(): void {
    while (!ended && !handingOver && unanswered < MOST_UNANSWERED) {
      const lane = nextLane();
      const { queue, position } = lane;
      if (queue.length === 0) break;
      const { text, passenger, files, slices } = queue[0]!;
      if (position === 0 && files.length > 0) {
        handingOver = true;
        queue[0] = { text, files: [] };
        settled(handOver(files), () => {
          handingOver = false;
          pump();
        });
        return;
      }
      if (slices && position === text.length) {
        lane.position = 0;
        nextSlice(lane, slices);
        continue;
      }
      const { length, content } = nextPiece(text, position);
      lane.position += length;
      waiting -= length;
      const last = lane.position === text.length;
      if (last && !slices) {
        queue.shift();
        lane.position = 0;
      }
      unanswered++;
      const take = passenger === undefined ? `receive(${content},${last})` : `board(${passenger},${content})`;
      settled(evaluate(`${RECEIVER}.${take}`), () => {
        unanswered--;
        pump();
      });
    }
    if (waiting <= BEHIND_LENGTH) endBacklog();
  }

  return {
    send(message) {
      if (ended) return undefined;
      files = [];
      texts = [];
      canWait = false;
      const text = codec.encode(message);
      const { queue } = canWait ? patient : inOrder;
      for (const next of [...texts, { text, files }]) {
        queue.push(next);
        waiting += next.text.length;
      }
      pump();
      if (waiting > BEHIND_LENGTH) caughtUp ??= deferred();
      return caughtUp?.promise;
    },
    objectOf,
    get ended() {
      return ended;
    },
    end() {
      ended = true;
      inOrder.queue.length = patient.queue.length = 0;
      endBacklog();
    },
  };
}
