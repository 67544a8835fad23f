/**
 * Asks the main process for a port to the speech engine, which comes as a message of the window. One is asked for at a time,
 * so that none is taken for another.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { mayFail } from '../../core/app/faults.ts';

const PORT_TIMEOUT_MS = 30_000;

let last: Promise<unknown> = Promise.resolve();

export function requestTtsPort(voices: Pick<KoviReader['voices'], 'requestTtsPort'>): Promise<MessagePort> {
  const port = last.then(() => takePort(voices));
  last = port.catch(mayFail);
  return port;
}

function takePort(voices: Pick<KoviReader['voices'], 'requestTtsPort'>): Promise<MessagePort> {
  const listening = new AbortController();
  const port = new Promise<MessagePort>((resolve, reject) => {
    const take = ({ data, ports }: MessageEvent) => {
      if (data?.__koviTtsPort && ports[0]) resolve(ports[0]);
    };
    // First: it may come before the answer.
    addEventListener('message', take, { signal: listening.signal });
    const timer = setTimeout(() => reject(new Error('未收到朗读引擎端口')), PORT_TIMEOUT_MS);
    listening.signal.addEventListener('abort', () => clearTimeout(timer));
    voices.requestTtsPort().catch(reject);
  });
  return port.finally(() => listening.abort());
}
