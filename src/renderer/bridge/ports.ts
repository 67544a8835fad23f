/** The page's ends of the ports that tie it, over its stream, to ports of the main process. */
import type { PortId, ToMain, ToPage } from '../../bridge/wire/messages.ts';

export interface Ports {
  /** A real port for the page; its other end stays here and passes on what comes. */
  open(id: PortId): MessagePort;
  receive(message: Extract<ToPage, { readonly is: 'port-message' | 'port-closed' }>): void;
}

export function createPorts(send: (message: ToMain) => void): Ports {
  const open = new Map<PortId, MessagePort>();
  return {
    open(id) {
      const { port1, port2 } = new MessageChannel();
      open.set(id, port1);
      port1.onmessage = ({ data }) => send({ is: 'port-message', port: id, data });
      return port2;
    },
    receive(message) {
      const port = open.get(message.port);
      if (message.is === 'port-message') return port?.postMessage(message.data);
      open.delete(message.port);
      port?.close();
    },
  };
}
