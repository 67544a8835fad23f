/** What a page and the main process say to each other on the page's one ordered stream. */
import type { PageFacts } from '../transport.ts';

/** The function through which a page speaks; the page's first script takes it off the global object. */
export const BINDING = '__koviSend';
/** The object through which the main process reaches the page; no loop over the global object shows it. */
export const RECEIVER = '__koviReceiver';
/** The id of the document's element that holds a `PageStart`, encoded. */
export const START_ELEMENT = 'kovi-start';

/** What the document brings along for the page's first script. */
export interface PageStart {
  readonly facts: PageFacts;
  readonly answers: AnswersAhead;
}

/** Answers to requests that the page has yet to make. A request is told by its channel and arguments as text. */
export type AnswersAhead = readonly (readonly [request: string, answer: unknown])[];

export const requestText = (channel: string, args: readonly unknown[]) => JSON.stringify([channel, args]);

/** One end of a message port on its way between page and main process. */
export type PortId = number;

export type ToMain =
  /** The first message of every load. */
  | { readonly is: 'hello'; readonly focused: boolean }
  | {
      readonly is: 'request';
      readonly id: number;
      readonly channel: string;
      readonly args: readonly unknown[];
    }
  | { readonly is: 'port-message'; readonly port: PortId; readonly data: unknown }
  /** Files were dropped: the receiver's `dropped` holds them until their paths arrive. */
  | { readonly is: 'drop'; readonly id: number }
  | { readonly is: 'first-frame' }
  /** The window may have changed its size, state or visibility. */
  | { readonly is: 'window-changed' }
  | { readonly is: 'focus'; readonly focused: boolean }
  /** The page asks for a window of its own at this address. */
  | { readonly is: 'open'; readonly url: string }
  | { readonly is: 'close' };

export type ToPage =
  | { readonly is: 'reply'; readonly id: number; readonly value: unknown }
  | { readonly is: 'failure'; readonly id: number; readonly message: string }
  | { readonly is: 'push'; readonly channel: string; readonly payload: unknown }
  /** A push with a new port beside it. */
  | { readonly is: 'port'; readonly channel: string; readonly payload: unknown; readonly port: PortId }
  | { readonly is: 'port-message'; readonly port: PortId; readonly data: unknown }
  | { readonly is: 'port-closed'; readonly port: PortId }
  /** "" for a file without a place on the disk. */
  | { readonly is: 'paths'; readonly drop: number; readonly paths: readonly string[] };

/** What `RECEIVER` names in the page. */
export interface Receiver {
  /** Takes the next piece of a message; the message is complete with its last one. */
  receive(piece: string, last: boolean): void;
  /** Takes the next piece of a long text that a later message names. */
  board(passenger: number, piece: string): void;
  /** The element into which the browser puts the whole file that a later message names. */
  fileInput(passenger: number): unknown;
  dropped(id: number): readonly unknown[];
}
