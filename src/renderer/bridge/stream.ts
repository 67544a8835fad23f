/**
 * The page's end of its stream to the main process: requests, pushes, message ports, whole files, paths of dropped
 * files. Everything is handled in the order in which the main process sent it.
 */
import type { PageTransport } from '../../bridge/transport.ts';
import {
  type PageStart,
  RECEIVER,
  type Receiver,
  requestText,
  type ToMain,
  type ToPage,
} from '../../bridge/wire/messages.ts';
import { speakInPieces } from '../../bridge/wire/pieces.ts';
import { createValueCodec } from '../../bridge/wire/values.ts';
import { bytesToText, textToBytes } from './byte-text.ts';
import { watchDrops } from './drops.ts';
import { createPorts } from './ports.ts';

type PortTaker = (channel: string, port: MessagePort) => void;

export interface MainProcess {
  readonly transport: PageTransport;
  send(message: ToMain): void;
  /** Takes the ports that come beside a push. */
  onPort(take: PortTaker): void;
}

interface Pending {
  resolve(value: unknown): void;
  reject(reason: Error): void;
}

/** `start`: the encoded `PageStart` of the document. */
export function connectMainProcess(start: string, speak: (text: string) => void): MainProcess {
  const pending = new Map<number, Pending>();
  const subscriptions = new Map<string, Set<{ readonly call: (payload: unknown) => void }>>();
  const fileInputs = new Map<number, HTMLInputElement>();
  const longTexts = new Map<number, string[]>();
  /** The long texts of the message that is being sent. */
  let boarded: string[] = [];
  let lastRequest = 0;
  let takePort: PortTaker = () => {};

  const codec = createValueCodec({
    bytesToText,
    textToBytes,
    board: (value) => (typeof value === 'string' ? boarded.push(value) - 1 : undefined),
    meet(passenger) {
      // No piece comes of an empty text.
      const text = longTexts.get(passenger) ?? [];
      const input = fileInputs.get(passenger);
      longTexts.delete(passenger);
      fileInputs.delete(passenger);
      return input ? input.files?.[0] : text.join('');
    },
  });
  function send(message: ToMain): void {
    boarded = [];
    speakInPieces(codec.encode(message), boarded, speak);
  }
  const { facts, answers } = codec.decode(start) as PageStart;
  /** Each is good for one request, made while the scripts of the document run: later it may be out of date. */
  const answersAhead = new Map(answers);
  const ports = createPorts(send);
  const drops = watchDrops((id) => send({ is: 'drop', id }));

  function settle(id: number): Pending | undefined {
    const request = pending.get(id);
    pending.delete(id);
    return request;
  }

  function publish(channel: string, payload: unknown): void {
    for (const { call } of [...(subscriptions.get(channel) ?? [])]) {
      try {
        call(payload);
      } catch (failure) {
        // One listener's fault is not the next one's.
        reportError(failure);
      }
    }
  }

  function handle(message: ToPage): void {
    switch (message.is) {
      case 'reply':
        settle(message.id)?.resolve(message.value);
        break;
      case 'failure':
        settle(message.id)?.reject(new Error(message.message));
        break;
      case 'push':
        publish(message.channel, message.payload);
        break;
      case 'port':
        takePort(message.channel, ports.open(message.port));
        publish(message.channel, message.payload);
        break;
      case 'port-message':
      case 'port-closed':
        ports.receive(message);
        break;
      case 'paths':
        drops.resolve(message.drop, message.paths);
        break;
    }
  }

  /** What comes while the scripts that listen are still on their way. */
  let early: ToPage[] | null = [];
  addEventListener('DOMContentLoaded', () => {
    answersAhead.clear();
    const messages = early ?? [];
    early = null;
    messages.forEach(handle);
  });

  let pieces: string[] = [];
  const receiver: Receiver = {
    receive(piece, last) {
      pieces.push(piece);
      if (!last) return;
      const text = pieces.join('');
      pieces = [];
      const message = codec.decode(text) as ToPage;
      if (early) early.push(message);
      else handle(message);
    },
    board(passenger, piece) {
      const pieces = longTexts.get(passenger);
      if (pieces) pieces.push(piece);
      else longTexts.set(passenger, [piece]);
    },
    fileInput(passenger) {
      const input = document.createElement('input');
      input.type = 'file';
      fileInputs.set(passenger, input);
      return input;
    },
    dropped: drops.waiting,
  };
  Object.defineProperty(globalThis, RECEIVER, { value: Object.freeze(receiver) });

  const transport: PageTransport = {
    facts,
    request(channel, args) {
      const known = answersAhead.size > 0 ? requestText(channel, args) : '';
      if (answersAhead.has(known)) {
        const answer = answersAhead.get(known);
        answersAhead.delete(known);
        return Promise.resolve(answer);
      }
      return new Promise((resolve, reject) => {
        const id = ++lastRequest;
        send({ is: 'request', id, channel, args });
        pending.set(id, { resolve, reject });
      });
    },
    subscribe(channel, call) {
      const entry = { call };
      const listeners = subscriptions.get(channel) ?? new Set();
      subscriptions.set(channel, listeners.add(entry));
      return () => listeners.delete(entry);
    },
    pathForFile: drops.pathOf,
  };
  return {
    transport,
    send,
    onPort(take) {
      takePort = take;
    },
  };
}
