/**
 * What a page can ask about tables, and what a person decides about them, which the folder's profile keeps. The page gets
 * conclusions and never a file; what takes long is done in a thread.
 */

import { dirname, join } from 'node:path';
import { versionAt } from '../../bigfile/file-version.ts';
import { obstacleAt, writeNewFile } from '../../bigfile/new-file.ts';
import type { ShownTable } from '../../bridge/families/table.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { JsonText } from '../../bridge/wire/json-text.ts';
import { messageOf } from '../../core/app/faults.ts';
import { stampOf } from '../../core/app/file-version.ts';
import { relativeInProject } from '../../core/project/paths.ts';
import { isSupported } from '../../core/text/encodings.ts';
import { fileSettings } from '../../table/folder.ts';
import { addNegation, type CsvProfile, type FileSettings, setColumn, setFile } from '../../table/profile.ts';
import { fileNameOf } from '../files/names.ts';
import { replyOf } from '../files/replies.ts';
import type { FileService } from '../files/service.ts';
import type { ProjectStore } from '../project/store.ts';
import type { Workspaces } from '../project/workspaces.ts';
import { OBSTACLES } from '../save/refusal.ts';
import type { FolderScan } from './scan.ts';
import type { RunTableWork, TablePlace } from './work.ts';

/**
 * Names just the members of the larger services that the channels call, so any object with these
 * few will do.
 */
export interface TableContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  readonly workspaces: Pick<Workspaces, 'recordsOf'>;
  /** The system's save dialog; null when it was cancelled. */
  askSavePath(page: PageId, proposed: string): Promise<string | null>;
  readonly files: Pick<FileService, 'registry'>;
  readonly tableWork: RunTableWork;
}

/**
 * The settings that a page can write: table:set-file-setting copies these names from the patch and
 * drops the others.
 */
const FILE_SETTINGS = ['headerRows', 'typeRow', 'encoding', 'delim', 'freezeCols', 'keyColumn'] as const;

/**
 * Registers the handlers. Questions about one table go through placeOf, which adds the profile and
 * the encoding on show, to ctx.tableWork; decisions go through decide, which patches the profile
 * in the store. Three channels share tableScans: table:scan fills it by folder, and the groups and
 * the report are answered from it, so both give an error until that folder has been scanned.
 */
export function registerTableChannels(ctx: TableContext): void {
  const { handle } = ctx.handlers;
  const { registry } = ctx.files;
  /** By folder, what is left of its last scan. */
  const tableScans = new Map<string, FolderScan>();

  /** `use`: with the store whose profile counts for a file, the folder that this one belongs to, and the file's key there. */
  const inProfile = <Reply>(
    page: PageId,
    path: string,
    use: (store: ProjectStore, rel: string, root: string, path: string) => Promise<Reply>,
  ) =>
    ctx.workspaces.recordsOf(page, path)('tables', (store, path) => {
      // Where the store has no root, the file's own folder takes its place, and /x/a.csv gets the
      // key a.csv. This path is the one that recordsOf hands on, not the outer one it hides; key
      // and root both belong to it.
      const root = store.root ?? dirname(path);
      return use(store, relativeInProject(root, path) || fileNameOf(path), root, path);
    });

  // The profile is read first, because its encoding may have to be set on the session before
  // shownAt asks what is on show.
  async function placeOf(page: PageId, path: string): Promise<TablePlace> {
    const place = await inProfile(page, path, async (store, rel) => {
      return { rel, profile: (await store.readCsvProfile()).profile };
    });
    return { path, ...place, shown: await shownAt(path, fileSettings(place.profile, place.rel)) };
  }

  /** Header and rows are read in one encoding: the one a person chose, else that of the profile, else the detected one. */
  async function shownAt(path: string, { encoding }: FileSettings): Promise<TablePlace['shown']> {
    // A file that isn't open has no rows on show with which the header would have to agree.
    if (!registry.isOpen(path)) return undefined;
    const session = registry.sessionFor(path);
    // Set on the open file itself, so its rows change along with the header. An encoding that
    // isn't supported is passed over.
    if (encoding && isSupported(encoding) && !session.userChosenEncoding) {
      registry.setEncoding(path, encoding);
    }
    return session.shownFile();
  }

  handle('table:describe', (page, { path }) =>
    replyOf({}, async () => {
      const place = await placeOf(page, path);
      // The version of the lines that are shown: a save is refused when the file has changed since.
      const version = versionAt(path);
      // Session, reading and stamp are taken before the long work. Should the file change while
      // that runs, the reply carries the older stamp.
      const session = registry.isOpen(path) ? registry.sessionFor(path) : null;
      const reading = session?.reading.id;
      const stamp = session ? session.stamp : version && stampOf(version);
      const obstacle = await obstacleAt(path);
      const { columns, quotedLines, ...description } = await ctx.tableWork('describe', place);
      // The casts only satisfy the declared type: columns and quotedLines are JsonText here, and
      // no code in this process can go through them as lists.
      return {
        ...description,
        columns: new JsonText(columns) as unknown as ShownTable['columns'],
        quotedLines: new JsonText(quotedLines) as unknown as ShownTable['quotedLines'],
        stamp,
        reading,
        obstacle: obstacle && `${OBSTACLES[obstacle]}，单元格不能修改`,
      };
    }),
  );
  handle('table:candidates', (page, { path, column }) =>
    replyOf({}, async () => ctx.tableWork('candidates', await placeOf(page, path), column)),
  );
  // A failure becomes an answer that offers nothing and gives the reason.
  handle('table:suggest', (_page, { path }) =>
    ctx.tableWork('suggest', dirname(path)).catch((error) => ({ show: false, reason: messageOf(error) })),
  );

  handle('table:scan', (page, { path }) =>
    replyOf({}, async () => {
      const folder = dirname(path);
      // The scan starts after this has returned, with the profile as it was then. Decisions made
      // while it runs don't enter it.
      const { profile, dirRel } = await inProfile(page, path, async (store, _rel, root, path) => {
        const { profile } = await store.readCsvProfile();
        return { profile, dirRel: relativeInProject(root, dirname(path)) ?? '' };
      });
      const scan = await ctx.tableWork('scan', folder, profile, dirRel);
      // Reached only when the scan succeeded, so a failed one leaves the folder's earlier result
      // in place.
      tableScans.set(folder, scan);
      return scan.result;
    }),
  );
  handle('table:ambiguous-groups', (_page, { path }) => {
    const dir = dirname(path);
    const groups = tableScans.get(dir)?.groups;
    if (!groups) return { error: '尚未扫描该目录' };
    // Columns decided since the scan are still counted. Groups of 5 and 3 give 8; a scan that
    // found none gives 0, which is no error.
    return { dir, totalColumns: groups.reduce((sum, { count }) => sum + count, 0), groups };
  });
  handle('table:save-report', (page, { path }) =>
    replyOf({}, async () => {
      const scan = tableScans.get(dirname(path));
      if (!scan) return { error: '尚未扫描，请先建立引用关系' };
      const target = await ctx.askSavePath(page, join(dirname(path), '体检报告.txt'));
      if (!target) return { canceled: true };
      // Writes the scan that was picked before the dialog opened, even if the folder has been
      // scanned again in the meantime.
      await writeNewFile(target, (write) => write(Buffer.from(scan.report)));
      return { ok: true, path: target, canceled: false };
    }),
  );

  // Decisions

  /** `change` answers the new profile and what the reply tells beside its place. */
  async function decide<More extends object>(
    page: PageId,
    path: string,
    change: (profile: CsvProfile, rel: string) => { readonly profile: CsvProfile } & More,
  ) {
    return replyOf({}, () =>
      inProfile(page, path, async (store, rel) => {
        // The change is worked out inside the patch, from the profile handed in there and not from
        // one the page saw earlier. It should depend on nothing else, so that it can be run again
        // on a newer profile.
        const reply = await store.patchCsvProfile((profile) => change(profile, rel));
        if (!reply) return { error: '写入档案失败' };
        if (!reply.ok) return { error: reply.error };
        // The profile itself stays here; what goes back is the rest of the reply, with what change
        // added, such as applied.
        const { profile: _, ...more } = reply;
        return { ...more, path: store.csvProfilePath()! };
      }),
    );
  }

  handle('table:confirm-spec', async (page, { path, column, spec }) => {
    let refusal: string | undefined;
    const reply = await decide(page, path, (profile, rel) => {
      const change = setColumn(profile, rel, column, { spec }, 'confirmed');
      // setColumn answers a refusal instead of throwing, so the reason has to be carried out of
      // the callback. It then outranks whatever the store replied.
      if (!change.written) refusal = change.reason;
      return { profile: change.profile };
    });
    return refusal === undefined ? reply : { error: refusal };
  });
  handle('table:confirm-group', (page, { path, members, spec }) =>
    decide(page, path, (profile, rel) => {
      // From data/Item.csv this keeps data/, with the slash. For a.csv, lastIndexOf gives -1 and
      // the folder is empty.
      const folder = rel.slice(0, rel.lastIndexOf('/') + 1);
      // The counts start inside the callback, so that a second run would not add to those of the
      // first.
      const failed: string[] = [];
      let confirmed = 0;
      let changed = profile;
      for (const { file, column } of members) {
        if (!file || !column) continue;
        const change = setColumn(changed, folder + fileNameOf(file), column, { spec }, 'confirmed');
        // Each member builds on the profile that the one before it left. A refused one lands in
        // failed and costs only itself.
        changed = change.profile;
        if (change.written) confirmed++;
        else failed.push(`${fileNameOf(file)}.${column}: ${change.reason}`);
      }
      return { profile: changed, confirmed, failed };
    }),
  );
  handle('table:set-file-setting', async (page, { path, patch }) => {
    // Keeps null and leaves out undefined: { typeRow: null, headerRows: 1 } gives both settings, {
    // typeRow: undefined } gives none and is turned away before the store is asked.
    const applied = Object.fromEntries(
      FILE_SETTINGS.flatMap((name) => (patch[name] === undefined ? [] : [[name, patch[name]]])),
    );
    if (Object.keys(applied).length === 0) return { error: '没有可写入的设置' };
    return decide(page, path, (profile, rel) => {
      return { profile: setFile(profile, rel, applied, 'confirmed').profile, applied };
    });
  });
  // The column's name goes into the profile without a look at the table.
  handle('table:negate', (page, { path, column }) =>
    decide(page, path, (profile, rel) => ({ profile: addNegation(profile, rel, column) })),
  );
}
