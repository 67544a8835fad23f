/**
 * Which files are watched for changes by other programs, since when, and for which windows. Decides from the versions
 * it is fed; it reads no file and sends nothing.
 */

import { PathMap } from '../project/path-map.ts';
import type { FileVersion } from './file-version.ts';

export type WatchVerdict = 'baseline' | 'unchanged' | 'changed' | 'gone';

export interface WatchNews<Window> {
  readonly verdict: WatchVerdict;
  /** Whom to tell; empty when there is nothing to tell. */
  readonly subscribers: readonly Window[];
}

interface WatchEntry<Window> {
  /** What the subscribers know of; null while nothing is known. */
  version: FileVersion | null;
  /** The subscribers were told that the file is gone, and nothing since. */
  gone: boolean;
  readonly subscribers: Set<Window>;
}

/** Null: no baseline yet, or the file can't be found. */
function classifyChange(previous: FileVersion | null, next: FileVersion | null): WatchVerdict {
  if (!previous) return 'baseline';
  if (!next) return 'gone';
  return previous.modified === next.modified && previous.size === next.size ? 'unchanged' : 'changed';
}

export class FileWatchRegistry<Window> {
  readonly #entries = new PathMap<WatchEntry<Window>>();

  get size(): number {
    return this.#entries.size;
  }

  paths(): string[] {
    return this.#entries.paths();
  }

  pathsOf(window: Window): string[] {
    return this.paths().filter((path) => this.#entries.get(path)!.subscribers.has(window));
  }

  /** What the subscribers know of: this very record until it is settled anew. */
  versionOf(path: string): FileVersion | null {
    return this.#entries.get(path)?.version ?? null;
  }

  /** A baseline that exists stays: what changed since then is news to its other subscribers. */
  subscribe(path: string, window: Window, version: FileVersion | null = null): void {
    const entry = this.#entries.get(path) ?? { version, gone: false, subscribers: new Set() };
    entry.version ??= version;
    entry.subscribers.add(window);
    if (!this.#entries.has(path)) this.#entries.set(path, entry);
  }

  /** Without a path: from every file. */
  unsubscribe(window: Window, path?: string): void {
    for (const watched of path === undefined ? this.paths() : [path]) {
      const entry = this.#entries.get(watched);
      if (entry?.subscribers.delete(window) && entry.subscribers.size === 0) this.#entries.delete(watched);
    }
  }

  /** Makes what the application itself wrote or read again the state that everybody knows. */
  rebase(path: string, version: FileVersion | null): void {
    const entry = this.#entries.get(path);
    if (!entry) return;
    entry.version = version;
    entry.gone = false;
  }

  /** Tells each change once: the version becomes the baseline whatever the verdict. */
  feed(path: string, next: FileVersion | null): WatchNews<Window> {
    const entry = this.#entries.get(path);
    if (!entry) return { verdict: 'unchanged', subscribers: [] };
    const isBack = entry.gone && next !== null;
    const verdict = isBack ? 'changed' : classifyChange(entry.version, next);
    entry.version = next;
    if (verdict === 'gone') entry.gone = true;
    else if (isBack) entry.gone = false;
    const isNews = verdict === 'changed' || verdict === 'gone';
    return { verdict, subscribers: isNews ? [...entry.subscribers] : [] };
  }
}
