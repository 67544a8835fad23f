/**
 * The first script of every page. It keeps the way to the main process to itself, gives the page's own code one
 * object, `koviReader`, and keeps the browser's own habits (its keys, its windows, its links) out of the application.
 */
import { createKoviReader, type KoviReader } from '../bridge/api.ts';
import { ANSWERS_META, BINDING, FACTS_META } from '../bridge/wire/messages.ts';
import { keepBrowserKeysAway } from './bridge/browser-keys.ts';
import { keepWindowsToOurselves } from './bridge/links.ts';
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

const facts = JSON.parse(takeFromDocument(FACTS_META));
const { transport, send, onPort } = connectMainProcess(facts, takeFromDocument(ANSWERS_META), speak);
onPort(relaySpeechPort);
Object.defineProperty(window, 'koviReader', { value: createKoviReader(transport), enumerable: true });

reportWindow(send);
keepWindowsToOurselves(send);
keepBrowserKeysAway(facts.platform);

/** What the main process has put into the document under this name. */
function takeFromDocument(name: string): string {
  const element = document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)!;
  element.remove();
  return element.content;
}
