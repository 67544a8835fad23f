/**
 * The display options that are kept for each file. A person's own choice for the file wins over their default for files of
 * its kind, that over the style of its project, and that over what such files start with. The project keeps the entries;
 * the page holds those it needs at hand, so that an open never waits to be drawn, and keeps by itself only what the project
 * hasn't taken yet: that is newer than any entry there.
 */

import { mayFail, messageOf } from '../../../core/app/faults.ts';
import { pathIdentityKey } from '../../../core/project/identity.ts';
import { isRecord } from '../../../core/project/stored-json.ts';
import { type Domain, specOf } from '../../../core/text/domains.ts';
import type { OptionSet } from '../../../core/view/display-options.ts';
import {
  diffFromPreset,
  isPreset,
  matchPreset,
  type PresetId,
  resolve,
  type StoredEntry,
  type ViewEntry,
} from '../../../core/view/presets.ts';
import type { PageBase, ViewSaveAnswer } from '../base.ts';
import type { ConflictBanner } from '../conflict-banner.ts';
import { readRecord, writeEntry } from '../page-storage.ts';

export const OPT_MEMORY_KEY = 'kovi-reader:viewopts';
export const OPT_DEFAULT_KEY = 'kovi-reader:viewopts-default';

/** Other windows may write in between, each time. */
const MAX_SAVE_TRIES = 5;

/** What a file is known by. */
export interface FileMeta {
  readonly path: string;
  readonly name: string;
}

export interface ResolvedOptions {
  readonly opts: OptionSet;
  /** The preset that the options set out from. */
  readonly base: PresetId;
  readonly source: 'file' | 'default' | 'project' | 'domain';
}

export interface OptionMemory {
  /** Both never fail: what can't be loaded is none. */
  prefetchProjectView(path: string): Promise<void>;
  prefetchProjectStyle(path: string): Promise<StoredEntry | null>;
  resolveOptions(meta: FileMeta, domain: Domain): ResolvedOptions;
  rememberOptions(meta: FileMeta, opts: OptionSet, domain: Domain): void;
  /** What files of this kind start with from now on, unless they have options of their own. */
  rememberDefault(opts: OptionSet, domain: Domain): void;
  /** Forgets what the project has of its files. */
  invalidateViewCache(): void;
  /** Whether an entry is at hand. */
  isCached(key: string): boolean;
}

export type OptionMemoryContext = Pick<PageBase, 'state' | 'storage' | 'seams'> & {
  readonly koviReader: {
    readonly project: Pick<PageBase['koviReader']['project'], 'loadView' | 'saveView' | 'loadStyle'>;
  };
  readonly conflictBanner: Pick<ConflictBanner, 'showConflictBanner'>;
};

/** One key for all spellings of a path. */
export function optKey({ path }: Pick<FileMeta, 'path'>): string {
  return pathIdentityKey(path);
}

/** `showStored`: the person has chosen the entry that the project keeps for this file over the one on the screen. */
export function createOptionMemory(
  page: OptionMemoryContext,
  showStored: (path: string) => void = () => {},
): OptionMemory {
  const { state, storage } = page;
  const { project } = page.koviReader;
  const viewOptionCache = new Map<string, StoredEntry>();
  /** Each file's saves go one after another: two at once would carry the same revision and be a conflict. */
  const saves = new Map<string, Promise<void>>();
  /** Takes back what the banner says of a file, once that holds no longer. */
  const told = new Map<string, () => void>();
  /** Files of which the person knows that the project takes no entry: each further choice there would tell the same. */
  const refused = new Set<string>();
  /** The project's entry of each file as this window last knew it, as text. */
  const lastKnown = new Map<string, string>();

  const keep = (key: string, entry: ViewEntry | undefined) => writeEntry(storage, OPT_MEMORY_KEY, key, entry);

  async function prefetchProjectView(path: string): Promise<void> {
    const entry = await project.loadView(path).catch(mayFail);
    const key = optKey({ path });
    lastKnown.set(key, JSON.stringify(entry));
    if (isRecord(entry)) viewOptionCache.set(key, entry);
    else viewOptionCache.delete(key);
    taken(key, entry);
  }

  /** The project has this entry: unless the person has chosen another one since, the page keeps none. */
  function taken(key: string, entry: unknown): void {
    const kept = readRecord(storage, OPT_MEMORY_KEY)[key];
    if (kept !== undefined && JSON.stringify(kept) === JSON.stringify(entry)) keep(key, undefined);
  }

  /** The most particular entry there is, and where it comes from. */
  function findEntry(key: string, domain: Domain): readonly [unknown, ResolvedOptions['source']] | undefined {
    const found = [
      [readRecord(storage, OPT_MEMORY_KEY)[key], 'file'],
      [viewOptionCache.get(key), 'file'],
      [readRecord(storage, OPT_DEFAULT_KEY)[domain], 'default'],
      [state.projectStyle, 'project'],
    ] as const;
    return found.find(([entry]) => isRecord(entry));
  }

  function entryOf(opts: OptionSet, domain: Domain): ViewEntry {
    const { options, defaults = {} } = specOf(domain);
    const preset = matchPreset(opts, options) ?? state.preset;
    // What such files start with would come back where the choice against it is the preset's own value.
    const chosen = Object.fromEntries(Object.entries(opts).filter(([id]) => Object.hasOwn(defaults, id)));
    return { preset, diff: { ...diffFromPreset(opts, preset, options), ...chosen } };
  }

  /** A revision covers the whole project: a conflict over another file's entry is none, and the save goes out again. */
  async function saveEntry(path: string, key: string, entry: ViewEntry): Promise<ViewSaveAnswer> {
    for (let tries = 1; ; tries++) {
      const reply = await (page.seams.view.save ?? project.saveView)(path, entry);
      if (!reply) return reply;
      if (reply.ok) lastKnown.set(key, JSON.stringify(entry));
      else if (reply.conflict && tries < MAX_SAVE_TRIES) {
        const stored = await project.loadView(path);
        if (JSON.stringify(stored) === lastKnown.get(key)) continue;
      }
      return reply;
    }
  }

  function choose(path: string, key: string, entry: ViewEntry): void {
    viewOptionCache.set(key, entry);
    keep(key, entry);
    const save = (saves.get(key) ?? Promise.resolve()).then(async () => {
      try {
        const reply = await saveEntry(path, key, entry);
        handleReply(reply || { ok: false }, path, key, entry);
      } catch (error) {
        refuse(key, `显示设置落盘失败：${messageOf(error)}（本地已保留，下次保存重试）`);
      }
    });
    saves.set(key, save);
  }

  /** A slow disk may answer when another file shows: nobody is told of one that he has left. */
  const isOpen = (key: string) =>
    typeof state.file?.path === 'string' && optKey({ path: state.file.path }) === key;

  function refuse(key: string, message: string): void {
    if (refused.has(key) || !isOpen(key)) return;
    refused.add(key);
    told.set(key, page.conflictBanner.showConflictBanner(message));
  }

  function handleReply(
    reply: Exclude<ViewSaveAnswer, false>,
    path: string,
    key: string,
    entry: ViewEntry,
  ): void {
    if (reply.ok) {
      taken(key, entry);
      told.get(key)?.();
      told.delete(key);
      refused.delete(key);
      return;
    }
    if (!reply.conflict) {
      refuse(key, `显示设置未落盘（${reply.error || '项目拒绝或越界'}），本地已保留`);
      return;
    }
    viewOptionCache.delete(key);
    keep(key, undefined);
    if (!isOpen(key)) return;
    const takeBack = page.conflictBanner.showConflictBanner('显示设置在其他窗口被修改，本地改动尚未落盘', {
      onReload: () => void prefetchProjectView(path).then(() => showStored(path)),
      onKeep: () => choose(path, key, entry),
    });
    told.set(key, takeBack);
  }

  return {
    prefetchProjectView,
    async prefetchProjectStyle(path) {
      const style = await project.loadStyle(path).catch(mayFail);
      return isRecord(style) ? style : null;
    },
    resolveOptions(meta, domain) {
      const { options, defaults, defaultPreset } = specOf(domain);
      const [entry, source] = findEntry(optKey(meta), domain) ?? [{ preset: defaultPreset }, 'domain'];
      const { preset } = entry as StoredEntry;
      return {
        opts: resolve(entry as StoredEntry, options, defaults),
        base: isPreset(preset) ? preset : 'plain',
        source,
      };
    },
    rememberOptions(meta, opts, domain) {
      choose(meta.path, optKey(meta), entryOf(opts, domain));
    },
    rememberDefault(opts, domain) {
      writeEntry(storage, OPT_DEFAULT_KEY, domain, entryOf(opts, domain));
    },
    invalidateViewCache: () => viewOptionCache.clear(),
    isCached: (key) => viewOptionCache.has(key),
  };
}
