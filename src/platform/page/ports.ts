/** Message ports that lead into a page. What is posted to one travels over the page's stream; a reload closes them all. */
import type { MessagePort } from 'node:worker_threads';
import type { PortId } from '../../bridge/wire/messages.ts';
import type { PageStream } from './stream.ts';

export interface Ports {
  /** Sends a push with the port beside it. */
  send(channel: string, payload: unknown, port: MessagePort): void;
  receive(port: PortId, data: unknown): void;
  closeAll(): void;
}

export function createPorts(stream: PageStream): Ports {
  const open = new Map<PortId, MessagePort>();
  let lastId = 0;

  return {
    send(channel, payload, port) {
      const id = ++lastId;
      stream.send({ is: 'port', channel, payload, port: id });
      open.set(id, port);
      port.on('message', (data) => stream.send({ is: 'port-message', port: id, data }));
      port.on('close', () => {
        if (open.delete(id)) stream.send({ is: 'port-closed', port: id });
      });
    },
    receive: (id, data) => open.get(id)?.postMessage(data),
    closeAll() {
      const ports = [...open.values()];
      open.clear();
      for (const port of ports) port.close();
    },
  };
}
