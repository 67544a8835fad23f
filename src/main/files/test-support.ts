/** The file service behind the page's own object, without a window between them. */

import { mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { createKoviReader, type KoviReader } from '../../bridge/api.ts';
import { createHandlers } from '../../bridge/handlers.ts';
import type { MainTransport, PageId } from '../../bridge/transport.ts';
import { createValueCodec } from '../../bridge/wire/values.ts';
import { byteText } from '../../platform/page/byte-text.ts';
import { SlicedText } from '../../platform/sliced-text.ts';
import { WholeFile } from '../../platform/whole-file.ts';
import { createFileWatch } from '../app/file-watch.ts';
import { workHere } from '../table/test-support.ts';
import { PageRecords } from '../windows/records.ts';
import { type FileContext, registerFileChannels } from './channels.ts';
import { FILE_WORK, type RunFileWork } from './file-work.ts';
import { createFileService, type FileService, type ServiceContext } from './service.ts';

const FACTS = { platform: 'linux', channel: 'dev', appVersion: '1.0.0', testMode: false };

export const fileWorkHere = (async (name: 'picture', ...args: Parameters<typeof FILE_WORK.picture>) =>
  FILE_WORK[name](...args)) as RunFileWork;

export interface TestPush {
  readonly page: PageId;
  readonly channel: string;
  // biome-ignore lint/suspicious/noExplicitAny: a test looks at the fields of the push it expects
  readonly payload: any;
}

export interface TestFiles {
  readonly ctx: FileContext & { readonly records: PageRecords };
  readonly files: FileService;
  readonly pushes: TestPush[];
  /** A folder that is gone after the test. */
  readonly folder: string;
  write(name: string, content: string | Uint8Array): string;
  /** What the next save dialog answers. */
  saveTo(path: string | null): void;
  pick(path: string | null): void;
  readonly dead: Set<PageId>;
  window(): KoviReader & { readonly page: PageId };
}

export function testFiles(options: Pick<ServiceContext, 'read'> = {}): TestFiles {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-files-'));
  const pushes: TestPush[] = [];
  const dead = new Set<PageId>();
  const askSavePath = vi.fn<FileContext['askSavePath']>();
  const pickFile = vi.fn<FileContext['pickFile']>();
  let answer: Parameters<MainTransport['handleRequests']>[0];
  let pages = 0;
  const handlers = createHandlers({
    handleRequests: (handler) => {
      answer = handler;
    },
    push: (page, channel, payload) => void pushes.push({ page, channel, payload }),
  });
  const records = new PageRecords();
  const watch = createFileWatch(handlers.push, records);
  const ctx = {
    ...options,
    handlers,
    logError: vi.fn(),
    isPageAlive: (page: PageId) => !dead.has(page),
    windowActiveFile: new Map(),
    records,
    workspaces: { ensureWorkspaceRootFor: vi.fn(), readAgain: vi.fn() },
    recordWindowActivity: vi.fn(async () => {}),
    startMark: { begin: vi.fn() },
    ...watch,
    watchFileFor: vi.fn(watch.watchFileFor),
    tableWork: workHere,
    fileWork: fileWorkHere,
    extractSourceOf: vi.fn(() => null),
    askSavePath,
    pickFile,
  };
  const files = createFileService(ctx);
  registerFileChannels(ctx, files);
  onTestFinished(async () => {
    files.closeAll();
    // Windows keeps the folder until a file that a test has held open is let go.
    await rm(folder, { recursive: true, force: true, maxRetries: 8 });
  });

  return {
    ctx,
    files,
    pushes,
    folder,
    dead,
    write(name, content) {
      const path = join(folder, name);
      writeFileSync(path, content);
      return path;
    },
    saveTo: (path) => void askSavePath.mockResolvedValueOnce(path),
    pick: (path) => void pickFile.mockResolvedValueOnce(path),
    window() {
      const page = ++pages as PageId;
      const api = createKoviReader({
        facts: FACTS,
        request: async (channel, args) => asInPage(await answer(page, channel, args)),
        subscribe: () => () => {},
        pathForFile: () => '',
      });
      return { ...api, page };
    },
  };
}

/** What the transport sends beside a message. */
const beside: unknown[] = [];
const codec = createValueCodec({
  ...byteText,
  board(value) {
    if (typeof value !== 'string' && !(value instanceof SlicedText || value instanceof WholeFile))
      return undefined;
    return beside.push(value instanceof SlicedText ? String(value) : value) - 1;
  },
  meet: (place) => beside[place],
});

/** As a reply arrives in the page. */
export const asInPage = (reply: unknown) => codec.decode(codec.encode(reply));
