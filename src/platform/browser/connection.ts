/**
 * The control connection to the browser over two pipes: JSON messages that end with a NUL byte. Every call settles:
 * with its reply, with the browser's refusal, or with a failure once nobody is left to answer.
 */
import type { Readable, Writable } from 'node:stream';
import type { Calls, Events, SessionId } from './protocol.ts';

type Params<M extends keyof Calls> = Calls[M][0] extends undefined ? [] : [Calls[M][0]];

/** Calls and events of the browser as a whole, or of one page. */
export interface Session {
  call<M extends keyof Calls>(method: M, ...params: Params<M>): Promise<Calls[M][1]>;
  /** One listener an event. */
  on<E extends keyof Events>(event: E, listener: (params: Events[E]) => void): void;
}

export interface PageSession extends Session {
  /** Fails every call that waits: the page can't answer any more. */
  failCalls(reason: string): void;
  /** One listener: the page is gone. */
  onEnd(listener: () => void): void;
}

export interface Connection {
  readonly browser: Session;
  page(id: SessionId): PageSession;
  /** Ends the connection, and with it the browser. */
  close(): void;
}

interface Message {
  readonly id?: number;
  readonly sessionId?: SessionId;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string; readonly data?: string };
}

interface WaitingCall {
  readonly method: string;
  resolve(result: unknown): void;
  reject(reason: Error): void;
}

interface OpenSession extends PageSession {
  receive(message: Message): void;
  end(): void;
}

export function connect(toBrowser: Writable, fromBrowser: Readable): Connection {
  const pages = new Map<SessionId, OpenSession>();
  let lastId = 0;

  function openSession(sessionId?: SessionId): OpenSession {
    const listeners = new Map<string, (params: never) => void>();
    const waiting = new Map<number, WaitingCall>();
    let ended = false;
    let tellEnd = () => {};

    const failCalls = (reason: string) => {
      for (const { method, reject } of waiting.values()) reject(new Error(`${method}: ${reason}`));
      waiting.clear();
    };

    return {
      call: (method, ...[params]) =>
        new Promise((resolve, reject) => {
          if (ended) return reject(new Error(`${method}: the page is gone`));
          const id = ++lastId;
          waiting.set(id, { method, resolve: resolve as WaitingCall['resolve'], reject });
          toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
        }),
      on: (event, listener) => void listeners.set(event, listener),
      failCalls,
      onEnd(listener) {
        tellEnd = listener;
      },
      receive({ id, method, params, result, error }) {
        if (method) {
          listeners.get(method)?.(params as never);
          return;
        }
        const call = waiting.get(id!);
        waiting.delete(id!);
        if (error) call?.reject(new Error(`${call.method}: ${error.data ?? error.message}`));
        else call?.resolve(result);
      },
      end() {
        ended = true;
        failCalls('the page is gone');
        tellEnd();
      },
    };
  }

  const browser = openSession();
  browser.on('Target.detachedFromTarget', ({ sessionId }) => {
    const page = pages.get(sessionId);
    pages.delete(sessionId);
    page?.end();
  });

  function receive(message: Message): void {
    const session = message.sessionId ? pages.get(message.sessionId) : browser;
    session?.receive(message);
  }

  // Comes when the browser has ended, which `process.ts` tells.
  toBrowser.on('error', () => {});
  fromBrowser.on('error', () => {});
  fromBrowser.on(
    'data',
    splitMessages((text) => receive(JSON.parse(text))),
  );

  return {
    browser,
    page(id) {
      const session = openSession(id);
      pages.set(id, session);
      return session;
    },
    close: () => toBrowser.end(),
  };
}

/** Joins chunks of bytes and cuts them at each NUL. */
function splitMessages(take: (text: string) => void): (chunk: Buffer) => void {
  let started: Buffer[] = [];
  return (chunk) => {
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      started.push(chunk.subarray(from, end));
      const text = Buffer.concat(started).toString();
      started = [];
      from = end + 1;
      take(text);
    }
    if (from < chunk.length) started.push(chunk.subarray(from));
  };
}
