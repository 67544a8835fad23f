/**
 * The main process's half of the contract: one handler a channel, its request and reply typed by the catalogue.
 * A handler that replies another shape does not compile.
 */

import type { AllPushes, FAMILIES, TOP_LEVEL } from './catalogue.ts';
import type { Method } from './contract.ts';
import type { Backlog, MainTransport, PageId } from './transport.ts';

type MethodsOf<Group> = Group[keyof Group];
type FamilyMethods = {
  [Name in keyof typeof FAMILIES]: MethodsOf<(typeof FAMILIES)[Name]>;
}[keyof typeof FAMILIES];
type AnyMethod = MethodsOf<typeof TOP_LEVEL> | FamilyMethods;

export type Channel = AnyMethod['channel'];

type On<C extends Channel> = Extract<AnyMethod, { channel: C }>;
type PayloadOn<M> = M extends Method<string, never[], infer P, unknown> ? P : never;
type ReplyOn<M> = M extends Method<string, never[], readonly unknown[], infer R> ? R : never;

export type Reply<C extends Channel> = ReplyOn<On<C>>;
export type Handler<C extends Channel> = (
  page: PageId,
  ...payload: PayloadOn<On<C>>
) => Reply<C> | Promise<Reply<C>>;

export interface Handlers {
  /** Registers the one handler of a channel; a second one is a mistake of the program. */
  handle<C extends Channel>(channel: C, handler: Handler<C>): void;
  /** Answers as if the page had asked. */
  answer(page: PageId, channel: string, args: readonly unknown[]): unknown;
}

export interface Pusher {
  /** Sends a push to one page; does nothing when the page is gone. */
  push<P extends keyof AllPushes>(page: PageId, channel: P, payload: AllPushes[P]): Backlog;
}

/** Connects the handlers to a transport. A channel nobody handles fails with a message that names it. */
export function createHandlers(transport: MainTransport): Handlers & Pusher {
  const table = new Map<string, (page: PageId, ...payload: unknown[]) => unknown>();
  const answer: Handlers['answer'] = (page, channel, args) => {
    const handler = table.get(channel);
    if (!handler) throw new TypeError(`No handler for the channel ${JSON.stringify(channel)}`);
    return handler(page, ...args);
  };
  transport.handleRequests(answer);
  return {
    handle(channel, handler) {
      if (table.has(channel)) throw new TypeError(`The channel ${channel} has a handler already`);
      table.set(channel, handler as (page: PageId, ...payload: unknown[]) => unknown);
    },
    answer,
    push: (page, channel, payload) => transport.push(page, channel, payload),
  };
}
