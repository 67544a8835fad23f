/**
 * A page as the main process knows it, from its first load to its end: answers its requests, sends it pushes and
 * ports, finds the paths of dropped files. What is sent while no load listens is dropped, as is a reply whose load
 * has ended.
 */

import type { MessagePort } from 'node:worker_threads';
import type { Backlog } from '../../bridge/transport.ts';
import { BINDING, RECEIVER, type ToMain, type ToPage } from '../../bridge/wire/messages.ts';
import { createPieceJoiner } from '../../bridge/wire/pieces.ts';
import { createValueCodec } from '../../bridge/wire/values.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { Session } from '../browser/connection.ts';
import { ORIGIN } from '../origin.ts';
import { byteText } from './byte-text.ts';
import { createPorts, type Ports } from './ports.ts';
import { createPageStream, type PageStream } from './stream.ts';

/** What a page says about its window. */
export type WindowMessage = Extract<
  ToMain,
  { readonly is: 'hello' | 'first-frame' | 'window-changed' | 'focus' | 'open' | 'close' }
>;

export interface PageOptions {
  answer(channel: string, args: readonly unknown[]): unknown;
  onWindowMessage(message: WindowMessage): void;
}

export interface Page {
  /** Connects the page's first script, which must not have run yet. */
  prepare(): Promise<void>;
  send(message: ToPage): Backlog;
  /** Throws when no load listens. */
  sendPort(channel: string, payload: unknown, port: MessagePort): void;
  /** The load has ended: by a reload, a crash or the window's close. */
  endLoad(): void;
}

interface Load {
  readonly contextId: number;
  readonly stream: PageStream;
  readonly ports: Ports;
}

export function createPage(session: Session, { answer, onWindowMessage }: PageOptions): Page {
  const pieces = createPieceJoiner();
  const codec = createValueCodec({ ...byteText, meet: pieces.passenger });
  /** The contexts of our own documents. The browser gives its function to whatever else comes into the window too. */
  const ours = new Set<number>();
  let load: Load | null = null;

  function endLoad(): void {
    pieces.clear();
    load?.stream.end();
    load?.ports.closeAll();
    load = null;
  }

  function begin(contextId: number): Load {
    endLoad();
    const stream = createPageStream(session, contextId);
    load = { contextId, stream, ports: createPorts(stream) };
    // The browser lets a page refuse its close only after the person has touched it.
    void session.call('Runtime.evaluate', { expression: '0', contextId, userGesture: true }).catch(mayFail);
    return load;
  }

  async function reply(
    { stream }: Load,
    id: number,
    channel: string,
    args: readonly unknown[],
  ): Promise<void> {
    try {
      stream.send({ is: 'reply', id, value: await answer(channel, args) });
    } catch (failure) {
      stream.send({
        is: 'failure',
        id,
        message: messageOf(failure),
      });
    }
  }

  function receive(current: Load, message: ToMain): void {
    switch (message.is) {
      case 'request':
        void reply(current, message.id, message.channel, message.args);
        break;
      case 'port-message':
        current.ports.receive(message.port, message.data);
        break;
      case 'drop':
        // Fails only with the page, and with it goes the drop.
        void findPaths(session, current.stream, message.id).catch(mayFail);
        break;
      default:
        onWindowMessage(message);
    }
  }

  // The only place where a fault of the page's code shows: its windows have no tools for developers.
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) => {
    console.error(`[page] ${exception?.description ?? text}`);
  });
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.origin === ORIGIN) ours.add(context.id);
  });
  session.on('Runtime.executionContextsCleared', () => {
    ours.clear();
    endLoad();
  });
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== BINDING || !ours.has(executionContextId)) return;
    try {
      const text = pieces.add(payload);
      if (text === null) return;
      const message = codec.decode(text) as ToMain;
      const current = message.is === 'hello' ? begin(executionContextId) : load;
      if (current?.contextId === executionContextId) receive(current, message);
    } catch (failure) {
      // A page that speaks wrongly is heard no more: nothing of what it says can be relied on.
      console.error(`[page] ${failure}`);
      ours.delete(executionContextId);
      endLoad();
    }
  });

  return {
    async prepare() {
      await Promise.all([
        session.call('Page.enable'),
        session.call('Runtime.enable'),
        session.call('Runtime.addBinding', { name: BINDING }),
      ]);
    },
    send: (message) => load?.stream.send(message),
    sendPort(channel, payload, port) {
      if (!load) throw new Error(`No page takes the port of ${channel}`);
      load.ports.send(channel, payload, port);
    },
    endLoad,
  };
}

async function findPaths(session: Session, stream: PageStream, drop: number): Promise<void> {
  const list = await stream.objectOf(`${RECEIVER}.dropped(${drop})`);
  const { result } = await session.call('Runtime.getProperties', { objectId: list, ownProperties: true });
  const files = result.filter(({ name }) => /^\d+$/.test(name));
  const paths = await Promise.all(
    files.map(async ({ value }) => {
      const found = await session.call('DOM.getFileInfo', { objectId: value!.objectId! }).catch(mayFail);
      return found?.path ?? '';
    }),
  );
  stream.send({ is: 'paths', drop, paths });
  await session.call('Runtime.releaseObject', { objectId: list });
}
