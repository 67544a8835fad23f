/**
 * The first script of every page. It keeps the way to the main process to itself, gives the page's own code one
 * object, `koviReader`, and keeps the browser's own habits (its keys, its windows, its links) out of the application.
 */
import { createKoviReader, type KoviReader } from '../bridge/api.ts';
import { BINDING, START_ELEMENT } from '../bridge/wire/messages.ts';
import { keepWindowsToOurselves } from './bridge/browser-defaults.ts';
import { keepBrowserKeysAway } from './bridge/browser-keys.ts';
import { relaySpeechPort } from './bridge/speech-port.ts';
import { connectMainProcess } from './bridge/stream.ts';
import { reportWindow } from './bridge/window-reports.ts';

declare global {
  interface Window {
    readonly koviReader: KoviReader;
  }
}

const globals = globalThis as unknown as Record<string, (text: string) => void>;
const speak = globals[BINDING]!;
delete globals[BINDING];

const startElement = document.getElementById(START_ELEMENT)!;
startElement.remove();

const { transport, send, onPort } = connectMainProcess(startElement.textContent, speak);
onPort(relaySpeechPort);
Object.defineProperty(window, 'koviReader', { value: createKoviReader(transport), enumerable: true });

reportWindow(send);
keepWindowsToOurselves(send);
keepBrowserKeysAway(transport.facts.platform, {
  w: () => window.close(),
  q: () => void window.koviReader.quit(),
});
