/**
 * The one object a page gets, `koviReader`, built from the catalogue over a transport. It forwards requests and
 * replies unchanged; the only state it keeps is the compare-and-set base of each file's display entry.
 */

import {
  type AllPushes,
  FAMILIES,
  PUSHES,
  type PushChannel,
  TOP_LEVEL,
  UPDATE_PROGRESS,
} from './catalogue.ts';
import type { Method } from './contract.ts';
import { withRows } from './extract-rows.ts';
import type { UpdateProgressEvent } from './families/app.ts';
import type { ViewEntry, ViewSaveReply } from './families/project.ts';
import type { PageFacts, PageTransport } from './transport.ts';

type Call<M> =
  M extends Method<string, infer A, readonly unknown[], infer R> ? (...args: A) => Promise<R> : never;
type Calls<Methods> = { readonly [Name in keyof Methods]: Call<Methods[Name]> };
type Families = { readonly [Name in keyof typeof FAMILIES]: Calls<(typeof FAMILIES)[Name]> };

type Unsubscribe = () => void;

/** Display entries as a page sees them: the bridge adds and takes off the base. */
interface ViewCalls {
  loadView(path: string): Promise<ViewEntry | null>;
  saveView(path: string, entry: ViewEntry | null): Promise<ViewSaveReply>;
}

export interface KoviReader extends PageFacts, Calls<typeof TOP_LEVEL>, Omit<Families, 'project' | 'update'> {
  readonly project: Omit<Families['project'], keyof ViewCalls> & ViewCalls;
  readonly update: Families['update'] & { onProgress(fn: (event: UpdateProgressEvent) => void): Unsubscribe };
  /** The disk path behind a dropped file, "" when there is none. */
  pathForFile(file: unknown): string;
  /** Subscribes to a whitelisted push; any other name subscribes to nothing. */
  on<C extends PushChannel>(channel: C, fn: (payload: AllPushes[C]) => void): Unsubscribe;
}

/** Every method of the catalogue as a function, over whatever answers requests. */
export function createMethods(request: PageTransport['request']): Calls<typeof TOP_LEVEL> & Families {
  const call = <M extends Method<string, never[], readonly unknown[], unknown>>(method: M) =>
    ((...args: never[]) => request(method.channel, method.payload(...args))) as unknown as Call<M>;
  const calls = <Methods extends object>(methods: Methods): Calls<Methods> =>
    Object.fromEntries(
      Object.entries(methods).map(([name, method]) => [name, call(method)]),
    ) as Calls<Methods>;
  const families = Object.entries(FAMILIES).map(([name, methods]) => [name, calls(methods)]);
  return { ...calls(TOP_LEVEL), ...(Object.fromEntries(families) as Families) };
}

export function createKoviReader(transport: PageTransport): KoviReader {
  const methods = createMethods(transport.request);
  return Object.freeze({
    ...transport.facts,
    ...methods,
    project: { ...methods.project, ...viewCalls(methods.project) },
    window: { ...methods.window, ...withRows(methods.window) },
    update: {
      ...methods.update,
      onProgress: (fn: (event: UpdateProgressEvent) => void) =>
        transport.subscribe(UPDATE_PROGRESS, (payload) => fn(payload as UpdateProgressEvent)),
    },
    pathForFile: (file: unknown) => transport.pathForFile(file),
    on: <C extends PushChannel>(channel: C, fn: (payload: AllPushes[C]) => void): Unsubscribe =>
      Object.hasOwn(PUSHES, channel)
        ? transport.subscribe(channel, (payload) => fn(payload as AllPushes[C]))
        : () => {},
  });
}

/**
 * Keeps, for each path as the page wrote it, the revision of the display entries that the page last saw, and
 * sends it with the next save, so that another window's change in between is a conflict and not lost.
 */
function viewCalls(project: Families['project']): ViewCalls {
  const bases = new Map<string, string>();
  return {
    async loadView(path) {
      const reply = await project.loadView(path);
      if (!isLoadRecord(reply)) {
        bases.delete(path);
        return reply as ViewEntry | null;
      }
      if (reply.base == null) bases.delete(path);
      else bases.set(path, reply.base);
      return reply.entry;
    },
    async saveView(path, entry) {
      const reply = await project.saveView(path, entry, bases.get(path));
      if (reply) {
        const rev = reply.ok ? reply.rev : reply.conflict ? reply.currentRev : null;
        if (rev != null) bases.set(path, rev);
      }
      return reply;
    },
  };
}

function isLoadRecord(reply: unknown): reply is { entry: ViewEntry | null; base?: string | null } {
  return typeof reply === 'object' && reply !== null && !Array.isArray(reply) && 'entry' in reply;
}
