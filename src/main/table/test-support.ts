/** The channels of tables over a folder of files, with the work of their threads done on the spot. */

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createKoviReader } from '../../bridge/api.ts';
import { createHandlers } from '../../bridge/handlers.ts';
import type { MainTransport, PageId } from '../../bridge/transport.ts';
import { createValueCodec } from '../../bridge/wire/values.ts';
import { byteText } from '../../platform/page/byte-text.ts';
import { createFileRegistry } from '../files/open-files.ts';
import { createWorkspaces } from '../project/workspaces.ts';
import { registerTableChannels } from './channels.ts';
import { type RunTableWork, TABLE_WORK } from './work.ts';

/**
 * Being async, it turns a throw of the work into a rejection, as a caller of the threads would get
 * it. The parameters are typed for one name so that the spread compiles; the cast opens it to
 * every name in the table. Arguments and answers are passed as they are here, not copied.
 */
export const workHere = (async (name: 'candidates', ...args: Parameters<typeof TABLE_WORK.candidates>) =>
  TABLE_WORK[name](...args)) as RunTableWork;

export const PAGE = 1 as PageId;

const codec = createValueCodec(byteText);

/** A workspace with these files, and the page's own object over the channels of tables. */
export function tables(files: Readonly<Record<string, string | Uint8Array>>) {
  const root = mkdtempSync(join(tmpdir(), 'kovi-tables-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  // Filled when createHandlers hands its handler to the transport below; a request made before
  // that would call undefined.
  let answer!: Parameters<MainTransport['handleRequests']>[0];
  const handlers = createHandlers({
    handleRequests: (handler) => {
      answer = handler;
    },
    push: () => undefined,
  });
  const workspaces = createWorkspaces({ userDataDir: join(root, 'user'), logError: () => {} });
  // Requests below are sent as PAGE, so the folder is tied to that same page id.
  workspaces.windowProjectRoot.set(PAGE, root);
  const registry = createFileRegistry({ handlers, logError: () => {}, isPageAlive: () => true });
  onTestFinished(registry.closeAll);
  // Makes the folders on the way, so a name such as sub/a.csv works, replaces a file that is
  // there, and answers the full path.
  const write = (name: string, content: string | Uint8Array) => {
    const path = join(root, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  };
  for (const [name, content] of Object.entries(files)) write(name, content);
  // Read anew at each question for a save path: null until saveTo sets it, then that path until
  // the next call.
  let target: string | null = null;
  registerTableChannels({
    handlers,
    workspaces,
    files: { registry },
    askSavePath: async () => target,
    tableWork: workHere,
  });
  const { table } = createKoviReader({
    facts: { platform: 'linux', channel: 'dev', appVersion: '1', testMode: false },
    // Answers go through the codec and back, so a test sees what survives encoding, not the
    // objects of the handler.
    request: async (channel, args) => codec.decode(codec.encode(await answer(PAGE, channel, args))),
    subscribe: () => () => {},
    pathForFile: () => '',
  });
  // Only the path: nothing here writes this file, so readProfile throws until a test or a channel
  // has created it.
  const profile = join(root, '.kovi-reader/csv.json');
  return {
    root,
    table,
    registry,
    profile,
    write,
    saveTo(path: string) {
      target = path;
    },
    readProfile: () => JSON.parse(readFileSync(profile, 'utf8')),
  };
}
