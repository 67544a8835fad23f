/** A map by files: however a path is written, it finds the same entry. */

import { pathIdentityKey } from './identity.ts';

export class PathMap<Value> {
  readonly #entries = new Map<string, readonly [path: string, value: Value]>();

  get size(): number {
    return this.#entries.size;
  }

  has(path: string): boolean {
    return this.#entries.has(pathIdentityKey(path));
  }

  get(path: string): Value | undefined {
    return this.#entries.get(pathIdentityKey(path))?.[1];
  }

  set(path: string, value: Value): void {
    this.#entries.set(pathIdentityKey(path), [path, value]);
  }

  delete(path: string): boolean {
    return this.#entries.delete(pathIdentityKey(path));
  }

  clear(): void {
    this.#entries.clear();
  }

  /** As they were written when their entry was set, in that order. */
  paths(): string[] {
    return [...this.#entries.values()].map(([path]) => path);
  }

  values(): Value[] {
    return [...this.#entries.values()].map(([, value]) => value);
  }
}
